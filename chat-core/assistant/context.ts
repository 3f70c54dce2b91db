/** What Nuvra is told of the page that the person is on, and which company she works for. */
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

type Stores = { assistant: AssistantStore; chat: ChatStore; drive: DriveStore; shell: ShellStore }

/** Keeps the assistant's context up to date until the answered function is called. */
export function followPages({ assistant, chat, drive, shell }: Stores): () => void {
  let home = chat.getState().company
  const look = () => {
    const page = contextOf({ chat, drive, shell })
    const { active, context } = assistant.getState()
    // A conversation that was open on the way to Nuvra goes on in its company, until the person chooses another.
    const goesOn = shell.getState().tab === 'nuvra' && active !== null && home === chat.getState().company
    home = chat.getState().company
    const next = goesOn && context.client ? { ...page, client: context.client } : page
    if (!sameValue(context, next)) assistant.getState().setContext(next)
  }
  look()
  const stops = [chat.subscribe(look), shell.subscribe(look), drive.subscribe(look), assistant.subscribe(look)]
  return () => stops.forEach(stop => stop())
}

export function contextOf({ chat, drive, shell }: Omit<Stores, 'assistant'>): AssistantContext {
  const { activeId, company: home, conversations } = chat.getState()
  const { companyFilter, overlays, tab } = shell.getState()
  const isInSettings = overlays.some(({ kind }) => kind === 'settings')
  const row = tab === 'chats' && activeId ? findRow(conversations, activeId) : undefined
  const chosen = tab === 'nuvra' ? '' : row ? row.company_slug || row.company : companyFilter
  const objectId = tab === 'chats' ? activeId : tab === 'drive' ? drive.getState().activeId : null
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
