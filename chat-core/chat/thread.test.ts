/*
 * Checks how a chat store keeps the open thread whole while messages reach it by page, stream,
 * cache and single answers. Most tests sign a client in to a fresh example workspace, write on the
 * server as somebody else, and then compare the thread or the rows. Faults and wrapped `fetch`
 * functions decide which answer comes first, fails or is held back. Because the stream works on
 * its own, tests wait for `connected` or for a certain text before they check what depends on it.
 */
import { expect, test } from 'vitest'
import { parseRef } from '../api/refs.ts'
import { listMessages } from '../api/teamChat.ts'
import { createChatCache } from '../storage/chatCache.ts'
import { createChatStore, type ChatStore } from './chatStore.ts'
import { findMessage } from './merging.ts'
import { findRow } from './rows.ts'
import { bodies, createWire, directWith, INGRID, JONAS, memoryDatabase } from './testing/client.ts'
import { fastClock } from './testing/clock.ts'
import { eventually, withWorkspace } from './testing/office.ts'

const office = withWorkspace()
const MARTE = 'marte.lien@solbakken.example'

/**
 * `texts(3)` gives "nr 1", "nr 2" and "nr 3". Another name keeps a later batch apart from an
 * earlier one.
 */
const texts = (count: number, name = 'nr') => Array.from({ length: count }, (_, index) => `${name} ${index + 1}`)

/** No message is missing between the first and the last one. */
function expectNoGap(chat: ChatStore): void {
  const numbers = chat.getState().thread!.messages.map(message => message.message_seq)
  // Numbers must rise by one from the first: 5, 6, 7 passes, while 5, 7 or 5, 5 fails. An empty
  // thread passes too, so callers check the content or length besides.
  expect(numbers).toEqual(numbers.map((_, index) => numbers[0]! + index))
}

test('after a long absence the new messages join the old ones without a gap', async () => {
  const wire = createWire(office.workspace, INGRID)
  const ingrid = await office.signIn(INGRID, { fetch: wire.fetch })
  const ref = directWith(ingrid, JONAS)
  await ingrid.getState().openConversation(ref)
  const before = bodies(ingrid)
  // Without the stream, `refreshThread` alone has to bring what is written from here on.
  ingrid.getState().stopRealtime()

  office.write(JONAS, ref, ...texts(60))
  await ingrid.getState().refreshThread()
  expect(bodies(ingrid)).toEqual([...before, ...texts(60)])

  // After a very long one only the newest stay, unless somebody reads further up.
  office.write(JONAS, ref, ...texts(210, 'senere'))
  await ingrid.getState().refreshThread()
  expectNoGap(ingrid)
  // The 210 new messages exceed the 200 that stay, so the older ones leave and `hasMore` has to
  // say that they can be fetched again.
  expect(bodies(ingrid)).toHaveLength(200)
  expect(ingrid.getState().thread!.hasMore).toBe(true)
  // Away from the end nothing may be dropped: the 200 loaded messages and 210 new ones make the
  // 410 below.
  ingrid.getState().setAtEnd(false)
  office.write(JONAS, ref, ...texts(210, 'sist'))
  await ingrid.getState().refreshThread()
  expectNoGap(ingrid)
  expect(bodies(ingrid)).toHaveLength(410)
})

async function readToTheTop(chat: ChatStore): Promise<void> {
  // Has to come before the loading, since a thread whose end is on the screen may be shortened
  // again. The loop reads the state anew each time and ends when `hasMore` turns false.
  chat.getState().setAtEnd(false)
  while (chat.getState().thread!.hasMore) await chat.getState().loadOlder()
  expectNoGap(chat)
  // Numbers start at 1, so together with the check for gaps this proves that the whole thread is
  // loaded.
  expect(chat.getState().thread!.messages[0]!.message_seq).toBe(1)
}

