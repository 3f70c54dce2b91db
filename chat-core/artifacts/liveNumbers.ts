/** Live numbers for the page that is shown: it asks through its frame, and gets only what its document declares. */
import type { ApiClient } from '../api/client.ts'
import { readOwnerBinding } from '../api/artifacts.ts'
import { isRecord, recordOf } from '../values.ts'
import { LIVE_DATA_CHANNEL } from './page/liveData.ts'

export type BindingResult =
  | { ok: true; rows: readonly unknown[]; as_of: unknown; held?: unknown; answered?: unknown }
  | { ok: false; error: string }

export type ReadBinding = (name: string) => Promise<BindingResult>

/** Asks for each name once, also for one that failed. */
export function createBindingReader(client: ApiClient, company: string): ReadBinding {
  const results = new Map<string, Promise<BindingResult>>()
  return name => {
    const result = results.get(name) ?? readBinding(client, company, name)
    results.set(name, result)
    return result
  }
}

async function readBinding(client: ApiClient, company: string, name: string): Promise<BindingResult> {
  if (name.split('.')[0] !== 'owner') return { ok: false, error: `Ukjent datakilde «${name}».` }
  if (!company) return { ok: false, error: 'Velg et selskap for å se tallene.' }
  try {
    const answer = await readOwnerBinding(client, company, name)
    const { rows, as_of: asOf, held, answered } = recordOf(answer)
    return { ok: true, rows: Array.isArray(rows) ? rows : answer ? [answer] : [], as_of: asOf ?? null, held, answered }
  } catch {
    return { ok: false, error: 'Tallene kunne ikke hentes.' }
  }
}

export type BridgeHost = { declared: readonly string[]; company: string; read: ReadBinding }

/** What the host says to a message of the page; null when that is no question. */
export async function answerBridgeMessage(message: unknown, { declared, company, read }: BridgeHost): Promise<object | null> {
  if (!isRecord(message) || message.__zelto !== LIVE_DATA_CHANNEL) return null
  const { type, id, name } = message
  if (type === 'hello') return { __zelto: LIVE_DATA_CHANNEL, type: 'ready', company: company || null }
  if (type !== 'data' || typeof name !== 'string') return null
  const result = declared.includes(name) ? await read(name) : { ok: false, error: `Siden har ikke bedt om «${name}».` }
  return { __zelto: LIVE_DATA_CHANNEL, type: 'data', id, name, ...result }
}
