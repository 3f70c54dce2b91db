/*
 * Lets tests call the drive routes as one of the example people. A caller made here wraps the
 * signed-in fetch of `createCaller`; `roomOf` uses such a caller to turn a space's name into its
 * id, and `form` builds an upload body to pass to it.
 */
import type { Workspace } from '../workspace.ts'
import { createCaller } from './caller.ts'

/** One call below `/api/drive`: answers the status and what the server says. */
export type Call = (method: string, path: string, body?: unknown, headers?: Record<string, string>) => Promise<any>

export function createDriveCaller(workspace: Workspace, firstName: string): Call {
  const { fetch } = createCaller(workspace, firstName)
  return async (method, path, body, headers = {}) => {
    // Form data must go without a JSON content type, because fetch writes the multipart boundary
    // into that header itself.
    const form = body instanceof FormData || body instanceof Uint8Array
    const response = await fetch(`/api/drive${path}`, {
      method,
      headers: form ? headers : { 'Content-Type': 'application/json', ...headers },
      body: form || body === undefined ? (body as BodyInit) : JSON.stringify(body),
    })
    // The body is spread last, so a `status` field in it replaces the HTTP status.
    return { status: response.status, ...(await response.json()) }
  }
}

/**
 * Throws a TypeError when no space has exactly this name.
 */
export const roomOf = async (call: Call, name: string): Promise<string> =>
  (await call('GET', '/spaces')).spaces.find((space: any) => space.name === name).space_id

export function form(name: string, text: string, fields: Record<string, string> = {}): FormData {
  const body = new FormData()
  body.set('file', new File([text], name, { type: 'text/plain' }))
  for (const [key, value] of Object.entries(fields)) body.set(key, value)
  return body
}
