import { createStore, type StoreApi } from 'zustand/vanilla'
import { probeBank } from '../api/bank.ts'
import { probeCalendar } from '../api/calendar.ts'
import { ZeltoHttpError, type ApiClient } from '../api/client.ts'
import { probeDocumentInbox } from '../api/documentInbox.ts'
import { onCompanyChange, sameCompany } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { systemClock, type Clock } from '../clock.ts'
import type { Capabilities, Capability } from './menu.ts'

/** Until somebody asks again a server that could not answer. */
const AGAIN_MS = 15_000

/** Asks whether the account has something in this company. A rejection leaves that open. */
type Probe = (client: ApiClient, company: string) => Promise<boolean>

type Probes = Partial<Record<Capability, Probe>>
const probes: Probes = {
  admin: async client => (await client.get<{ isSuperAdmin?: boolean }>('/api/me')).isSuperAdmin === true,
  calendar: probeCalendar,
  documents: probeDocumentInbox,
  pay: probeBank,
}

/** These are known by the store of the same name in `companions.ts`. What has neither store nor probe is never on. */
const features = ['drive', 'vault'] as const satisfies readonly Capability[]

/** Null: not known yet. */
type Feature = { subscribe(listener: (state: { supported: boolean | null }) => void): unknown }
type Features = Partial<Record<(typeof features)[number], Feature>> & {
  /** Keeps what it reads when it is asked, since that is much. */
  vouchers?: { getState(): { probe(company: string): Promise<boolean> } }
}

/** What the account may use. Missing: not known yet. */
export type CapabilitiesStore = StoreApi<Capabilities>

export function createCapabilitiesStore(
  chat: ChatStore,
  stores: Features = {},
  { clock = systemClock }: { clock?: Clock } = {},
): CapabilitiesStore {
  const store = createStore<Capabilities>(() => ({}))
  const { vouchers } = stores
  const asked: Probes = { ...probes, ...(vouchers && { vouchers: (_client, company) => vouchers.getState().probe(company) }) }

  async function ask(capability: Capability, probe: Probe): Promise<void> {
    const { client, company } = chat.getState()
    const isCurrent = sameCompany(chat.getState)
    try {
      const answer = await probe(client.forCompany(company), company)
      if (isCurrent()) store.setState({ [capability]: answer })
    } catch (error) {
      if (!(error instanceof ZeltoHttpError && error.isTransient)) return
      clock.setTimeout(() => isCurrent() && void ask(capability, probe), AGAIN_MS)
    }
  }

  for (const name of features) {
    stores[name]?.subscribe(({ supported }) => {
      const known = supported ?? undefined
      if (store.getState()[name] !== known) store.setState({ [name]: known })
    })
  }
  onCompanyChange(chat, company => {
    // What is offered in one company says nothing about the next.
    store.setState(Object.fromEntries(Object.keys(asked).map(capability => [capability, undefined])))
    if (!company) return
    for (const [capability, probe] of Object.entries(asked)) void ask(capability as Capability, probe)
  })
  return store
}
