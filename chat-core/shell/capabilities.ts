import { createStore, type StoreApi } from 'zustand/vanilla'
import type { ApiClient } from '../api/client.ts'
import { onAccountChange } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import type { Capabilities, Capability } from './menu.ts'

/** Asks whether the account has something in this company. A rejection leaves that open. */
type Probe = (client: ApiClient, company: string) => Promise<boolean>

/** A capability without a probe is never on. */
const probes: Partial<Record<Capability, Probe>> = {
  admin: async client => (await client.get<{ isSuperAdmin?: boolean }>('/api/me')).isSuperAdmin === true,
}

/** What the account may use. Missing: not known yet. */
export type CapabilitiesStore = StoreApi<Capabilities>

/** A feature whose own store finds out whether the account has it; null: not known yet. */
type Feature = { subscribe(listener: (state: { supported: boolean | null }) => void): unknown }

export function createCapabilitiesStore(chat: ChatStore, { drive }: { drive?: Feature } = {}): CapabilitiesStore {
  const store = createStore<Capabilities>(() => ({}))
  let asked = ''

  async function ask(capability: Capability, probe: Probe): Promise<void> {
    const { client, company } = chat.getState()
    const question = asked
    const answer = await probe(client.forCompany(company), company).catch(() => null)
    if (question === asked && answer !== null) store.setState({ [capability]: answer })
  }

  onAccountChange(chat, () => store.setState({}, true))
  drive?.subscribe(({ supported }) => {
    const known = supported ?? undefined
    if (store.getState().drive !== known) store.setState({ drive: known })
  })
  chat.subscribe(({ status, adoption, company }) => {
    const question = status === 'ready' && company ? `${adoption}|${company}` : ''
    if (question === asked) return
    asked = question
    if (!question) return
    for (const [capability, probe] of Object.entries(probes)) void ask(capability as Capability, probe)
  })
  return store
}