test('whatever comes in which way, the whole thread can be read', async () => {
  const ingrid = await office.signIn(INGRID)
  const ref = directWith(ingrid, JONAS)
  office.write(JONAS, ref, ...texts(120))
  // More than a page comes live before the first page does.
  office.workspace.faults.add({ path: '/messages', method: 'GET', status: 503 })
  await ingrid.getState().openConversation(ref)
  await eventually(() => expect(ingrid.getState().connected).toBe(true))
  office.write(JONAS, ref, ...texts(60, 'levende'))
  // The first page failed, so the thread holds the 60 live messages and nothing of the 120 before
  // them.
  await eventually(() => expect(bodies(ingrid)).toEqual(texts(60, 'levende')))
  office.workspace.faults.clear()
  await ingrid.getState().refreshThread()

  // The server answers a repeated message that it has had for long.
  const { messages: [old] = [] } = await listMessages(ingrid.getState().client, ref, { afterSeq: 4, limit: 1 })
  // This message lies far above the loaded ones. Taking it into the list would leave a hole below
  // it, which the next check would find.
  ingrid.getState().receiveMessage(ref, old!)
  expectNoGap(ingrid)
  await readToTheTop(ingrid)

  // And what leaves the memory can be fetched again.
  ingrid.getState().setAtEnd(true)
  // On a slow machine a refresh would begin the thread anew on the way.
  office.workspace.faults.add({ path: '/messages', method: 'GET', status: 503 })
  office.write(JONAS, ref, ...texts(500, 'lenge'))
  await eventually(() => expect(bodies(ingrid).at(-1)).toBe('lenge 500'))
  // At least 180 messages were loaded and 500 came, yet 500 remain. Reading to the top afterwards
  // shows that `hasMore` was raised again for those that left.
  expect(bodies(ingrid)).toHaveLength(500)
  office.workspace.faults.clear()
  await readToTheTop(ingrid)
})

test('a text that is deleted stays deleted, whenever the news comes', async () => {
  const { core, faults } = office.workspace
  const wire = createWire(office.workspace, INGRID)
  // Runs after the server has answered an older page and before the store gets that answer. The
  // second half of the test replaces it.
  let onOlderPage = async () => {}
  const ingrid = await office.signIn(INGRID, {
    clock: fastClock(20),
    async fetch(url, init) {
      const answer = await wire.fetch(url, init)
      if (url.includes('before_seq=')) await onOlderPage()
      return answer
    },
  })
  const ref = directWith(ingrid, JONAS)
  const seat = core.conversations.seat(JONAS, 'direct', parseRef(ref).id)
  const write = (text: string) => {
    office.write(JONAS, ref, text)
    // The newest message is the one just written, so a page of one tells its number.
    return core.messages.page(seat, { limit: 1 }).messages[0]!.message_seq
  }
  const [first, second] = [write('feil'), write('også feil')]
  // Sixty later texts push both mistakes out of the first page, so `loadOlder` has to fetch them.
  office.write(JONAS, ref, ...texts(60))
  // A deleted message keeps its place in the thread, marked and with an empty body, so that the
  // numbers stay without a gap.
  const expectDeleted = (seq: number) =>
    eventually(() => expect(findMessage(ingrid.getState().thread!.messages, seq)).toMatchObject({ deleted: true, body: '' }))

  // The page with the text has been read, and the stream doesn't stand yet.
  faults.add({ path: '/events', status: 502 })
  await ingrid.getState().openConversation(ref)
  await ingrid.getState().loadOlder()
  // No stream is open to tell of this, and the text is already in the thread. The client has to
  // learn of it once the stream can be opened.
  core.messages.remove(seat, first)
  faults.clear()
  await expectDeleted(first)

  // The news is quicker than the page.
  ingrid.getState().closeConversation()
  await ingrid.getState().openConversation(ref)
  await eventually(() => expect(ingrid.getState().connected).toBe(true))
  // The page already carries the text when it is deleted. The 50 ms give the stream time to tell
  // of the deletion first, so the late page must not bring the text back.
  onOlderPage = async () => {
    core.messages.remove(seat, second)
    await new Promise(resolve => setTimeout(resolve, 50))
  }
  await ingrid.getState().loadOlder()
  await expectDeleted(second)
})

test('cached messages are brought up to date when a conversation opens', async () => {
  const cache = createChatCache(memoryDatabase())
  const ingrid = await office.signIn(INGRID, { cache })
  const ref = directWith(ingrid, JONAS)
  await ingrid.getState().openConversation(ref)
  // The oldest message of the first page is the one deleted below. It comes back from the cache
  // with its old text when the conversation is opened again.
  const { message_seq: seq } = ingrid.getState().thread!.messages[0]!
  ingrid.getState().closeConversation()

  const { core } = office.workspace
  core.messages.remove(core.conversations.seat(INGRID, 'direct', ref.split(':')[1]!), seq)
  office.write(JONAS, ref, ...texts(60))
  await ingrid.getState().openConversation(ref)
  expectNoGap(ingrid)
  // The oldest cached message still leads the thread, so the 60 new ones were joined to the cached
  // ones, and the deletion reached a message far above the newest page.
  expect(ingrid.getState().thread!.messages[0]).toMatchObject({ message_seq: seq, deleted: true })
})

