/*
 * Runs the chat API against a fresh workspace for each test, with callers who act as different
 * people. Most tests write as one person and read as another, by plain requests or through the
 * event stream that `listen` wraps. They lean on the example data of the workspace, such as
 * Ingrid's two unread messages and the conversations found by title. Faults are added to the
 * workspace to cut connections on purpose.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createCaller, type Caller } from '../testing/caller.ts'
import { createWorkspace, type Workspace } from '../workspace.ts'

let workspace: Workspace
let ingrid: Caller
let jonas: Caller
/** The direct conversation of the two. */
let direct: string
beforeEach(async () => {
  workspace = createWorkspace()
  ingrid = createCaller(workspace, 'Ingrid')
  jonas = createCaller(workspace, 'Jonas')
  direct = (await rowOf(ingrid, 'direct', 'Jonas Berg')).conversation_id
})
afterEach(() => workspace.close())

/**
 * The secure conversation of two people can bear the same title as their ordinary one, so the mode
 * has to be compared as well. Answers undefined when no row fits.
 */
async function rowOf(person: Caller, company: string, title: string, secure = false) {
  const { conversations } = await person.get(`/conversations?company=${company}&include_archived=true`)
  return conversations.find((row: any) => row.display_title === title && (row.mode === 'secure') === secure)
}
/**
 * Appends the company with `&` when the path already has a query and with `?` when it hasn't:
 * `/messages` becomes `/messages?company=direct`.
 */
const at = (id: string, path: string, company = 'direct') =>
  `/conversations/${id}${path}${path.includes('?') ? '&' : '?'}company=${company}`

/** Reads a stream line by line; `next` answers the next event of a kind. */
async function listen(person: Caller, query: string) {
  const stop = new AbortController()
  const response = await person.fetch(`/api/team-chat/events?${query}`, { signal: stop.signal })
  const reader = response.body!.pipeThrough(new TextDecoderStream()).getReader()
  let rest = ''
  const lines: any[] = []
  // Events of other kinds that come before the wanted one are thrown away, so a test has to ask in
  // the order in which the events arrive. If the wanted kind doesn't come, this waits until the
  // stream ends.
  const next = async (event: string): Promise<any> => {
    for (;;) {
      const found = lines.shift()
      if (found?.event === event) return found
      if (found) continue
      const { value, done } = await reader.read()
      if (done) throw new Error(`The stream ended before ${event}`)
      const parts = (rest + value).split('\n')
      // A chunk may stop in the middle of a line. The last piece is kept until the rest arrives;
      // after a complete line it is just empty.
      rest = parts.pop()!
      // Blank lines carry no event and would break `JSON.parse`.
      lines.push(...parts.filter(Boolean).map(line => JSON.parse(line)))
    }
  }
  return { next, stop: () => stop.abort() }
}

test('a message that is sent again is there once, and the numbers have no holes', async () => {
  const before = (await jonas.get(at(direct, '/messages'))).last_message_seq
  const send = (token: string) => jonas.post(at(direct, '/messages'), { body: `Hei ${token}`, client_token: token })
  const first = await send('a')
  // The awaits run one after the other, so the repeated 'a' is answered before 'b' is sent, and
  // 'b' must get the very next number.
  const [again, second] = [await send('a'), await send('b')]
  expect(again.message).toEqual(first.message)
  expect([first, second].map(({ message }) => message.message_seq)).toEqual([before + 1, before + 2])

  // The same word from somebody else is another message.
  const other = await ingrid.post(at(direct, '/messages'), { body: 'Hei', client_token: 'a' })
  expect(other.message.message_seq).toBe(before + 3)
  await jonas.call('DELETE', at(direct, `/messages/${before + 1}`))
  const { messages } = await ingrid.get(at(direct, '/messages'))
  // The deleted message still has its place, so the numbers run 1, 2, 3 and on without a gap.
  expect(messages.map((message: any) => message.message_seq)).toEqual(
    messages.map((_: unknown, index: number) => index + 1),
  )
  // Numbers start at 1 and the index at 0, so index `before` holds message `before + 1`, the
  // deleted one.
  expect(messages[before]).toMatchObject({ deleted: true, body: '' })
})

