/** Agents that keep watch over a company for the people who made them. */
import { isRecord } from '../values.ts'
import { listIn } from './answers.ts'
import type { ApiClient } from './client.ts'

export type AssistantAgent = {
  agent_id: string
  name: string
  status?: 'active' | 'paused'
  /** What it follows, in its owner's words. */
  instruction?: string
  schedule?: string
  /** The server's own words for the schedule. */
  schedule_text?: string
  /** It only speaks up when there is something new. */
  quiet?: boolean
  /** How often it has written. */
  report_count?: number
  /** Why its last check failed. */
  last_error?: string | null
  /** Where it writes. */
  conversation_id?: string
  /** False for one that a colleague shares. */
  mine?: boolean
  owner_email?: string | null
}

export type AgentTemplate = { key: string; name: string; instruction: string; schedule?: string; quiet?: boolean }

export type NewAgent = {
  name: string
  instruction: string
  schedule: string
  quiet: boolean
  template?: string
  /** Without one the agent gets a conversation of its own. */
  conversation_id?: string
}

export type AgentRun = { posted?: boolean; error?: string | null }

const BASE = '/api/team-chat/agents'
/** An agent reads a lot before it says anything. */
const RUN_TIMEOUT_MS = 120_000

export async function listAgents(client: ApiClient, company: string): Promise<AssistantAgent[]> {
  const answer = await client.forCompany(company).get(BASE, { query: { company } })
  return listIn(answer, 'agents', (item): item is AssistantAgent => hasTexts(item, 'agent_id', 'name'))
}

export async function listAgentTemplates(client: ApiClient, company: string): Promise<AgentTemplate[]> {
  const answer = await client.forCompany(company).get(`${BASE}/templates`, { query: { company } })
  return listIn(answer, 'templates', (item): item is AgentTemplate => hasTexts(item, 'key', 'name', 'instruction'))
}

/** Answers where the new agent writes. */
export const createAgent = (client: ApiClient, company: string, fields: NewAgent) =>
  client
    .forCompany(company)
    .post<{ conversation?: { conversation_id?: string } } | null>(BASE, fields, { query: { company } })

export const updateAgent = (
  client: ApiClient,
  company: string,
  id: string,
  patch: Pick<AssistantAgent, 'status'>,
): Promise<unknown> => client.forCompany(company).patch(pathOf(id), patch, { query: { company } })

export const deleteAgent = (client: ApiClient, company: string, id: string): Promise<unknown> =>
  client.forCompany(company).del(pathOf(id), { query: { company } })

/** `force` has it check although nothing is due. */
export const runAgent = (client: ApiClient, company: string, id: string, { force = false } = {}) =>
  client
    .forCompany(company)
    .post<{ run?: AgentRun } | null>(`${pathOf(id)}/run`, { force }, { query: { company }, timeoutMs: RUN_TIMEOUT_MS })

const pathOf = (id: string) => `${BASE}/${encodeURIComponent(id)}`

const hasTexts = (item: unknown, ...names: string[]) =>
  isRecord(item) && names.every(name => typeof item[name] === 'string' && item[name] !== '')
