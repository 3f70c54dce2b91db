/*
 * Drives agents through their HTTP routes and their schedule, on a workspace made anew for each
 * test. Callers send requests as one person, while colleagues' messages are posted straight into
 * the core. Tests then step the clock or force a run, and read the conversation to see what was
 * written. The order matters: what was posted before an agent was made is no news to it, so setup
 * messages come first and the ones to be reported come after.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createCaller, type Caller } from '../../testing/caller.ts'
import { createWorkspace, type Workspace } from '../../workspace.ts'

const JONAS = 'jonas.berg@solbakken.example'
const HOUR_MS = 3_600_000

let workspace: Workspace
let ingrid: Caller
beforeEach(() => {
  // In January 06:30 UTC is 07:30 in Norway, so an agent set to daily:08:00 is due half an hour
  // in, and one step of HOUR_MS passes it.
  workspace = createWorkspace({ clock: () => Date.parse('2027-01-05T06:30:00Z') })
  ingrid = createCaller(workspace, 'Ingrid')
})
afterEach(() => workspace.close())

/**
 * Puts the HTTP status beside the fields of the JSON answer, so one toMatchObject can check both.
 */
const call = async (caller: Caller, method: string, path: string, body?: object) => {
  const answer = await caller.fetch(`/api/team-chat/agents${path}?company=solbakken`, { method, body: body && JSON.stringify(body) })
  return { status: answer.status, ...(await answer.json()) }
}
/**
 * The POST answers only with the conversation, so the agent's id is read from the list. Taking the
 * last row holds as long as no other agent in the list sorts after this one.
 */
const agentWith = async (fields: object) => {
  const task = { name: 'Ordren', instruction: 'Følg med på 440112908.', schedule: 'daily:08:00', quiet: true }
  const { conversation } = await call(ingrid, 'POST', '', { ...task, ...fields })
  const { agents } = await call(ingrid, 'GET', '')
  return { thread: conversation.conversation_id, id: agents.at(-1).agent_id }
}
const bodiesIn = async (id: string): Promise<string[]> =>
  (await ingrid.get(`/conversations/${id}/messages?company=solbakken`)).messages.map((message: any) => message.body)
const idOf = (title: string) =>
  workspace.core.db.get<{ id: string }>('SELECT id FROM conversations WHERE title = ?', title)!.id
const say = (title: string, ...bodies: string[]) => {
  for (const body of bodies) workspace.core.messages.post(JONAS, 'solbakken', idOf(title), { body })
}

test('an agent looks at its hour, and reports what is new in what its owner reads', async () => {
  // Written before the agent exists, so its event is not past seen_event and must stay out of the
  // report.
  say('Produksjon', 'Ordre 440112908 er gammelt nytt.')
  const { thread, id } = await agentWith({})
  // The instruction has no word of six letters or more, so only its number can match. The first
  // message matches once the gaps between its digits are closed, the second does not.
  say('Produksjon', 'Ordre 440 112 908 er forsinket.', 'Noe helt annet.')
  expect(await bodiesIn(thread)).toEqual([])
  workspace.core.clock.advance(HOUR_MS)
  const [report, ...more] = await bodiesIn(thread)
  expect(more).toEqual([])
  expect(report).toMatch(/^Jonas Berg skrev i Produksjon: «Ordre 440 112 908 er forsinket\.»\nhttps:\/\/.*msg=\d+$/)

  const { notifications } = await (await ingrid.fetch('/api/notifications')).json()
  expect(notifications[0]).toMatchObject({ kind: 'agent_report', body_preview: expect.stringContaining('forsinket') })

  // A report is no news, and nothing else has happened.
  expect(await call(ingrid, 'POST', `/${id}/run`, { force: true })).toMatchObject({ run: { posted: false, error: '' } })
  // Seven matches, nr. 0 to nr. 6: the report quotes the first three and counts the other four.
  say('Fredagskake', ...Array.from({ length: 7 }, (_, index) => `440112908 nr. ${index}`))
  expect(await call(ingrid, 'POST', `/${id}/run`, { force: true })).toMatchObject({ run: { posted: true } })
  expect((await bodiesIn(thread)).at(-1)).toMatch(/nr\. 2»[^]*\n\nog 4 til$/)
})

