import { expect, test } from 'vitest'
import type { NewAgent } from '../api/agents.ts'
import type { Conversation, Message } from '../api/types.ts'
import { createWire, INGRID, JONAS } from '../chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createAgentsStore, type AgentsStore } from './agentsStore.ts'
import { followUpAgentProposal, referenceNumbersIn } from './proposal.ts'
import { describeSchedule, scheduleChoices } from './schedules.ts'

const office = withWorkspace()

test.each([
  ['weekly:6:7:05', 'Hver søndag 07:05'],
  ['weekdays:08:00', 'Hver ukedag 08:00'],
  ['daily:17:30', 'Hver morgen 17:30'],
  ['every:15m', 'Hvert 15. minutt'],
  ['weekly:7:09:00', 'weekly:7:09:00'],
  ['daily:8:0', 'daily:8:0'],
])('%s is shown as "%s"', (word, text) => expect(describeSchedule(word)).toBe(text))

test('a schedule that only a template knows can be chosen too', () => {
  expect(scheduleChoices('hourly')).toHaveLength(5)
  expect(scheduleChoices('every:30m').at(-1)).toEqual({ key: 'every:30m', label: 'Hvert 30. minutt' })
})

test.each([
  ['Ordre 12345 og 987 65 43 21', ['12345', '987654321']],
  ['tel 1234, A12345, 12345_b', []],
  ['55555 igjen: 55555.', ['55555']],
  ['123456789012345678901', []],
  ['10001, 10002, 10003, 10004, 10005, 10006', ['10001', '10002', '10003', '10004', '10005']],
])('the numbers in "%s"', (text, numbers) => expect(referenceNumbersIn(text)).toEqual(numbers))

test('the proposal names what the message is about, on one line', () => {
  const about = (body: string) =>
    followUpAgentProposal({ body, sender_email: JONAS } as Message, { display_title: 'Drift' } as Conversation)
  const order = about('Ordre 440 112 908,\nfaktura 2041755')
  expect(order.name).toBe('Følg med på 440112908')
  expect(order.instruction.split('\n')).toEqual([
    expect.any(String),
    expect.stringContaining('numrene 440112908, 2041755'),
    'Jonas Berg skrev i Drift: «Ordre 440 112 908, faktura 2041755»',
    expect.any(String),
  ])
  const long = about('Hvor blir det av\nmelet? '.repeat(500))
  expect(long.name).toBe('Følg med: Hvor blir det av melet? Hvor blir det av')
  expect(long.instruction.split('\n')[2]!.length).toBeLessThan(450)
})

const task: NewAgent = { name: 'Melet', instruction: 'Følg med på melet.', schedule: 'hourly', quiet: true }

async function open() {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const agents = createAgentsStore(chat)
  agents.getState().show('solbakken')
  await eventually(() => expect(agents.getState()).toMatchObject({ agents: [], templates: { length: 3 } }))
  return { agents, chat, wire }
}
const load = async (agents: AgentsStore) => {
  agents.getState().show('solbakken')
  await eventually(() => expect(agents.getState().agents).not.toBeNull())
  return agents.getState().agents!
}

test('a new agent opens its thread, also when the answer got lost', async () => {
  const { agents, chat } = await open()
  office.workspace.faults.add({ path: '/agents', method: 'POST', cut: true, times: 1 })
  expect(await agents.getState().create(task)).toBe(true)
  const [agent, ...more] = await load(agents)
  expect(more).toEqual([])
  expect(chat.getState().activeId).toBe(`solbakken:${agent!.conversation_id}`)
})

test('a gateway that gave up on the answer leads to no second agent', async () => {
  const { agents, chat } = await open()
  const { client } = chat.getState()
  const { fetcher } = client
  client.setFetcher(async (input, init) => {
    const answer = await fetcher!(input, init)
    const isNewAgent = init?.method === 'POST' && String(input).includes('/agents')
    return isNewAgent ? new Response('<html>Gateway timeout</html>', { status: 504 }) : answer
  })
  expect(await agents.getState().create(task)).toBe(true)
  const [agent] = await load(agents)
  expect(chat.getState().activeId).toBe(`solbakken:${agent!.conversation_id}`)
})

test.each(['/messages', '/conversations'])('an agent is made once, also when nothing answers at %s afterwards', async path => {
  const { agents } = await open()
  office.workspace.faults.add({ path, method: 'GET', status: 502 })
  expect(await agents.getState().create(task)).toBe(true)
  expect(await load(agents)).toHaveLength(1)
})

test('nobody is told that an agent failed, or was made, when that is not known', async () => {
  const { agents, wire } = await open()
  wire.isDown = true
  expect(await agents.getState().create(task)).toBe(false)
  expect(agents.getState()).toMatchObject({ busy: '', error: expect.stringContaining('kan være laget likevel') })
})

test('an agent is checked, paused and deleted, and one that is gone disappears from the list', async () => {
  const { agents } = await open()
  await agents.getState().create(task)
  const [agent] = await load(agents)
  const { check, remove, setStatus } = agents.getState()
  await check(agent!)
  expect(agents.getState().info).toBe('Melet fant ingenting å melde.')
  const loseAnswer = (method: string) => office.workspace.faults.add({ path: '/agents/', method, cut: true, times: 1 })
  loseAnswer('POST')
  expect(await check(agent!)).toBe(false)
  expect(agents.getState().error).toContain('kan ha skrevet i tråden likevel')
  loseAnswer('PATCH')
  const first = setStatus(agent!, 'paused')
  // Also not when the dialog is opened anew meanwhile.
  agents.getState().show('solbakken')
  expect(await remove(agent!)).toBe(false)
  expect(await first).toBe(true)
  expect(agents.getState().agents).toMatchObject([{ status: 'paused' }])
  loseAnswer('DELETE')
  expect(await remove(agent!)).toBe(true)
  expect(agents.getState()).toMatchObject({ agents: [], info: 'Melet er slettet. Tråden står igjen.' })

  // Somebody has deleted it on another machine.
  expect(await remove(agent!)).toBe(false)
  expect(agents.getState().error).toContain('Den kan være slettet')
  await eventually(() => expect(agents.getState().agents).toEqual([]))
})

test('nothing of one account is left when another one opens', async () => {
  const { agents, chat } = await open()
  const creating = agents.getState().create(task)
  await chat.getState().signOut()
  expect(await creating).toBe(false)
  expect(agents.getState()).toMatchObject({ company: '', agents: null, busy: '', error: '' })
})
