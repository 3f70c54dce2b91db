/** What the desktop process and the thread of the tools say to each other. */
import type { ToolNews } from './toolCalls.ts'

export type Failure = { message: string; [field: string]: unknown }

/** To the thread: a call with the agent's own bytes, or the server's answer to a request. */
export type ToThread =
  | { kind: 'call'; id: number; body: Uint8Array[]; company: string }
  | { kind: 'response'; request: number; status: number; headers: [string, string][]; body: ReadableStream | null }
  | { kind: 'failed'; request: number; failure: Failure }

/** From it. `answer` is JSON, as it goes to the agent. */
export type FromThread =
  | { kind: 'request'; id: number; request: number; path: string; method: string; headers: [string, string][]; body?: ArrayBuffer }
  | { kind: 'done'; id: number; answer: Uint8Array<ArrayBuffer>; news?: ToolNews }

/** Errors lose their fields on the way to another thread or process, and agents act on them. */
export function failureOf(error: unknown): Failure {
  return { ...(error as object), message: error instanceof Error ? error.message : String(error) }
}
