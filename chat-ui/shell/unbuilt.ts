import type { SectionName, TabKey } from '../../chat-core/shell/menu.ts'
import type { Overlay } from '../../chat-core/shell/shell.ts'

/**
 * What nobody has built yet. Nothing in the app leads there. Taking a name out makes the compiler ask for its screen in
 * `app/sections.tsx` or `app/overlays.tsx`.
 */
export const unbuiltSections = [] as const satisfies readonly SectionName[]

export const unbuiltOverlays = [] as const satisfies readonly Overlay['kind'][]

export type UnbuiltSection = (typeof unbuiltSections)[number]
export type UnbuiltOverlay = (typeof unbuiltOverlays)[number]

export const hasScreen = (tab: TabKey) => !(unbuiltSections as readonly string[]).includes(tab)
export const hasOverlay = (kind: Overlay['kind']) => !(unbuiltOverlays as readonly string[]).includes(kind)
