import { ENVIRONMENTS } from '../../../common/settings.ts'
import { createTransport } from '../../../workspace-server/testing/transport.ts'
import type { Workspace } from '../../../workspace-server/workspace.ts'
import { memorySessionStorage } from '../../api/accounts.ts'
import type { Transport } from '../../api/transport.ts'
import type { ConversationRef, Session } from '../../api/types.ts'
import type { KeyValueStorage } from '../../storage/namespacedStore.ts'
import { createChatStore, type ChatStore, type ChatWorld } from '../chatStore.ts'

/** The people of the example data who talk in the tests. They share a direct conversation. */
export const INGRID = 'ingrid.aune@solbakken.example'
export const JONAS = 'jonas.berg@solbakken.example'

export const sessionOf = (me: string): Session => ({
  baseUrl: ENVIRONMENTS.stage,
  cookie: '',
  me,
  company: '',
  createdAt: '2026-01-01T00:00:00.000Z',
})

/** A client of its own for somebody in the workspace, signed in and up to date. */
export async function signIn(
  workspace: Workspace,
  me: string,
  world: ChatWorld = {},
  session = sessionOf(me),
): Promise<ChatStore> {
  const chat = createChatStore({ fetch: createTransport(workspace, me), ...world })
  await chat.getState().attach(memorySessionStorage())
  await chat.getState().adoptSession(session)
  return chat
}

/** The direct conversation of the two people. */
export function directWith(chat: ChatStore, email: string): ConversationRef {
  const row = chat.getState().conversations.find(one =>
    one.kind === 'direct' && !one.mode && one.participants?.some(member => member.member_email === email))
  if (!row) throw new Error(`no direct conversation with ${email}`)
  return row.conversation_id
}

/** The network of one client: it can be pulled out, it tells what went through it, and it can hold an answer back. */
export function createWire(workspace: Workspace, email: string) {
  const transport = createTransport(workspace, email)
  let refused = ''
  let held: { path: string; reached: () => void; goOn: Promise<void> } | null = null
  const wire = {
    isDown: false,
    /** Method and path of every call. */
    calls: [] as string[],
    fetch: (async (url, init) => {
      wire.calls.push(`${init.method} ${new URL(url).pathname}`)
      if (wire.isDown) throw new TypeError('fetch failed')
      if (refused && new URL(url).pathname.endsWith(refused)) return Response.json({}, { status: 403 })
      const answer = await transport(url, init)
      if (!held || !new URL(url).pathname.endsWith(held.path)) return answer
      const { goOn, reached } = held
      held = null
      reached()
      // Whoever gives up doesn't hear the answer any more.
      await Promise.race([goOn, new Promise((_, giveUp) => {
        init.signal?.addEventListener('abort', () => giveUp(init.signal!.reason as Error), { once: true })
      })])
      return answer
    }) satisfies Transport as Transport,
    /** From now on the server refuses what is asked for at this path. */
    refuse: (path: string) => void (refused = path),
    count: (call: string) => wire.calls.filter(one => one.includes(call)).length,
    /** Holds back the next answer of a path, for which `ask` asks. Once the server has given it, answers how to let it go. */
    async hold(path: string, ask: () => Promise<unknown>) {
      let letGo = () => {}
      const goOn = new Promise<void>(done => (letGo = done))
      let asked: Promise<unknown> = goOn
      await new Promise<void>(reached => {
        held = { path, reached, goOn }
        asked = ask()
      })
      return async () => {
        letGo()
        await asked
      }
    },
  }
  return wire
}

/** A page database that outlives the clients of a test. */
export function memoryDatabase(): KeyValueStorage {
  const entries = new Map<string, string>()
  return {
    get: async key => entries.get(key) ?? null,
    set: async (key, value) => void entries.set(key, value),
    remove: async key => void entries.delete(key),
    async removeAll(prefix) {
      for (const key of entries.keys()) if (key.startsWith(prefix)) entries.delete(key)
    },
  }
}

export const bodies = (chat: ChatStore) => chat.getState().thread?.messages.map(message => message.body) ?? []
