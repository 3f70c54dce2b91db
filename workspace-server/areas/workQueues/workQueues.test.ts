import { afterEach, beforeEach, expect, test } from 'vitest'
import { callAs } from '../../testing/caller.ts'
import { createWorkspace, type Workspace } from '../../workspace.ts'

let workspace: Workspace
beforeEach(() => {
  workspace = createWorkspace()
})
afterEach(() => workspace.close())

const as = (name: string) => callAs(workspace, name)
const command = async (name: string, company: string, type: string, payload: object, key = type) =>
  (await as(name)('/commands', { company, type, payload, idempotency_key: key })).command
const wait = (seconds: number) => workspace.core.clock.advance(seconds * 1000)

test('queues answer page by page, and only to people of the company', async () => {
  const marte = as('Marte')
  const threads = async (query: string) => (await marte(`/company-inbox/threads?company=solbakken&limit=30${query}`)).threads
  expect([(await threads('')).length, (await threads('&offset=30')).length]).toEqual([30, 4])
  expect((await threads('&assignee=me&account=faktura')).every((row: any) => row.connection_id === 'faktura')).toBe(true)
  expect((await threads('&q=vilde%20KRINGLER')).every((row: any) => row.from_name === 'Vilde Naustdal')).toBe(true)
  const { hubspot_tickets: mine } = await marte('/cs/hubspot-tickets/mine?company=solbakken&status=open')
  expect(mine[0].subject).toBe('Kake knust i posten')
  expect(await as('Jonas')('/cs/hubspot-tickets/mine?company=solbakken&status=open')).toMatchObject({
    hubspot_tickets: [],
    reason: 'no_hubspot_owner',
  })
  for (const path of ['/cs/bot-handoffs', '/cs-ai/monitor', '/hubspot_tickets/70001/history']) {
    expect(await as('Sofie')(`${path}?company=solbakken`)).toMatchObject({ status: 403 })
  }
})

test.each([
  ['Hei', 'confirmed', 1],
  ['#usikkert', 'conflict', 1],
  ['#tapt', 'conflict', 0],
  ['#feil', 'failed', 0],
])('an answer "%s" ends as %s, and with the same key it never arrives twice', async (body, status, arrived) => {
  const reply = () => command('Marte', 'solbakken', 'cs.reply_hubspot', { ticket_id: '70001', body })
  const count = async () =>
    (await as('Marte')('/hubspot_tickets/70001/history?company=solbakken')).events.filter((event: any) => event.body === body)
      .length
  const { command_id: id } = await reply()
  wait(5)
  expect((await as('Marte')(`/commands/${id}?company=solbakken`)).command.status).toBe(status)
  expect(await count()).toBe(arrived)
  await reply()
  wait(5)
  expect(await count()).toBe(status === 'failed' ? 0 : 1)
})

test('an answer can be stopped until it leaves, and a colleague\'s change of the rules is never lost', async () => {
  const read = async () => as('Sofie')('/cs-ai/automations/ups_pickup_notice?company=fjordfrakt')
  const { entries, policy } = await read()
  const [later, next] = entries
  const control = (type: string, payload: object, key: string) =>
    command('Sofie', 'fjordfrakt', `cs.automation.${type}`, { automation_id: 'ups_pickup_notice', ...payload }, key)
  wait(121)
  expect(await control('cancel', { entry_id: next.id }, 'k1')).toMatchObject({ status: 'rejected' })
  const change = { mode: 'shadow', delay_seconds: 300, expected_revision: policy.revision }
  expect(await control('policy.save', change, 'k2')).toMatchObject({ status: 'confirmed' })
  expect(await control('policy.save', change, 'k3')).toMatchObject({ status: 'conflict' })
  wait(5)
  const after = await read()
  const stateOf = (id: string) => after.entries.find((entry: any) => entry.id === id).state
  expect([stateOf(later.id), stateOf(next.id)]).toEqual(['manual', 'sent'])
  expect(await as('Marte')('/cs-ai/automations/ups_pickup_notice?company=solbakken')).toMatchObject({
    code: 'automation_not_configured',
  })
})
