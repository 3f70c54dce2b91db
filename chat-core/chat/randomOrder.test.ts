/*
 * Runs two clients against one in-process workspace while the network misbehaves at random, then
 * checks that both hold the same thread. Each step may add a fault and then writes, reacts,
 * refreshes, closes or opens, mostly without awaiting the result, so requests overlap. Afterwards
 * the faults are cleared, pending messages drain, and both threads are read to the top before they
 * are compared. Every random choice comes from one seeded source, and the checks name the seed.
 */
import { expect, test } from 'vitest'
import type { Fault } from '../../workspace-server/core/faults.ts'
import { createWorkspace } from '../../workspace-server/workspace.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { createChatCache } from '../storage/chatCache.ts'
import type { ChatStore } from './chatStore.ts'
import { isPendingRow, threadRowsWithPending } from './merging.ts'
import { directWith, INGRID, JONAS, memoryDatabase, signIn } from './testing/client.ts'
import { fastClock, seededRandom } from './testing/clock.ts'
import { eventually } from './testing/office.ts'

const STEPS = 250

test('whatever the network does, two clients end with the same thread, each message once and in order', async () => {
  // Set SEED to the number from a failed check to repeat its draws. Zero or something that isn't a
  // number counts as unset.
  const seed = Number(process.env.SEED) || Math.floor(Math.random() * 1_000_000)
  const random = seededRandom(seed)
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]!
  const workspace = createWorkspace()
  const people = await Promise.all([INGRID, JONAS].map(email => {
    const clock = fastClock()
    const cache = createChatCache(memoryDatabase())
    return signIn(workspace, email, { clock, random, cache, notices: createNoticeStore(clock) })
  }))
  const ref = directWith(people[0]!, JONAS)
  await Promise.all(people.map(chat => chat.getState().openConversation(ref)))

  // Gathered on every state change, because a doubled row may show for a moment and be gone again
  // by the end.
  const doubled = new Set<string>()
  for (const chat of people) chat.subscribe(() => repeatedTexts(chat).forEach(text => doubled.add(text)))

  // Functions rather than ready faults, so that a delay is drawn anew each time one is picked.
  const mishaps: (() => Fault)[] = [
    () => ({ path: '/messages', delay: random() * 20, times: 2 }),
    () => ({ path: '/messages', method: 'POST', delay: random() * 10, cut: true, times: 1 }),
    () => ({ path: '/messages', method: 'GET', cut: true, times: 1 }),
    () => ({ path: '/messages', status: 503, times: 1 }),
    () => ({ path: '/messages', status: 200, body: {}, times: 1 }),
    () => ({ path: '/messages', method: 'POST', status: 429, headers: { 'retry-after': '2' }, times: 1 }),
    () => ({ path: '/events', cut: true, times: 1 }),
    () => ({ path: '/events', status: 502, times: 1 }),
  ]
  // Texts by writer in the order sent. The third one of the second client is "1:2", so no two are
  // alike.
  const written: string[][] = [[], []]
  for (let step = 0; step < STEPS; step += 1) {
    const writer = random() < 0.5 ? 0 : 1
    const chat = people[writer]!
    const { activeId, send, react, refreshThread, closeConversation, openConversation, thread } = chat.getState()
    if (random() < 0.3) workspace.faults.add(pick(mishaps)())
    // One draw decides: below 0.03 closes, up to 0.1 refreshes, up to 0.2 reacts, the rest writes.
    // With no messages to react to, that share writes too.
    const choice = random()
    if (!activeId) await openConversation(ref)
    else if (choice < 0.03) closeConversation()
    else if (choice < 0.1) void refreshThread()
    else if (choice < 0.2 && thread?.messages.length) {
      void react(pick(thread.messages).message_seq, '👍')
    } else {
      const text = `${writer}:${written[writer]!.length}`
      written[writer]!.push(text)
      void send(text)
    }
    if (random() < 0.6) await new Promise(resolve => setTimeout(resolve, random() * 8))
  }

  workspace.faults.clear()
  await Promise.all(people.map(chat => chat.getState().openConversation(ref)))
  // A message still pending isn't in the thread yet, so the comparison has to wait for it.
  await eventually(() => expect(people.flatMap(chat => chat.getState().pending), `seed ${seed}`).toEqual([]))
  await Promise.all(people.map(readToTheTop))
  await eventually(() => expect(shown(people[0]!), `seed ${seed}`).toEqual(shown(people[1]!)))
  const texts = people[0]!.getState().thread!.messages.map(message => message.body)
  for (const [writer, own] of written.entries()) {
    // Fails on a lost, doubled or swapped text of one writer. How the two writers' texts mix is
    // checked by comparing the clients above.
    expect(texts.filter(text => text.startsWith(`${writer}:`)), `seed ${seed}`).toEqual(own)
  }
  expect([...doubled], `seed ${seed}`).toEqual([])
  people.forEach(chat => chat.getState().close())
  workspace.close()
})

async function readToTheTop(chat: ChatStore): Promise<void> {
  await chat.getState().refreshThread()
  while (chat.getState().thread?.hasMore) await chat.getState().loadOlder()
}

/**
 * One line per message, such as "12 0:5 👍2", so a differing number, text or reaction count shows
 * up.
 */
const shown = (chat: ChatStore) =>
  chat.getState().thread?.messages.map(({ message_seq, body, reactions }) =>
    [message_seq, body, ...(reactions ?? []).map(one => `${one.emoji}${one.count}`)].join(' '))

/** Texts that stand in more than one row: those of the test are all different. */
function repeatedTexts(chat: ChatStore): string[] {
  const { thread, pending, activeId } = chat.getState()
  const texts = threadRowsWithPending(thread?.messages, pending, activeId)
    .filter(row => isPendingRow(row) || /^\d:/.test(row.body))
    .map(row => row.body)
  // Keeps each occurrence after the first: of "0:1", "1:0", "0:1" the last is returned.
  return texts.filter((text, index) => texts.indexOf(text) !== index)
}