test('a link that comes while the account still opens finds its conversation', async () => {
  const cache = createChatCache(memoryDatabase())
  const before = await office.signIn(INGRID, { cache })
  const { conversations, session } = before.getState()
  const ref = conversations.find(row => row.kind === 'channel')!.conversation_id
  const olderCache = createChatCache(memoryDatabase())
  // This snapshot has no row of solbakken and names another company alone, so a link to a
  // solbakken conversation finds nothing in it. The loop below tries a full cache, this one and
  // none.
  const others = conversations.filter(row => !row.conversation_id.startsWith('solbakken:'))
  await olderCache.saveSnapshot(session, [{ slug: 'fjordfisk', name: 'Fjordfisk' }], others)
  for (const known of [cache, olderCache, undefined]) {
    const chat = createChatStore({ cache: known, fetch: createWire(office.workspace, INGRID).fetch })
    let opened: Promise<void> | null = null
    chat.subscribe(({ status }, before) => {
      // Opens the conversation from within the status change, while `adoptSession` is still at
      // work. `opened` keeps the promise, because the subscriber itself can't wait.
      if (status !== before.status) opened = chat.getState().openConversation(ref)
    })
    await chat.getState().adoptSession(session!)
    await opened
    expect(chat.getState()).toMatchObject({ activeId: ref, error: null })
    expect(chat.getState().conversations).toHaveLength(conversations.length)
    chat.getState().close()
  }
})

test('only the latest press opens a conversation', async () => {
  const ingrid = await office.signIn(INGRID)
  const [slow, quick] = [directWith(ingrid, JONAS), directWith(ingrid, MARTE)]
  // Without its row the conversation has to be asked for at the server, and the fault below makes
  // that answer 30 ms late.
  ingrid.setState(state => ({ conversations: state.conversations.filter(row => row.conversation_id !== slow) }))
  office.workspace.faults.add({ path: slow.split(':')[1]!, delay: 30, times: 1 })
  const first = ingrid.getState().openConversation(slow)
  await ingrid.getState().openConversation(quick)
  // Waits for the slow opening as well, since the check would prove nothing before its answer has
  // come. Then it must neither take the place of the later choice nor leave an error.
  await first
  expect(ingrid.getState()).toMatchObject({ activeId: quick, error: null })
})

// The two rows with `solbakken:unknown` differ in the fault alone: a conversation that isn't there
// and a server that fails are told in different words.
test.each([
  ['nowhere:1', {}, 'Selskapet er ikke tilgjengelig.'],
  ['solbakken:unknown', {}, 'Samtalen finnes ikke, eller du har ikke tilgang.'],
  ['solbakken:unknown', { status: 503 }, 'Kunne ikke åpne samtalen.'],
  ['two', {}, 'Velg selskap for å åpne samtalen.'],
])('opening %s with %o says why it fails', async (ref, fault, text) => {
  const ingrid = await office.signIn(INGRID)
  // The bare id `two` fits both rows, so the store can't choose and asks for the company. The
  // other refs name theirs.
  ingrid.setState({ conversations: [{ conversation_id: 'solbakken:two' }, { conversation_id: 'direct:two' }] })
  if ('status' in fault) office.workspace.faults.add({ path: '/unknown', ...fault })
  await ingrid.getState().openConversation(ref)
  expect(ingrid.getState()).toMatchObject({ error: text, activeId: null })
})

test('what a link led to in vain is told until another conversation opens, whichever lists come meanwhile', async () => {
  const ingrid = await office.signIn(INGRID)
  await ingrid.getState().openConversation('solbakken:unknown')
  const { error } = ingrid.getState()
  // A list that arrives well has nothing to do with the failed link, so it must leave that error
  // standing.
  await ingrid.getState().refreshConversations()
  expect(ingrid.getState().error).toBe(error)
  await ingrid.getState().openConversation(directWith(ingrid, JONAS))
  expect(ingrid.getState().error).toBeNull()
})

