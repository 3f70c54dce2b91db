import type { ComponentType, ReactNode } from 'react'
import type { SectionName } from '../../chat-core/shell/menu.ts'
import { useShell } from '../stores.tsx'

/** Sections that nobody has built yet; their menu entries stay away. A name leaves this list when its screen comes. */
const unbuilt = [
  'news', 'inbox', 'meet', 'nuvra', 'admin', 'vault', 'marivent', 'drive', 'artifacts', 'documents', 'vouchers', 'pay',
  'calendar',
] as const satisfies readonly SectionName[]

/** The screen of every other section. It takes what it draws from the stores. */
const screens: Record<Exclude<SectionName, 'chats' | (typeof unbuilt)[number]>, ComponentType> = {}

export const isBuilt = (name: SectionName) => !(unbuilt as readonly SectionName[]).includes(name)

/** The screen of the current section; the chats stand in where there is none. */
export function SectionContent({ chats }: { chats: ReactNode }) {
  const tab = useShell(state => state.tab)
  const Screen = (screens as Partial<Record<string, ComponentType>>)[tab]
  return Screen ? <Screen /> : chats
}
