import type { IconTable } from './Icon.tsx'

export const iconComponents: IconTable = {}
