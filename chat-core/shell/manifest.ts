import { createStore, type StoreApi } from 'zustand/vanilla'
import { getManifest } from '../api/chatApp.ts'
import { whenToAskAgain } from '../api/client.ts'
import type { ConversationKind } from '../api/types.ts'
import { onCompanyChange, sameCompany } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { systemClock, type Clock } from '../clock.ts'
import { askAgain, SingleFlight, type Again } from '../flights.ts'
import { isRecord, recordOf } from '../values.ts'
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
  /** Whose it is; '' for the built-in one. */
  company: string
  menu: Menu
  templates: readonly ChannelTemplate[]
  notice_channels: readonly ServedChannel[]
  growth_channels: readonly ServedChannel[]
  report_channels: readonly ServedChannel[]
  /** These three are kept as the server sent them. */
  agents: readonly unknown[]
  vocabulary: Readonly<Record<string, unknown>>
  features: Readonly<Record<string, unknown>>
}

export type AppManifestState = {
  manifest: AppManifest
  /** Those of the account's other companies, as far as somebody has asked for them. */
  others: Readonly<Record<string, AppManifest>>
  /** Runs by itself for every account and company; later it costs next to nothing while the server has no news. */
  load(): Promise<void>
  /** For a conversation of a company that isn't the chosen one. Fetches nothing twice. */
  loadOther(company: string): Promise<void>
}
export type AppManifestStore = StoreApi<AppManifestState>

/** Follows the account and its company. After a failure the menu is the last one known, or the built-in one. */
export function createAppManifestStore(
  chat: ChatStore,
  { clock = systemClock }: { clock?: Clock } = {},
): AppManifestStore {
  const flights = new SingleFlight()
  const store = createStore<AppManifestState>()((set, get) => ({
    manifest: builtInManifest,
    others: {},
    load: () => flights.run('manifest', fetchManifest),
    async loadOther(company) {
      const { client, company: chosen } = chat.getState()
      if (company === chosen || Object.hasOwn(get().others, company)) return
      const isCurrent = sameCompany(chat.getState)
      const answer = await getManifest(client.forCompany(company), company, '').catch(() => null)
      if (!answer || answer === 'unchanged' || !isCurrent()) return
      set({ others: { ...get().others, [company]: readManifest(answer.manifest, company) } })
    },
  }))
  /** The entity tag of the manifest, and whether that is the one of the company that is open now. */
  let known = { etag: '', isCurrent: () => false }
  /** Whether the newest failure is worth another question. */
  let again: Again = 'never'
  let stop = () => {}

  async function fetchManifest(): Promise<void> {
    const { client, company } = chat.getState()
    again = 'never'
    if (!company) return
    const isCurrent = sameCompany(chat.getState)
    const isKnown = known.isCurrent()
    const answer = await getManifest(client, company, isKnown ? known.etag : '').catch((error: unknown) => {
      again = whenToAskAgain(error)
      return null
    })
    if (!isCurrent() || answer === 'unchanged') return
    if (answer) {
      store.setState({ manifest: readManifest(answer.manifest, company) })
      known = { etag: answer.etag, isCurrent }
    } else if (!isKnown) {
      store.setState({ manifest: builtInManifest })
      known = { etag: '', isCurrent }
    }
  }

  onCompanyChange(chat, company => {
    // Another company needn't wait for the answer about the one before.
    flights.clear()
    store.setState({ others: {} })
    stop()
    if (company) {
      stop = askAgain(async () => {
        await store.getState().load()
        return again
      }, clock)
      return
    }
    // The next person at this computer has nothing of the one before.
    store.setState({ manifest: builtInManifest })
    known = { etag: '', isCurrent: () => false }
  })
  return store
}

const builtInManifest: AppManifest = {
  company: '',
  menu: builtInMenu,
  templates: [],
  notice_channels: [],
  growth_channels: [],
  report_channels: [],
  agents: [],
  vocabulary: { version: 2, node_types: [] },
  features: {},
}

function readManifest(body: unknown, company: string): AppManifest {
  const fields = recordOf(body)
  const list = <Item extends object>(name: string, key: keyof Item & string) => {
    const items = Array.isArray(fields[name]) ? (fields[name] as (Partial<Item> | null)[]) : []
    return items.filter((item): item is Item => typeof item?.[key] === 'string')
  }
  return {
    company,
    menu: readMenu(fields.menu),
    templates: list<ChannelTemplate>('templates', 'template_key'),
    notice_channels: list<ServedChannel>('notice_channels', 'conversation_id'),
    growth_channels: list<ServedChannel>('growth_channels', 'conversation_id'),
    report_channels: list<ServedChannel>('report_channels', 'conversation_id'),
    agents: Array.isArray(fields.agents) ? fields.agents : [],
    vocabulary: isRecord(fields.vocabulary) ? fields.vocabulary : builtInManifest.vocabulary,
    features: isRecord(fields.features) ? fields.features : {},
  }
}