test('an edit or a reaction replaces its own message alone, however many are loaded', async () => {
  const ingrid = await office.signIn(INGRID)
  const ref = directWith(ingrid, JONAS)
  office.write(JONAS, ref, ...texts(620))
  await ingrid.getState().openConversation(ref)
  ingrid.getState().setAtEnd(false)
  while (ingrid.getState().thread!.hasMore) await ingrid.getState().loadOlder()
  await eventually(() => expect(ingrid.getState().connected).toBe(true))
  const before = ingrid.getState().thread!.messages
  const target = before[300]!

  const { core } = office.workspace
  core.messages.react(core.conversations.seat(JONAS, 'direct', ref.split(':')[1]!), target.message_seq, '👍', true)
  // Written after the reaction, so this text serves as a marker: once it shows, the stream has
  // told of the reaction too.
  office.write(JONAS, ref, 'ny')
  await eventually(() => expect(bodies(ingrid).at(-1)).toBe('ny'))
  const { messages } = ingrid.getState().thread!
  expect(messages).toHaveLength(before.length + 1)
  // Compares the objects themselves, not their content. A message that was rebuilt with equal
  // values would count as changed, and the list would have to redraw it.
  expect(before.filter((message, index) => message !== messages[index])).toEqual([target])
})

test('an event that nobody can use takes no other with it', async () => {
  const wire = createWire(office.workspace, INGRID)
  // Each is valid JSON of the wrong shape: a number for a person, a text for a message, an empty
  // message, and no object at all.
  const stray = ['{"event":"typing","who":5}', '{"event":"edit","message":"?"}', '{"event":"message","message":{}}', 'null']
  let isOdd = false
  const ingrid = await office.signIn(INGRID, {
    async fetch(url, init) {
      const answer = await wire.fetch(url, init)
      if (!url.includes('/events')) return answer
      const withStrays = new TransformStream<Uint8Array, Uint8Array>({
        // The strays go in as lines of their own ahead of the real chunk, so the reader has to get
        // past them to reach the real events.
        transform: (chunk, out) =>
          out.enqueue(isOdd ? Buffer.concat([Buffer.from(`${stray.join('\n')}\n`), chunk]) : chunk),
      })
      // Passing the old answer as the second argument keeps its status and headers on the changed
      // stream.
      return new Response(answer.body!.pipeThrough(withStrays), answer)
    },
  })
  const ref = directWith(ingrid, JONAS)
  await ingrid.getState().openConversation(ref)
  await eventually(() => expect(ingrid.getState().connected).toBe(true))
  isOdd = true
  // No refresh makes up for what is lost.
  office.workspace.faults.add({ path: '/messages', method: 'GET', status: 503 })
  office.write(JONAS, ref, ...texts(20))
  await eventually(() => expect(bodies(ingrid).slice(-20)).toEqual(texts(20)))
})