test('a cut connection keeps what was written', async () => {
  workspace.faults.add({ path: '/messages', cut: true, times: 1 })
  const send = () => jonas.post(at(direct, '/messages'), { body: 'Er du der?', client_token: 'cut' })
  // The sender can't tell whether the message arrived, so it sends the same token once more.
  // Exactly one copy must remain.
  await expect(send()).rejects.toThrow('fetch failed')
  await send()
  const { messages } = await ingrid.get(at(direct, '/messages'))
  expect(messages.filter((message: any) => message.body === 'Er du der?')).toHaveLength(1)
})

test('nobody reads or writes where they are not a member', async () => {
  const kjell = createCaller(workspace, 'Kjell')
  // The last row forwards from a conversation that Kjell is in, so its 404 comes from the target.
  for (const [method, path, body] of [
    ['GET', at(direct, '')],
    ['GET', at(direct, '/messages')],
    ['POST', at(direct, '/messages'), { body: 'Hei' }],
    ['GET', `/events?company=direct&conversation_id=${direct}&v=2`],
    [
      'POST',
      at((await rowOf(kjell, 'fjordfrakt', 'Ruter i dag')).conversation_id, '/forward', 'fjordfrakt'),
      { message_seq: 1, to_conversation_id: direct },
    ],
  ] as const) {
    // The path stands in both pairs so that a failure shows which request it was.
    expect([path, await kjell.status(method, path, body)]).toEqual([path, 404])
  }
  // A foreign company is refused with 403, whereas a foreign conversation looks as if it didn't
  // exist.
  expect(await kjell.status('GET', '/conversations?company=solbakken')).toBe(403)
  expect(await kjell.status('GET', '/directory?company=solbakken')).toBe(403)
  // Ingrid belongs to this conversation, so here it is the message that she may not change.
  expect(await ingrid.status('PATCH', at(direct, '/messages/2'), { body: 'Nei' })).toBe(403)
})

test('a guest reads and writes, and finds the conversation in the inbox alone', async () => {
  const { conversations } = await jonas.get('/inbox')
  const row = conversations.find((entry: any) => entry.guest)
  expect(row).toMatchObject({ company_slug: 'fjordfrakt', host_company: { name: 'Fjordfrakt Transport' } })
  expect(row).not.toHaveProperty('mode')
  expect(await jonas.status('POST', at(row.conversation_id, '/messages', 'fjordfrakt'), { body: 'Hei' })).toBe(200)
  // Taking part doesn't give a guest the right to rename the conversation.
  expect(await jonas.status('PATCH', at(row.conversation_id, '', 'fjordfrakt'), { title: 'Mitt' })).toBe(403)
})

test('a secure conversation takes nothing in the clear', async () => {
  const { conversation_id: id } = await rowOf(ingrid, 'direct', 'Jonas Berg', true)
  // An empty body is fine as long as there is a ciphertext.
  const message = await ingrid.post(at(id, '/messages'), { body: '', ciphertext: { v: 1 }, client_token: 's' })
  expect(message.message).toMatchObject({ message_seq: 1, body: '', ciphertext: { v: 1 } })
  // Four ways for clear text to get in: a new message, an edit, a draft, and a forward from an
  // ordinary conversation.
  for (const [method, path, body] of [
    ['POST', at(id, '/messages'), { body: 'Klartekst' }],
    ['PATCH', at(id, '/messages/1'), { body: 'Klartekst' }],
    ['PUT', at(id, '/draft'), { text: 'Klartekst' }],
    ['POST', at(direct, '/forward'), { message_seq: 1, to_conversation_id: id }],
  ] as const) {
    expect([path, await ingrid.status(method, path, body)]).toEqual([path, 400])
  }
})

