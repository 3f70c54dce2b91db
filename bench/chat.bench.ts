/** What the chat's data layer costs the page: bursts, polls without news, long threads and many conversations. */
import type { Message } from '../chat-core/api/types.ts'
import type { ChatStore } from '../chat-core/chat/chatStore.ts'
import { mergeIntoThread } from '../chat-core/chat/merging.ts'
import { INGRID, JONAS, directWith, memoryDatabase, signIn } from '../chat-core/chat/testing/client.ts'
import { createChatCache } from '../chat-core/storage/chatCache.ts'
import { createRowModel } from '../chat-ui/thread/messageRows.ts'
import { createWorkspace, type Workspace } from '../workspace-server/workspace.ts'
import type { Measurement } from './measurement.ts'

const FRAME_MS = 1000 / 60
const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))

export default async function measureChat(): Promise<Measurement[]> {
  const workspace = createWorkspace({ seed: 'full' })
  const busiest = 'marte.lien@solbakken.example'
  try {
    // The measurements run one after the other, so none slows another down. Those that take the
    // workspace share it, and the messages that burst posts are still there for the next two.
    return [
      rowModel(),
      await burst(workspace),
      await idlePolling(workspace, busiest),
      await switching(workspace, busiest),
    ]
  } finally {
    workspace.close()
  }
}

/** A thread with 10,000 messages gets one more. */
function rowModel(): Measurement {
  const start = Date.parse('2026-01-01T08:00:00.000Z')
  // Messages come a minute apart, with the senders in runs: 3 and 4 are from JONAS, 5 to 7 from
  // INGRID, 8 and 9 from JONAS again.
  const message = (seq: number): Message => ({
    message_seq: seq,
    conversation_id: 'acme:1',
    sender_email: seq % 5 < 3 ? INGRID : JONAS,
    body: `Melding ${seq}`,
    created_at: new Date(start + seq * 60_000).toISOString(),
  })
  let messages = Array.from({ length: 10_000 }, (_, index) => message(index + 1))
  const rowsOf = createRowModel(INGRID)
  const rest = {
    conversation: 'acme:1' as const, pending: [], uploads: [], readTo: 0, unreadFrom: null, secure: false, events: [],
    now: new Date(),
  }
  // The first call builds all the rows and stays outside the times. The rounds below use the same
  // rowsOf, so they measure what one more message costs.
  rowsOf({ messages, ...rest })
  const times = Array.from({ length: 50 }, (_, round) => {
    const began = performance.now()
    // The merge is timed together with the rows, and its result is kept, so the thread grows from
    // 10,001 to 10,050 messages over the rounds.
    messages = mergeIntoThread(messages, [message(10_001 + round)])
    rowsOf({ messages, ...rest })
    return performance.now() - began
  })
  const middle = median(times)
  return { what: 'row model of 10,000 messages after one more', value: `${middle.toFixed(1)} ms`, aim: 'under 10 ms', reached: middle < 10 }
}

/** 200 messages in a second, in the open thread: how often the list has to be built, a task being one build. */
async function burst(workspace: Workspace): Promise<Measurement> {
  const chat = await signIn(workspace, INGRID)
  const ref = directWith(chat, JONAS)
  await chat.getState().openConversation(ref)
  await connected(chat)
  let builds = 0
  let isBuilding = false
  chat.subscribe((state, before) => {
    // Only a new messages array counts, not other changes of the state. The flag falls in a
    // microtask, after the code now running is done, so three arrays set in one go are one build.
    if (state.thread?.messages === before.thread?.messages || isBuilding) return
    isBuilding = true
    builds += 1
    queueMicrotask(() => (isBuilding = false))
  })
  const began = performance.now()
  for (let count = 0; count < 200; count += 1) {
    // The id is the part of the reference after the colon: "direct:7" would give "7".
    workspace.core.messages.post(JONAS, 'direct', ref.split(':')[1]!, { body: `Melding ${count}` })
    await pause(4)
  }
  // The clock runs until the last message has reached the store, so builds that lag behind the
  // posts are counted, and so are the frames they take. In 1000 ms there are 60 frames, and 61
  // builds still reach the aim.
  while (chat.getState().thread!.messages.at(-1)!.body !== 'Melding 199') await pause(1)
  const frames = (performance.now() - began) / FRAME_MS
  chat.getState().close()
  return {
    what: 'burst of 200 messages in the open thread',
    value: `${(builds / frames).toFixed(2)} list builds a frame`,
    aim: 'at most 1',
    reached: builds <= frames + 1,
  }
}

async function idlePolling(workspace: Workspace, email: string): Promise<Measurement> {
  const chat = await signIn(workspace, email)
  await chat.getState().openConversation(chat.getState().conversations[0]!.conversation_id)
  await connected(chat)
  const poll = () =>
    Promise.all([chat.getState().refreshConversations(), chat.getState().refreshInbox(), chat.getState().refreshThread()])
  // A first poll takes in whatever is new since signing in, so that the ten counted ones really
  // have no news.
  await poll()
  const { conversations } = chat.getState()
  let changes = 0
  const stop = chat.subscribe(() => (changes += 1))
  for (let round = 0; round < 10; round += 1) await poll()
  // This compares the object, not its content: a new list with equal rows would make whoever
  // depends on the list draw again.
  const isSame = chat.getState().conversations === conversations
  // Ends the count before the store is closed, so that closing can't add to it.
  stop()
  chat.getState().close()
  return {
    what: `ten polls without news, ${conversations.length} conversations`,
    value: `${changes} changes, ${isSame ? 'the same' : 'another'} list object`,
    aim: '0 changes, the same list object',
    reached: changes === 0 && isSame,
  }
}

/** From the press to the cached messages in the store, which the next frame draws. */
async function switching(workspace: Workspace, email: string): Promise<Measurement> {
  const chat = await signIn(workspace, email, { cache: createChatCache(memoryDatabase()) })
  const refs = chat.getState().conversations.slice(0, 40).map(row => row.conversation_id)
  // The first round opens each conversation to its end and so fills the cache that the second
  // round is timed on.
  for (const ref of refs) await chat.getState().openConversation(ref)
  const times: number[] = []
  for (const ref of refs) {
    const began = performance.now()
    const opening = chat.getState().openConversation(ref)
    // Awaiting a settled promise lets only microtasks run, so timers and network answers have to
    // wait until this loop is over. What it sees is therefore not an answer from the server. The
    // limit of a second ends it if no messages come.
    while (!chat.getState().thread?.messages.length && performance.now() - began < 1000) await Promise.resolve()
    times.push(performance.now() - began)
    // Each opening is finished before the next begins, so none runs into the time of another.
    await opening
  }
  const { length } = chat.getState().conversations
  chat.getState().close()
  const middle = median(times)
  return {
    what: `switching among ${length} conversations`,
    value: `${middle.toFixed(1)} ms to the cached messages`,
    aim: `under a frame (${FRAME_MS.toFixed(0)} ms)`,
    reached: middle < FRAME_MS,
  }
}

async function connected(chat: ChatStore): Promise<void> {
  while (!chat.getState().connected) await pause(1)
  // What follows the greeting of the stream.
  await pause(500)
}

/**
 * For an even number this is the upper of the two in the middle: of 50 times, the 26th smallest.
 * The list must not be empty.
 */
const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!