test('what the stream still tells of the conversation before never shows in the one that opens', async () => {
  const wire = createWire(office.workspace, INGRID)
  const ingrid = await office.signIn(INGRID, {
    async fetch(url, init) {
      const answer = await wire.fetch(url, init)
      if (!url.includes('/events')) return answer
      // A server needn't name the conversation.
      const unnamed = new TransformStream<Uint8Array, Uint8Array>({
        // Turns `"id":7,"conversation_id":"x",` into `"id":7,`, so the client has to know by
        // itself which conversation the stream belongs to.
        transform: (chunk, out) =>
          out.enqueue(Buffer.from(Buffer.from(chunk).toString().replace(/("id":\d+,)"conversation_id":"[^"]*",/g, '$1'))),
      })
      return new Response(answer.body!.pipeThrough(unnamed), answer)
    },
  })
  const [before, next] = [directWith(ingrid, JONAS), directWith(ingrid, MARTE)]
  await ingrid.getState().openConversation(before)
  await eventually(() => expect(ingrid.getState().connected).toBe(true))
  office.write(JONAS, before, 'Hei')
  await eventually(() => expect(bodies(ingrid).at(-1)).toBe('Hei'))

  // The server has answered for the next conversation, but the client hasn't got it yet. In this
  // gap the news of the one before arrives.
  const letGo = await wire.hold(`${next.split(':')[1]}/messages`, () => ingrid.getState().openConversation(next))
  office.write(JONAS, before, 'Bare til deg')
  // The preview in the row shows that the client has heard of the text. Without this wait the last
  // check could pass because the news was merely late.
  await eventually(() =>
    expect(findRow(ingrid.getState().conversations, before)!.last_message_preview).toBe('Bare til deg'))
  await letGo()
  expect(ingrid.getState().activeId).toBe(next)
  expect(bodies(ingrid)).not.toContain('Bare til deg')
})

test('a stream that was cut goes on where it stopped', async () => {
  const wire = createWire(office.workspace, INGRID)
  const ingrid = await office.signIn(INGRID, { clock: fastClock(), fetch: wire.fetch })
  const ref = directWith(ingrid, JONAS)
  await ingrid.getState().openConversation(ref)
  await eventually(() => expect(ingrid.getState().connected).toBe(true))
  office.write(JONAS, ref, 'før')
  await eventually(() => expect(bodies(ingrid).at(-1)).toBe('før'))

  // New calls fail from here on, but a stream that is already open goes on. The fault below is
  // what cuts it.
  wire.isDown = true
  office.workspace.faults.add({ path: '/events', cut: true, times: 1 })
  await eventually(() => expect(ingrid.getState().connected).toBe(false))
  office.write(JONAS, ref, ...texts(3))
  // Counted before the network returns. The count staying equal shows that the three texts came by
  // the resumed stream and not by fetching a page. Attempts that fail are counted as well.
  const pages = wire.count('/messages')
  wire.isDown = false
  await eventually(() => expect(bodies(ingrid).slice(-3)).toEqual(texts(3)))
  expect(wire.count('/messages')).toBe(pages)
})

test('quick switching leaves one stream, for the conversation that is open', async () => {
  const wire = createWire(office.workspace, INGRID)
  const streams: { url: string; signal: AbortSignal }[] = []
  const ingrid = await office.signIn(INGRID, {
    fetch: (url, init) => {
      if (url.includes('/events')) streams.push({ url, signal: init.signal! })
      return wire.fetch(url, init)
    },
  })
  const refs = ingrid.getState().conversations.slice(0, 6).map(row => row.conversation_id)
  // Six openings begin without waiting for each other, and the last one called has to win.
  await Promise.all(refs.map(ref => ingrid.getState().openConversation(ref)))
  await eventually(() => expect(ingrid.getState().connected).toBe(true))
  // A stream that was given up has an aborted signal. Exactly one may be left, and its address
  // carries the bare id of the last conversation.
  const open = streams.filter(({ signal }) => !signal.aborted)
  expect(open.map(({ url }) => new URL(url).searchParams.get('conversation_id'))).toEqual([refs.at(-1)!.split(':')[1]])
})

test('a read mark that is confirmed late takes nothing back', async () => {
  const ingrid = await office.signIn(INGRID, { clock: fastClock() })
  const ref = directWith(ingrid, JONAS)
  office.write(JONAS, ref, ...texts(10))
  await Promise.all([ingrid.getState().openConversation(ref), ingrid.getState().refreshInbox()])
  const last = ingrid.getState().thread!.messages.at(-1)!.message_seq
  const { unread_count: unread } = findRow(ingrid.getState().conversations, ref)!
  const total = ingrid.getState().unreadTotal

  office.workspace.faults.add({ path: '/read', status: 503, times: 1 })
  // With a last number of 30 these are the marks 26 and 30. One call is refused with 503, so the
  // confirmations may come in another order than the marks, and 26 must not replace 30.
  await Promise.all([ingrid.getState().markRead(last - 4), ingrid.getState().markRead(last)])
  expect(findRow(ingrid.getState().conversations, ref)).toMatchObject({ last_read_seq: last, unread_count: 0 })
  // The total falls by this row's unread messages once, although two marks were set. It may settle
  // later than the row, hence the wait.
  await eventually(() => expect(ingrid.getState().unreadTotal).toBe(total - unread!))
  expect(ingrid.getState().thread!.lastReadSeq).toBe(last)
})

test('two quick presses on a person create one conversation', async () => {
  const wire = createWire(office.workspace, INGRID)
  const ingrid = await office.signIn(INGRID, { fetch: wire.fetch })
  const silje = 'silje.moen@solbakken.example'
  // The second press writes the address in capitals and comes while the first is still under way.
  // Both must count as the same person.
  await Promise.all([ingrid.getState().startDirect(silje), ingrid.getState().startDirect(silje.toUpperCase())])
  expect(ingrid.getState().activeId).toBe(directWith(ingrid, silje))
  // Compares the whole call, so that messages posted below the same path don't count as creating a
  // conversation.
  expect(wire.calls.filter(call => call === 'POST /api/team-chat/conversations')).toHaveLength(1)
  await expect(ingrid.getState().startDirect('nobody@nowhere.example')).rejects.toThrow()
  expect(ingrid.getState().error).toBe('Personen kan ikke nås herfra.')
})
