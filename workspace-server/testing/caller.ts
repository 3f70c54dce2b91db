import type { Workspace } from '../workspace.ts'
import { createTransport } from './transport.ts'

/** Calls below `/api/team-chat` as one of the example people, for the workspace's own tests. */
export type Caller = {
  email: string
  get(path: string): Promise<any>
  post(path: string, body: unknown): Promise<any>
  /** Fails with the server's text when the answer isn't 2xx. */
  call(method: string, path: string, body?: unknown): Promise<any>
  status(method: string, path: string, body?: unknown): Promise<number>
  fetch: typeof fetch
}

export function createCaller(workspace: Workspace, firstName: string): Caller {
  const person = workspace.people.find(({ name }) => name.startsWith(`${firstName} `))
  if (!person) throw new Error(`Nobody is called ${firstName}`)
  const transport = createTransport(workspace, person.email)
  const send = (method: string, path: string, body?: unknown) =>
    transport(`/api/team-chat${path}`, {
      method,
      headers: { 'Content-Type': 'application/json' },
      body: body === undefined ? undefined : JSON.stringify(body),
    })
  const call: Caller['call'] = async (method, path, body) => {
    const response = await send(method, path, body)
    const answer = await response.json()
    if (!response.ok) throw new Error(`${method} ${path}: ${response.status} ${answer.error}`)
    return answer
  }
  return {
    email: person.email,
    get: path => call('GET', path),
    post: (path, body) => call('POST', path, body),
    call,
    status: async (method, path, body) => (await send(method, path, body)).status,
    fetch: transport,
  }
}

/** Calls anything below `/api`, and answers the status with what came: a GET, or a POST when there is a body. */
export function callAs(workspace: Workspace, firstName: string) {
  const { fetch } = createCaller(workspace, firstName)
  return async (path: string, body?: unknown): Promise<any> => {
    const answer = await fetch(`/api${path}`, {
      method: body ? 'POST' : 'GET',
      headers: { 'Content-Type': 'application/json' },
      body: body ? JSON.stringify(body) : undefined,
    })
    return { status: answer.status, ...(await answer.json()) }
  }
}
