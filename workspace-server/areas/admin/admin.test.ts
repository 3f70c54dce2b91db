/*
 * Tests what administrators see and change, by sending requests to a workspace that is made anew
 * for each test and closed after it. The requests are made in the names of example people: Ingrid
 * is an administrator, Jonas is not. Several expectations, such as the rules of Marte, rest on
 * what `sample.ts` writes and have to change along with it.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { callAs, createCaller } from '../../testing/caller.ts'
import { createWorkspace, type Workspace } from '../../workspace.ts'

let workspace: Workspace
// `void` drops the value of the assignment, since Vitest gives a meaning to what a `beforeEach`
// returns: a function would be run as cleanup.
beforeEach(() => void (workspace = createWorkspace()))
afterEach(() => workspace.close())

const emailOf = (name: string) => createCaller(workspace, name).email
/**
 * Paths go without `/api` here, while `fetch` of a caller wants them whole. The answer holds the
 * status beside the fields of the body.
 */
const as = (name: string) => callAs(workspace, name)
const rulesPath = (name: string, company = 'solbakken') =>
  `/access/pages/rules?company=${company}&subject=user:${emailOf(name)}`

test('nobody but an administrator gets an answer', async () => {
  const paths = [
    '/activity-dashboard/summary?window=24h', `/admin/portal-usage/user-activity?user=${emailOf('Jonas')}`,
    '/admin/users?company=solbakken', '/access/pages/catalog?company=solbakken', rulesPath('Jonas'),
  ]
  // Ingrid asks for the same paths, which proves that Jonas is turned away for who he is and not
  // for a faulty query.
  for (const path of paths) {
    expect(await as('Jonas')(path)).toMatchObject({ status: 403 })
    expect(await as('Ingrid')(path)).toMatchObject({ status: 200 })
  }
  // This body would be refused with 400 by the route itself, so 403 shows that the check of the
  // person comes first.
  const answer = await createCaller(workspace, 'Jonas').fetch('/api/access/pages/rules', { method: 'PUT', body: '{}' })
  expect(answer.status).toBe(403)
})

test('whoever signs in or is here shows at once', async () => {
  const ingrid = as('Ingrid')
  const summary = () => ingrid('/activity-dashboard/summary?window=live')
  const before = await summary()
  // Sets the sign-in a second apart from the moment in which the workspace was filled.
  workspace.core.clock.advance(1000)
  workspace.signIn(emailOf('Silje'))
  const leave = workspace.core.people.arrive(emailOf('Silje'))
  const { active_now: active, logins, totals } = await summary()
  const login = logins.find((one: { user: string }) => one.user === emailOf('Silje'))
  expect(login).toMatchObject({ outcome: 'ok', company_no: 1001 })
  expect(active[0]).toMatchObject({ user: emailOf('Silje'), online: true })
  // The difference is compared, so it doesn't matter how many others are online.
  expect(totals.online_now - before.totals.online_now).toBe(1)
  leave()
  // The limit lies below what her thirty days hold, and the sign-in of just now must be on top.
  const log = await as('Ingrid')(`/admin/portal-usage/user-activity?user=${emailOf('Silje')}&limit=2`)
  expect(log).toMatchObject({ truncated: true, items: [{ event_type: 'session_start' }, {}] })
})

test('rules are changed as a whole or not at all, in one company alone', async () => {
  const put = async (body: object) => {
    const { fetch } = createCaller(workspace, 'Ingrid')
    const subject = `user:${emailOf('Marte')}`
    return (await fetch('/api/access/pages/rules', {
      method: 'PUT',
      body: JSON.stringify({ company: 'solbakken', subject, ...body }),
    })).status
  }
  const before = await as('Ingrid')(rulesPath('Marte'))
  // One set of rules for each of the two groups that Marte is in at solbakken.
  expect(before.inheritedRules).toHaveLength(2)
  // The first page exists and the second doesn't. The comparison with `before` further down shows
  // that the good half wasn't written either.
  expect(await put({ set: { '/salg/tilbud': 'deny', '/finnes/ikke': 'deny' }, restricted: true })).toBe(400)
  // Tariq is refused because he doesn't work at solbakken.
  expect(await put({ subject: `user:${emailOf('Tariq')}`, restricted: true })).toBe(400)
  expect(await as('Ingrid')(rulesPath('Marte'))).toEqual(before)
  expect(await put({ set: { '/salg/tilbud': 'deny' }, clear: ['/økonomi/lønn'], restricted: true })).toBe(200)
  const after = await as('Ingrid')(rulesPath('Marte'))
  expect(after).toMatchObject({ restricted: true, effectiveRestricted: true })
  // Marte began with a rule for `/økonomi/lønn` and one for `/salg/ordrer`: the first was cleared,
  // the second wasn't mentioned and stays.
  expect(after.rules).toEqual({ '/salg/ordrer': 'allow', '/salg/tilbud': 'deny' })
  expect((await as('Ingrid')(rulesPath('Marte', 'fjordfrakt'))).rules).toEqual({ '/transport/ruter': 'deny' })
})
