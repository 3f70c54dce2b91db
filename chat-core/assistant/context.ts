/** What Nuvra is told of the page that the person is on, and which company she works for. */
import type { ArtifactsStore } from '../artifacts/state.ts'
import type { ChatStore } from '../chat/state.ts'
import { DIRECT, findRow } from '../chat/rows.ts'
import type { DriveStore } from '../drive/state.ts'
import type { ShellStore } from '../shell/shell.ts'
import { sameValue } from '../values.ts'
import type { AssistantStore } from './state.ts'

export type AssistantContext = {
  /** The slug of the company. */
  client?: string
  path?: string
  title?: string
  description?: string
  summary?: string
  objectId?: string
  objectType?: string
  companyLabel?: string
}

type Stores = {
  artifacts: ArtifactsStore
  assistant: AssistantStore
  chat: ChatStore
  drive: DriveStore
  shell: ShellStore
}

/** Keeps the assistant's context up to date until the answered function is called. */
export function followPages({ artifacts, assistant, chat, drive, shell }: Stores): () => void {
  let home = chat.getState().company
  const look = () => {
    const page = contextOf({ artifacts, chat, drive, shell })
    const { active, context } = assistant.getState()
    // A conversation that was open on the way to Nuvra goes on in its company, until the person chooses another.
    const goesOn = shell.getState().tab === 'nuvra' && active !== null && home === chat.getState().company
    home = chat.getState().company
    const next = goesOn && context.client ? { ...page, client: context.client } : page
    if (!sameValue(context, next)) assistant.getState().setContext(next)
  }
  look()
  const stops = [artifacts, assistant, chat, drive, shell].map(store => store.subscribe(look))
  return () => stops.forEach(stop => stop())
}

export function contextOf({ artifacts, chat, drive, shell }: Omit<Stores, 'assistant'>): AssistantContext {
  const { activeId, company: home, conversations } = chat.getState()
  const { companyFilter, overlays, tab } = shell.getState()
  const isInSettings = overlays.some(({ kind }) => kind === 'settings')
  const row = tab === 'chats' && activeId ? findRow(conversations, activeId) : undefined
  const chosen = tab === 'nuvra' ? '' : row ? row.company_slug || row.company : companyFilter
  const open = { chats: activeId, artifacts: artifacts.getState().activeId, drive: drive.getState().activeId }
  const objectId = Object.hasOwn(open, tab) ? open[tab as keyof typeof open] : null
  return {
    client: chosen && chosen !== DIRECT ? chosen : home,
    path: `zelto-chat/${isInSettings ? 'settings' : tab}`,
    title: isInSettings ? 'Innstillinger' : tab === 'chats' ? 'Samtaler' : tab,
    ...(row?.company_name && { companyLabel: row.company_name }),
    ...(!isInSettings && objectId && { objectId }),
    ...(!isInSettings && tab === 'chats' && { objectType: 'conversation' }),
    ...(tab === 'marivent' && { summary: 'Marivent har egen konto og eget selskapsvalg.' }),
  }
}