test('unread counts leave out my own, and a read mark never goes back', async () => {
  const unread = async (person: Caller) => (await person.get(at(direct, ''))).conversation.unread_count
  expect(await unread(ingrid)).toBe(2)
  await ingrid.post(at(direct, '/messages'), { body: 'Ja!' })
  // Ingrid's own message leaves her count at 2 and counts as 1 for Jonas.
  expect([await unread(ingrid), await unread(jonas)]).toEqual([2, 1])
  await ingrid.post(at(direct, '/read'), { up_to_seq: 8 })
  // The lower mark arrives last and must not win over 8.
  await ingrid.post(at(direct, '/read'), { up_to_seq: 3 })
  expect(await unread(ingrid)).toBe(0)
})

test('a stream that broke hands over what was missed, from the cursor that the client had', async () => {
  const open = `company=direct&conversation_id=${direct}&v=2`
  const first = await listen(ingrid, open)
  const { cursor } = await first.next('hello')
  expect(await first.next('changed')).toMatchObject({ scope: 'conversation' })
  await jonas.post(at(direct, '/messages'), { body: 'En', client_token: 'one' })
  const seen = await first.next('message')
  expect(seen).toMatchObject({ client_token: 'one', message: { body: 'En' } })
  expect(seen.id).toBeGreaterThan(cursor)
  workspace.faults.add({ path: '/events', cut: true, times: 1 })
  // Makes sure that the first stream is gone before the next two writes, so that they can reach
  // Ingrid by the second stream alone.
  await expect(first.next('message')).rejects.toThrow()

  await jonas.post(at(direct, '/messages'), { body: 'To' })
  await jonas.post(at(direct, '/messages/1/reactions'), { emoji: '👍', on: true })
  const second = await listen(ingrid, `${open}&since=${seen.id}`)
  // The greeting repeats the cursor that was handed in; what was missed comes after it.
  expect((await second.next('hello')).cursor).toBe(seen.id)
  expect(await second.next('message')).toMatchObject({ message: { body: 'To' } })
  expect(await second.next('reaction')).toMatchObject({ message_seq: 1, reactions: [{ emoji: '👍', count: 1 }] })
  await jonas.post(at(direct, '/messages'), { body: 'Tre' })
  // Shows that live events follow the missed ones, and that 'To' isn't delivered again, since
  // `next` would have found that first.
  expect(await second.next('message')).toMatchObject({ message: { body: 'Tre' } })
  second.stop()
})

test('whoever has another conversation open only learns that something changed, and typing leaves out the reader', async () => {
  const elsewhere = await listen(ingrid, 'company=solbakken')
  expect(await elsewhere.next('hello')).not.toHaveProperty('cursor')
  const open = await listen(ingrid, `company=direct&conversation_id=${direct}&v=2`)
  // Reads past the opening event before Jonas does anything.
  await open.next('changed')
  await jonas.post(at(direct, '/typing'), {})
  expect((await open.next('typing')).who).toEqual([jonas.email])
  await jonas.post(at(direct, '/messages'), { body: 'Hei' })
  // Sending ends the typing, and that news has to come before the message: in the other order
  // `next` would throw the message away while looking for 'typing'.
  expect((await open.next('typing')).who).toEqual([])
  expect((await open.next('message')).message.body).toBe('Hei')
  expect(await elsewhere.next('changed')).toMatchObject({ scope: 'user', conversation_id: direct, company: 'direct' })
  workspace.core.sessions.end(ingrid.email, 'revoked')
  // No event is called 'anything', so this reads on until the stream closes and `next` throws its
  // own error.
  await expect(elsewhere.next('anything')).rejects.toThrow('ended')
  expect(await ingrid.status('GET', '/inbox')).toBe(401)
})
