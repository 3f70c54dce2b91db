/*
 * Runs payments through the HTTP routes and the bank's page, from the order to the booked entry,
 * and checks who may order what. Each test has a fresh workspace with the sample data, so payments
 * such as kaffe start as RCVD. Time moves by clock.advance, and its effect shows at the next
 * request, because the routes settle and expire things before they answer.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { callAs } from '../../testing/caller.ts'
import { createWorkspace, type Workspace } from '../../workspace.ts'

let workspace: Workspace
beforeEach(() => {
  workspace = createWorkspace()
})
afterEach(() => workspace.close())

/**
 * Adds the company only to a path without a query of its own; a path with one has to name the
 * company itself.
 */
const call = (name: string, path: string, body?: unknown) =>
  callAs(workspace, name)(`/zelto-pay${path}${path.includes('?') ? '' : '?company=solbakken'}`, body)
/**
 * The company in the query can differ from the one in the body, to test that the route refuses
 * such a pair.
 */
const approve = (name: string, id: string, company = 'solbakken', query = company) =>
  call(name, `/payments/approve?company=${query}`, { company, payment_ids: [id] })
const statusOf = async (id: string) => (await call('Hanne', `/payments/${id}`)).payment.status
const balance = async () => (await call('Hanne', '/summary')).accounts[0].balance_booked
const onBankPage = (url: string, answer?: string) =>
  workspace.fetch(new Request(url, answer ? { method: 'POST', body: new URLSearchParams({ answer }) } : {}))

test('a payment is ordered once, signed on the bank\'s page, and leaves the account', async () => {
  const before = await balance()
  const order = await approve('Ingrid', 'kaffe')
  expect(order).toMatchObject({ status: 'Venter på signering' })
  // A second order while the first waits gets the same approval.
  expect((await approve('Hanne', 'kaffe')).id).toBe(order.id)
  expect(await statusOf('kaffe')).toBe('PDNG')

  expect(await (await onBankPage(order.sca.url)).text()).toContain('Kaffebrenneriet Nord')
  expect((await onBankPage(order.sca.url, 'sign')).status).toBe(200)
  // Signing took the token, so neither showing nor answering the page works any more.
  expect([(await onBankPage(order.sca.url)).status, (await onBankPage(order.sca.url, 'cancel')).status]).toEqual([404, 404])
  expect(await call('Ingrid', `/payments/approvals/${order.id}`)).toEqual({ status: 'Signert', id: order.id })
  // The approval no longer waits, so it is the status ACSP that stops this order.
  expect(await approve('Hanne', 'kaffe')).toMatchObject({ status: 409, message: expect.stringContaining('Banken') })
  expect(await statusOf('kaffe')).toBe('ACSP')

  workspace.core.clock.advance(30_000)
  expect(await statusOf('kaffe')).toBe('ACSC')
  expect(before - (await balance())).toBeCloseTo(7272.6)
  // The new entry has the latest day and the highest key, so a limit of 1 finds it ahead of
  // today's reserved ones.
  const { entries } = await call('Hanne', '/accounts/drift/entries?company=solbakken&limit=1')
  expect(entries).toMatchObject([{ signed_amount: -7272.6, creditor_name: 'Kaffebrenneriet Nord', status: 'booked' }])
})

test('what is broken off or forgotten waits again, and small sums need no signing', async () => {
  await onBankPage((await approve('Ingrid', 'kaffe')).sca.url, 'cancel')
  expect(await statusOf('kaffe')).toBe('RCVD')
  const { sca } = await approve('Ingrid', 'kaffe')
  // Exactly ten minutes is already too late, since goOn compares with <=.
  workspace.core.clock.advance(600_000)
  expect((await onBankPage(sca.url, 'sign')).status).toBe(404)
  expect(await statusOf('kaffe')).toBe('RCVD')
  // Below the limit the approval is signed at once and has no token, hence no address to sign at.
  expect((await approve('Ingrid', 'internett')).sca).toBeUndefined()
  expect(await statusOf('internett')).toBe('ACSP')
})

test('a payment that was broken off goes to the bank together with a new one', async () => {
  await onBankPage((await approve('Ingrid', 'kaffe')).sca.url, 'cancel')
  // One payment still carries the id of its cancelled approval and the other has none; ask must
  // treat both as free.
  const both = await call('Ingrid', '/payments/approve', { company: 'solbakken', payment_ids: ['kaffe', 'husleie'] })
  expect(both).toMatchObject({ status: 'Venter på signering' })
  expect([await statusOf('kaffe'), await statusOf('husleie')]).toEqual(['PDNG', 'PDNG'])
})

test('each company pays for itself', async () => {
  // In order: a payment of another company, a body and a query that disagree, one foreign id among
  // two, no ids, a foreign payment read by id, and a caller who doesn't work in the company.
  const refused = [
    await approve('Ingrid', 'dekk'),
    await approve('Ingrid', 'dekk', 'fjordfrakt', 'solbakken'),
    await call('Ingrid', '/payments/approve', { company: 'solbakken', payment_ids: ['kaffe', 'dekk'] }),
    await call('Ingrid', '/payments/approve', { company: 'solbakken', payment_ids: [] }),
    await call('Ingrid', '/payments/dekk'),
    await approve('Jonas', 'dekk', 'fjordfrakt'),
  ]
  expect(refused.map(({ status }) => status)).toEqual([400, 400, 400, 400, 404, 403])
  expect(refused.every(({ error, message }) => error && error === message)).toBe(true)
  // The order with one foreign id was refused before anything was written, so its other payment is
  // untouched.
  expect(await statusOf('kaffe')).toBe('RCVD')

  // A company without a row in bank_connections still answers its employees, with nothing
  // configured.
  workspace.core.db.run(`INSERT INTO companies VALUES ('ny', 'Ny', 1)`)
  workspace.core.db.run(`INSERT INTO employees SELECT email, 'ny' FROM people WHERE name = 'Ingrid Aune'`)
  expect(await call('Ingrid', '/status?company=ny')).toMatchObject({ status: 200, configured: false })
  expect(await call('Ingrid', '/summary?company=ny')).toMatchObject({ connection: { configured: false }, accounts: [] })
})