test('only the owner changes an agent, and it writes only where its owner may', async () => {
  const jonas = createCaller(workspace, 'Jonas')
  const { id } = await agentWith({ conversation_id: idOf('Produksjon'), quiet: false })
  expect((await call(jonas, 'GET', '')).agents).toMatchObject([{ agent_id: id, mine: false }])
  expect((await call(createCaller(workspace, 'Hanne'), 'GET', '')).agents).toEqual([])
  // Someone else's agent answers like one that doesn't exist, although he sees it in his list.
  expect(await call(jonas, 'PATCH', `/${id}`, { status: 'paused' })).toMatchObject({ status: 404 })
  const task = { name: 'Kaker', instruction: 'Følg med på kaker.', schedule: 'manual', quiet: true }
  expect(await call(jonas, 'POST', '', { ...task, conversation_id: idOf('Kunngjøringer') })).toMatchObject({ status: 403 })
  const secure = workspace.core.conversations.create(JONAS, {
    company: 'solbakken', kind: 'group', title: 'Lønn', members: [ingrid.email], secure: true,
  })
  expect(await call(jonas, 'POST', '', { ...task, conversation_id: secure.id })).toMatchObject({ status: 400 })

  await call(ingrid, 'PATCH', `/${id}`, { status: 'paused' })
  // Pausing empties next_at, so two mornings pass without a run. Resuming counts from now, and the
  // next 24 hours hold a single 08:00, hence one new line.
  workspace.core.clock.advance(48 * HOUR_MS)
  const before = await bodiesIn(idOf('Produksjon'))
  await call(ingrid, 'PATCH', `/${id}`, { status: 'active' })
  workspace.core.clock.advance(24 * HOUR_MS)
  expect(await bodiesIn(idOf('Produksjon'))).toEqual([...before, 'Ingenting nytt siden sist.'])
  await call(ingrid, 'DELETE', `/${id}`)
  expect(await call(ingrid, 'DELETE', `/${id}`)).toMatchObject({ status: 404 })
})

test('an agent says nothing where its owner has left', async () => {
  const id = idOf('Produksjon')
  const agent = await agentWith({ conversation_id: id })
  const { conversations } = workspace.core
  conversations.removeMember(conversations.find(id)!, ingrid.email)
  const before = conversations.find(id)!.last_seq
  // Something must match: a quiet agent with nothing to tell would never get as far as asking for
  // its place.
  say('Fredagskake', 'Ordre 440112908 er forsinket.')
  expect(await call(ingrid, 'POST', `/${agent.id}/run`, { force: true })).toMatchObject({
    run: { posted: false, error: expect.stringContaining('ikke tilgang') },
  })
  expect(conversations.find(id)!.last_seq).toBe(before)
})

test('an agent of a direct chat writes there, and the two stay among themselves', async () => {
  const { conversations } = await ingrid.get('/conversations?company=direct')
  // Leaves out a chat with the same person that has a mode, such as a secure one, where an agent
  // is refused.
  const { conversation_id: id } = conversations.find((row: any) => row.display_title === 'Jonas Berg' && !row.mode)
  const fields = { name: 'Vakten', instruction: 'Følg med på vakten.', schedule: 'hourly', quiet: false, conversation_id: id }
  const answer = await ingrid.fetch('/api/team-chat/agents?company=direct', { method: 'POST', body: JSON.stringify(fields) })
  expect(answer.status).toBe(200)
  workspace.core.clock.advance(HOUR_MS)
  const row = (await ingrid.get(`/conversations/${id}?company=direct`)).conversation
  // The assistant is a member only while it writes, so two participants remain afterwards.
  expect(row).toMatchObject({ display_title: 'Jonas Berg', participants: { length: 2 }, last_message_preview: 'Ingenting nytt siden sist.' })
})

test('whoever writes to their agent gets an answer in its thread', async () => {
  const { thread } = await agentWith({})
  workspace.core.messages.post('ingrid.aune@solbakken.example', 'solbakken', thread, { body: 'Hva følger du med på?' })
  // The answer is written after the post has returned, so the thread is polled until both messages
  // are there.
  await vi.waitFor(async () => expect(await bodiesIn(thread)).toEqual(['Hva følger du med på?', expect.stringContaining('ekko')]))
})
