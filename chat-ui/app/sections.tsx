/*
 * Chooses what fills the frame for the current tab: a page described by a server, one of the app's
 * own screens, or the chats that the caller hands in. The tab comes from the shell store, and the
 * screens' code is fetched through `later`. Each screen stands behind its own wall, so a crash
 * stays within the section.
 */
import type { ComponentType, ReactNode } from 'react'
import { screenSlugOf, type SectionName } from '../../chat-core/shell/menu.ts'
import { useHost } from '../host.tsx'
import { useShell } from '../stores.tsx'
import { later } from './later.tsx'
import { Wall } from './Wall.tsx'

/** The screen of each section. It takes what it draws from the stores. The frame itself draws the chats. */
const screens: Record<Exclude<SectionName, 'chats'> | 'slack', ComponentType> = {
  admin: later(() => import('../admin/SuperAdminScreen.tsx'), 'SuperAdminScreen'),
  artifacts: later(() => import('../artifacts/ArtifactsScreen.tsx'), 'ArtifactsScreen'),
  calendar: later(() => import('../calendar/CalendarScreen.tsx'), 'CalendarScreen'),
  documents: later(() => import('../documentInbox/DocumentInboxScreen.tsx'), 'DocumentInboxScreen'),
  drive: later(() => import('../drive/FilesScreen.tsx'), 'FilesScreen'),
  inbox: later(() => import('./WorkScreen.tsx'), 'WorkScreen'),
  marivent: later(() => import('../portal/PortalScreen.tsx'), 'PortalScreen'),
  meet: later(() => import('../meetings/MeetingsScreen.tsx'), 'MeetingsScreen'),
  news: later(() => import('./NewsScreen.tsx'), 'NewsScreen'),
  nuvra: later(() => import('./AssistantScreen.tsx'), 'AssistantScreen'),
  pay: later(() => import('../bank/BankScreen.tsx'), 'BankScreen'),
  slack: later(() => import('../slack/SlackScreen.tsx'), 'SlackScreen'),
  vault: later(() => import('../vault/VaultScreen.tsx'), 'VaultScreen'),
  vouchers: later(() => import('../vouchers/VoucherScreen.tsx'), 'VoucherScreen'),
}

/** Draws all pages that companies' servers describe. */
const ServerScreen = later(() => import('../serverScreens/ServerScreen.tsx'), 'ServerScreen')

/** The screen of the current section; the chats stand in where there is none. */
export function SectionContent({ chats }: { chats: ReactNode }) {
  const tab = useShell(state => state.tab)
  const { joinMeeting } = useHost()
  const slug = screenSlugOf(tab)
  // Server pages are settled before the table is asked. The key gives each tab its own wall, so
  // moving on from a crashed section starts the next one afresh.
  if (slug) return <Wall key={tab}><ServerScreen slug={slug} /></Wall>
  // Meetings need a host that can join them; elsewhere the chats are shown.
  if (tab === 'meet' && !joinMeeting) return chats
  // `hasOwn` keeps inherited names such as 'toString' from passing as screens. 'chats' has no
  // entry either, so it ends at the fallback below.
  const Screen = Object.hasOwn(screens, tab) ? (screens as Record<string, ComponentType>)[tab] : undefined
  return Screen ? <Wall key={tab}><Screen /></Wall> : chats
}
