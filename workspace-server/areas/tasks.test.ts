/*
 * Checks how tasks are created through the API and shown on the web, including the way through the
 * login form. Each test has its own workspace. Tasks are created by one fixed person, and pages
 * are then visited with or without a session cookie, so the tests can compare what different
 * people get to see.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { ENVIRONMENTS } from '../../common/settings.ts'
import { createCaller } from '../testing/caller.ts'
import { createWorkspace, type Workspace } from '../workspace.ts'

const JONAS = 'jonas.berg@solbakken.example'

let workspace: Workspace
beforeEach(() => {
  workspace = createWorkspace()
})
afterEach(() => workspace.close())

const create = async (fields: object) => {
  // The fields come last, so a test can override any of these valid defaults. The tags in the
  // title are there to show up missing escaping.
  const body = JSON.stringify({ company: 'solbakken', title: 'Ring <b>hotellet</b>', description: 'Fra Drift', entity_type: 'general', ...fields })
  const answer = await createCaller(workspace, 'Ingrid').fetch('/api/tasks/create', { method: 'POST', body })
  return { status: answer.status, ...(await answer.json()) }
}
const visit = (path: string, email?: string) =>
  workspace.fetch(new Request(ENVIRONMENTS.stage + path, { headers: email ? { cookie: workspace.signIn(email) } : {} }))

// In turn: a title that is empty after trimming, a 29 February in a year without one, an unknown
// company, and a customer task that doesn't say which customer.
test.each([
  [{ title: ' ' }, 400],
  [{ due_date: '2027-02-29' }, 400],
  [{ company: 'ukjent' }, 403],
  [{ entity_type: 'customer' }, 400],
])('a task with %o is refused', async (fields, status) => expect(await create(fields)).toMatchObject({ status }))

test('the web shows a task to those whom it concerns', async () => {
  // A direct task concerns only its author and assignee. 2028 is a leap year, so this date exists.
  const { task } = await create({ company: 'direct', assignee_email: JONAS, due_date: '2028-02-29' })
  const path = `/tasks?client=direct&doc=${task.task_id}`
  const shown = await (await visit(path, JONAS)).text()
  expect(shown).toContain('Ring &lt;b&gt;hotellet&lt;/b&gt;')
  expect(shown).toContain('29. februar 2028')
  // A third person gets 404, the same as for a task that doesn't exist.
  expect((await visit(path, 'marte.lien@solbakken.example')).status).toBe(404)
})

test('whoever comes without a login gets to the task after it', async () => {
  const { task } = await create({})
  const path = `/tasks?doc=${task.task_id}`
  const asked = await visit(path)
  // The login form keeps the address, query included, in its hidden field.
  expect([asked.status, await asked.text()]).toEqual([401, expect.stringContaining(`value="${path}"`)])
  const signIn = (back: string, password = workspace.people[0]!.password) => {
    const body = new URLSearchParams({ email: workspace.people[0]!.email, password, back })
    return workspace.fetch(new Request(`${ENVIRONMENTS.stage}/web-login`, { method: 'POST', body }))
  }
  expect((await signIn(path, 'feil')).status).toBe(401)
  expect((await signIn(path)).headers.get('location')).toBe(path)
  // A second slash would make the browser read a host name, so the target falls back to "/".
  expect((await signIn('//ond.example/')).headers.get('location')).toBe('/')
  // Browsers drop the tab, which would turn this into the address above.
  expect((await signIn('/\t/ond.example/')).headers.get('location')).toBe('/')
})
