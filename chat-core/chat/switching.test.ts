/*
 * Puts one chat store under random load: it switches between two accounts, opens conversations and
 * sends texts without waiting, while the cache is slow and calls are delayed, cut or refused. Each
 * text is noted with the account and conversation that were active when it was written. Afterwards
 * the faults are cleared, both accounts are visited until their outboxes are empty, and what the
 * server holds is compared with the notes.
 */
import { expect, test } from 'vitest'
import { accountId } from '../../common/account.ts'
import type { Fault } from '../../workspace-server/core/faults.ts'
import { createSignInTransport } from '../../workspace-server/testing/transport.ts'
import { memorySessionStorage } from '../api/accounts.ts'
import { clientForSession } from '../api/client.ts'
import { listMessages } from '../api/teamChat.ts'
import type { Conversation } from '../api/types.ts'
import { memoryKeyStorage } from '../secure/keyFile.ts'
import { createSecureStore } from '../secure/store.ts'
import { createChatCache } from '../storage/chatCache.ts'
import { createChatStore, type ChatStore } from './chatStore.ts'
import { INGRID, JONAS, memoryDatabase, sessionOf } from './testing/client.ts'
import { fastClock, seededRandom } from './testing/clock.ts'
import { eventually, withWorkspace } from './testing/office.ts'

const office = withWorkspace()
const STEPS = 200

/** Gives the secure store the keys of whoever is signed in, as the app does. Answers a function that waits for them. */
function followAccount(chat: ChatStore, secure: ReturnType<typeof createSecureStore>): () => Promise<unknown> {
  const keys = memoryKeyStorage()
  let opened = ''
  let opening: Promise<unknown> = Promise.resolve()
  chat.subscribe(({ client, session }) => {
    // The subscriber runs on every state change, so anything but a new account id is passed over.
    // The id is noted before the keys are attached, because further changes arrive while that is
    // still going on.
    const id = session ? accountId(session) : ''
    if (!id || id === opened) return
    opened = id
    const { attach, publish } = secure.getState()
    opening = attach(keys, { accountId: id, deviceName: 'Mac', platform: 'macos' }).then(() => publish(client))
  })
  // Reads `opening` when called, so that after a switch it gives the attachment which that switch
  // began.
  return () => opening
}

test('however quickly somebody changes accounts, each text arrives once, from whom and where it was written', async () => {
  // `SEED` from a failure message repeats the random numbers. Real timers decide who draws next,
  // so a second run may still differ. 0 counts as unset.
  const seed = Number(process.env.SEED) || Math.floor(Math.random() * 1_000_000)
  const random = seededRandom(seed)
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]!
  const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, random() * ms))
  const { workspace } = office
  const clock = fastClock()
  const secure = createSecureStore({ clock })
  const { engine } = secure.getState()
  const { get, set, remove } = memoryDatabase()
  // Delays of up to 3 ms let a read or write of the cache end after the account has changed.
  const slowDatabase = {
    get: (key: string) => pause(3).then(() => get(key)),
    set: (key: string, value: string) => pause(3).then(() => set(key, value)),
    remove: (key: string) => pause(3).then(() => remove!(key)),
  }
  const cache = createChatCache(slowDatabase, { secure: engine })
  const chat = createChatStore({ clock, random, cache, secure: engine, fetch: createSignInTransport(workspace) })
  const haveKeys = followAccount(chat, secure)
  await chat.getState().attach(memorySessionStorage())
  const sessions = [INGRID, JONAS].map(me => ({ ...sessionOf(me), cookie: workspace.signIn(me) }))
  for (const session of sessions) await chat.getState().adoptSession(session)

  const isShared = ({ kind, participants = [] }: Conversation) =>
    kind === 'direct' && [INGRID, JONAS].every(email => participants.some(member => member.member_email === email))
  const shared = chat.getState().conversations.filter(isShared)
  // One plain and one secure conversation, so both ways of sending are tried.
  expect(shared.map(row => row.mode === 'secure').toSorted()).toEqual([false, true])
  const refs = shared.map(row => row.conversation_id)

  const mishaps: (() => Fault)[] = [
    () => ({ path: '/messages', delay: random() * 20, times: 2 }),
    () => ({ path: '/messages', method: 'POST', delay: random() * 10, cut: true, times: 1 }),
    () => ({ path: '/conversations', delay: random() * 20, times: 2 }),
    () => ({ path: '/keys/', delay: random() * 20, times: 2 }),
    () => ({ path: '/keys/', status: 503, times: 1 }),
  ]
  const written: { me: string; ref: string; text: string }[] = []
  for (let step = 0; step < STEPS; step += 1) {
    // One snapshot gives account, conversation and `send`, with no wait in between, so the note
    // names the place the text was written in.
    const { activeId: ref, me, switchAccount, openConversation, send } = chat.getState()
    if (random() < 0.3) workspace.faults.add(pick(mishaps)())
    const choice = random()
    // Below 0.15 switches, from there to 0.4 opens, the rest sends. With 0.5 and no open
    // conversation, one is opened instead.
    if (choice < 0.15) void switchAccount(pick([0, 1]))
    else if (choice < 0.4 || !ref) void openConversation(pick(refs))
    else {
      const text = `nr ${step}`
      written.push({ me, ref, text })
      void send(text)
    }
    if (random() < 0.7) await pause(15)
  }

  workspace.faults.clear()
  // `pending` shows the active account's outbox alone, hence the visits to both.
  for (const place of [0, 1, 0, 1]) {
    await chat.getState().switchAccount(place)
    await haveKeys()
    await eventually(() => expect(chat.getState().pending, `SEED=${seed}`).toEqual([]))
  }
  // The last place visited was 1, and Jonas takes part in both conversations, so his keys read
  // what either person sent.
  const client = clientForSession(sessions[1]!, chat.getState().client)
  const keys = engine.forAccount(accountId(client))
  for (const ref of refs) {
    const { messages = [] } = await listMessages(client, ref, { limit: STEPS })
    const read = keys.decryptMessages(ref, messages.map(message => ({ ...message, conversation_id: ref })))
     .filter(({ body }) => /^nr \d+$/.test(body))
    for (const me of [INGRID, JONAS]) {
      const arrived = read.filter(message => message.sender_email === me).map(message => message.body)
      const texts = written.filter(one => one.me === me && one.ref === ref).map(one => one.text)
      // Comparing whole lists finds a lost, repeated or swapped text, and one sent from the wrong
      // account.
      expect(arrived, `SEED=${seed}`).toEqual(texts)
    }
  }
  // This store wasn't made by `office.signIn`, so the office doesn't close it.
  chat.getState().close()
})
