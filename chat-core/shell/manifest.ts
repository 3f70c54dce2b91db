import { createStore, type StoreApi } from 'zustand/vanilla'
import { getManifest } from '../api/chatApp.ts'
import type { ConversationKind } from '../api/types.ts'
import type { ChatStore } from '../chat/state.ts'
import { SingleFlight } from '../flights.ts'
import { builtInMenu, readMenu, type Menu } from './menu.ts'

/** What groups and channels can be made after. */
export type ChannelTemplate = {
  template_key: string
  name: string
  description?: string
  kind?: ConversationKind
  appearance?: { emoji?: string | null }
}
/** A conversation into which the server writes by itself. */
export type ServedChannel = { conversation_id: string; label?: string; source_label?: string; enabled?: boolean }

/** How a company wants the app to look and what its server does there by itself. */
export type AppManifest = {
  menu: Menu
  templates: readonly ChannelTemplate[]
  notice_channels: readonly ServedChannel[]
  growth_channels: readonly ServedChannel[]
  report_channels: readonly ServedChannel[]
}

export type AppManifestState = {
  manifest: AppManifest
  /** Runs by itself for every account and company; later it costs next to nothing while the server has no news. */
  load(): Promise<void>
}
export type AppManifestStore = StoreApi<AppManifestState>

/** Follows the account and its company. After a failure the menu is the last one known, or the built-in one. */
export function createAppManifestStore(chat: ChatStore): AppManifestStore {
  const flights = new SingleFlight()
  const store = createStore<AppManifestState>()(() => ({
    manifest: builtInManifest,
    // Another company needn't wait for the answer about the one before.
    load: () => flights.run(scopeOf(chat), fetchManifest),
  }))
  /** Whose manifest the store has, and its entity tag. */
  let known = { scope: '', etag: '' }

  async function fetchManifest(): Promise<void> {
    const { client, company } = chat.getState()
    const scope = scopeOf(chat)
    if (!scope) return
    const isKnown = scope === known.scope
    const answer = await getManifest(client, company, isKnown ? known.etag : '').catch(() => null)
    if (scope !== scopeOf(chat) || answer === 'unchanged') return
    if (answer) {
      store.setState({ manifest: readManifest(answer.manifest) })
      known = { scope, etag: answer.etag }
    } else if (!isKnown) {
      store.setState({ manifest: builtInManifest })
      known = { scope, etag: '' }
    }
  }

  let followed = ''
  chat.subscribe(() => {
    const scope = scopeOf(chat)
    if (scope === followed) return
    followed = scope
    void store.getState().load()
  })
  return store
}

/** The account and the company that a manifest belongs to; '' while there is none to ask for. */
function scopeOf(chat: ChatStore): string {
  const { status, session, company } = chat.getState()
  return status === 'ready' && session && company ? `${session.baseUrl}|${session.me}|${company}` : ''
}

const builtInManifest: AppManifest = {
  menu: builtInMenu,
  templates: [],
  notice_channels: [],
  growth_channels: [],
  report_channels: [],
}

function readManifest(body: unknown): AppManifest {
  const fields = (typeof body === 'object' && body ? body : {}) as Record<string, unknown>
  const list = <Item extends object>(name: string, key: keyof Item & string) => {
    const items = Array.isArray(fields[name]) ? (fields[name] as (Partial<Item> | null)[]) : []
    return items.filter((item): item is Item => typeof item?.[key] === 'string')
  }
  return {
    menu: readMenu(fields.menu),
    templates: list<ChannelTemplate>('templates', 'template_key'),
    notice_channels: list<ServedChannel>('notice_channels', 'conversation_id'),
    growth_channels: list<ServedChannel>('growth_channels', 'conversation_id'),
    report_channels: list<ServedChannel>('report_channels', 'conversation_id'),
  }
}
