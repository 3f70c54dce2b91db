import { createStore, type StoreApi } from 'zustand/vanilla'
import { accountId } from '../../common/account.ts'
import { probeBank } from '../api/bank.ts'
import { probeCalendar } from '../api/calendar.ts'
import { whenToAskAgain, type ApiClient } from '../api/client.ts'
import { probeDocumentInbox } from '../api/documentInbox.ts'
import { onCompanyChange } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { systemClock, type Clock } from '../clock.ts'
import { askAgain } from '../flights.ts'
import type { Capabilities, Capability } from './menu.ts'

/** Asks whether the account has something in this company. A rejection leaves that open, and it is asked again. */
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

  /** A store tells all its listeners of every `setState`, so one without news is left out. */
  function learn(capability: Capability, answer: boolean | undefined): void {
    if (store.getState()[capability] !== answer) store.setState({ [capability]: answer })
  }

  const find = (capability: Capability, probe: Probe) => askAgain(async isWanted => {
    const { client, company } = chat.getState()
    try {
      const answer = await probe(client.forCompany(company), company)
      if (isWanted()) learn(capability, answer)
      return 'never'
    } catch (error) {
      const again = whenToAskAgain(error)
      // Whoever is refused has nothing there until a yes comes.
      if (again === 'later' && isWanted()) learn(capability, false)
      return again
    }
  }, clock)

  for (const name of features) stores[name]?.subscribe(({ supported }) => learn(name, supported ?? undefined))
  let stops: (() => void)[] = []
  let owner = ''
  onCompanyChange(chat, company => {
    for (const stop of stops) stop()
    const { session } = chat.getState()
    const account = session ? accountId(session) : ''
    const isSameAccount = account === owner
    owner = account
    // What is offered in one company says nothing about the next. Only administrators are the same people in all.
    const forgotten = Object.keys(asked).filter(capability => capability !== 'admin' || !isSameAccount)
    store.setState(Object.fromEntries(forgotten.map(capability => [capability, undefined])))
    stops = company ? Object.entries(asked).map(([capability, probe]) => find(capability as Capability, probe)) : []
  })
  return store
}
