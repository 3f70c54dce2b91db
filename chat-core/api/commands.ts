/** Work that the server carries out in the background. It is handed over once, and then read until it has ended. */
import { systemClock, type Clock } from '../clock.ts'
import { orAgain } from '../sendOnce.ts'
import { isRecord, recordOf } from '../values.ts'
import { ZeltoHttpError, type ApiClient, type RequestOptions } from './client.ts'

export type CommandRequest = {
  /** The company that it is about. */
  company: string
  type: string
  payload: Readonly<Record<string, unknown>>
  /** The server does the work of one key once, however often it is sent. Keep it for whatever a person may repeat. */
  idempotency_key: string
  /** Asks for an answer when the work is done. */
  run?: true
}

export type CommandRecord = {
  command_id?: string
  /** `confirmed`, `conflict`, `failed` and `rejected` are final. With any other, or none, the work goes on. */
  status?: string | null
  last_error?: string | null
  result?: Readonly<Record<string, unknown>> | null
  error?: string | null
}

/** `ok: false` is a refusal that came with status 200. */
export type CommandAnswer = { command?: CommandRecord | null; ok?: boolean; error?: string | null }

export const isFinalStatus = (status: string) => ['confirmed', 'conflict', 'failed', 'rejected'].includes(status)

export async function submitCommand(
  client: ApiClient,
  request: CommandRequest,
  options?: Pick<RequestOptions, 'query' | 'signal' | 'timeoutMs'>,
): Promise<CommandAnswer> {
  const answer = await client.forCompany(request.company).post('/api/commands', request, options)
  return recordOf(answer)
}

/** Without an answer nobody knows whether a command arrived. Sent again under its key, it is the same one. */
export const submitSurely = (...command: Parameters<typeof submitCommand>): Promise<CommandAnswer> =>
  orAgain(() => submitCommand(...command))

/** The command that a refusal speaks of, such as the one that somebody else started before. */
export function refusedCommand(error: unknown): CommandRecord | null {
  const command = error instanceof ZeltoHttpError && isRecord(error.body) ? error.body.command : null
  return isRecord(command) && command.command_id ? command : null
}

export async function readCommand(
  client: ApiClient,
  company: string,
  id: string,
  options?: Pick<RequestOptions, 'signal'>,
): Promise<CommandAnswer | CommandRecord> {
  const path = `/api/commands/${encodeURIComponent(id)}`
  const answer = await client.forCompany(company).get(path, { ...options, query: { company } })
  return recordOf(answer)
}

export type Following = {
  /** How many answers to wait for. */
  reads: number
  everyMs: number
  /** Before the first read; `everyMs` when left out. */
  firstAfterMs?: number
  isFinal?: (status: string) => boolean
  /** Takes the record from an answer; else it stands under `command`. */
  recordIn?: (answer: CommandAnswer & CommandRecord) => CommandRecord | null | undefined
  /** Reads on after a read that failed. Else such a read is the last one. */
  skipsFailures?: boolean
  clock?: Clock
  signal?: AbortSignal
}

/**
 * Reads a command until it has ended, and answers what was last known of it. It never rejects: the server has the
 * command, so a read that fails says nothing about the work.
 */
export async function followCommand(
  client: ApiClient,
  company: string,
  command: CommandRecord | null | undefined,
  following: Following,
): Promise<CommandRecord | null> {
  const { reads, everyMs, firstAfterMs = everyMs, isFinal = isFinalStatus, clock = systemClock, signal } = following
  const { recordIn = answer => answer.command, skipsFailures = false } = following
  let known = command ?? null
  const id = known?.command_id
  if (!id) return known
  let answers = 0
  let wait = firstAfterMs
  while (!isFinal(known?.status ?? '') && answers < reads) {
    await pause(clock, wait, signal)
    if (signal?.aborted) break
    wait = everyMs
    try {
      known = recordIn(await readCommand(client, company, id, { signal })) ?? known
      answers += 1
    } catch {
      if (!skipsFailures) break
    }
  }
  return known
}

/** Ends early when the signal is aborted. */
function pause(clock: Clock, ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise(resolve => {
    if (signal?.aborted) return resolve()
    const end = () => {
      clock.clearTimeout(timer)
      signal?.removeEventListener('abort', end)
      resolve()
    }
    const timer = clock.setTimeout(end, ms)
    signal?.addEventListener('abort', end)
  })
}
