/*
 * Runs whole requests against a workspace with the sample data, to check who may decide proposals,
 * approvals and credit, and that pages and link previews lead to the right things. Each test gets
 * a workspace of its own, closed afterwards. Within a test the calls build on each other, so their
 * order matters: many expect a refusal caused by the call before. Names, numbers and ids come from
 * the sample data and must change along with it.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { ENVIRONMENTS } from '../../common/settings.ts'
import { callAs, createCaller } from '../testing/caller.ts'
import { createWorkspace, type Workspace } from '../workspace.ts'

let workspace: Workspace
beforeEach(() => {
  // It stands still, so that no test begins on one day and ends on the next.
  const now = Date.now()
  workspace = createWorkspace({ clock: () => now })
})
afterEach(() => workspace.close())

/**
 * Calls as the named person. Paths leave out the `/api` that the credit routes begin with, and the
 * calls that change something pass a body.
 */
const as = (name: string) => callAs(workspace, name)

test('a proposal is decided once, by a leader, and the conversation hears of it', async () => {
  const decide = (name: string, more: object = {}) =>
    as(name)('/team-chat/operator/proposals/rabatt/decide', { company: 'solbakken', decision: 'approve', ...more })
  expect(await decide('Marte')).toMatchObject({ status: 403, detail: 'Bare ledere kan avgjøre forslag.' })
  expect(await decide('Ingrid')).toMatchObject({ status: 200, ok: true })
  // A second decision is refused with the name of whoever made the first. `anyway` in the next
  // call gets past that and overturns it.
  expect(await decide('Ingrid', { decision: 'reject' })).toMatchObject({
    status: 409,
    detail: 'Ingrid Aune har allerede godkjent dette.',
  })
  expect(await decide('Ingrid', { decision: 'reject', reason: 'For dyrt', anyway: true })).toMatchObject({ ok: true })
  // The preview of the conversation shows the final decision together with its reason.
  const { conversations } = await createCaller(workspace, 'Ingrid').get('/conversations?company=solbakken')
  const row = conversations.find((one: any) => one.display_title === 'Kafé Måken')
  expect(row.last_message_preview).toBe('Avvist: 10 % rabatt i juni: For dyrt')
})

test('an approval says in its answer why it was refused', async () => {
  const path = '/cs/approvals/pakke-48210'
  const company = 'fjordfrakt'
  expect(await as('Jonas')(`${path}?company=${company}`)).toMatchObject({ status: 403 })
  // Lacking the right to approve is told in `error`, while lacking access to the approval at all,
  // as above, is a plain 403.
  expect(await as('Sofie')(`${path}/approve`, { company })).toMatchObject({ ok: false, error: 'leader_required' })
  expect(await as('Tariq')(`${path}/approve`, { company, overrides: { reply_text: 'Hei' } })).toMatchObject({ ok: true })
  expect(await as('Ingrid')(`${path}/reject`, { company, reason: 'tone' })).toMatchObject({ error: 'not_pending' })
  expect(await as('Ingrid')('/cs/approvals/x/reject', { company })).toMatchObject({ error: 'not_found' })
  // The late rejection has left no trace: the approval still carries the first decision and its
  // changed reply.
  expect((await as('Ingrid')(`${path}?company=${company}`)).approval_request).toMatchObject({
    status: 'executed',
    decided_by: 'tariq.hussain@fjordfrakt.example',
    metadata_json: { overrides: { reply_text: 'Hei' } },
  })
})

test('credit is closed and opened by approvers, and what speaks against it has to be overridden', async () => {
  const change = (name: string, no: string, what: string, more: object = {}, company = 'solbakken') =>
    as(name)(`/credit-control/customers/${no}/${what}`, { company, reason: 'Avtalt', ...more })
  // Three ways to be refused: Emil has no credit role, Marte is only a reader, and Hanne is an
  // approver who doesn't work in fjordfrakt.
  expect(await change('Emil', '10020', 'block')).toMatchObject({ status: 403 })
  expect(await change('Marte', '10020', 'block')).toMatchObject({ status: 403, detail: 'Dette krever rollen «approver».' })
  expect(await change('Hanne', '10020', 'block', {}, 'fjordfrakt')).toMatchObject({ status: 403 })
  expect(await change('Ingrid', '10020', 'block', { reason: ' ' })).toMatchObject({ status: 400 })
  expect(await change('Ingrid', '10022', 'block')).toMatchObject({ status: 409, detail: 'Kunden er unntatt fra sperring.' })
  expect(await change('Ingrid', '10022', 'block', { force: true })).toMatchObject({ ok: true })
  // Already blocked, so this succeeds without `force` and adds no line to the thread.
  expect(await change('Ingrid', '10022', 'block')).toMatchObject({ ok: true })
  expect(await change('Ingrid', '10026', 'unblock')).toMatchObject({ status: 409 })
  // Days and channel are valid, so it is the unreachable customer that causes the 502. The next
  // call checks that no closure was left behind.
  expect(await change('Ingrid', '10027', 'closure', { days: 2, channels: ['email'] })).toMatchObject({ status: 502 })
  expect(await as('Ingrid')('/credit-control/customers/10027?company=solbakken')).toMatchObject({ closure: null })
  const thread = await as('Marte')('/credit-control/customers/10022/thread?company=solbakken&limit=1')
  // Three lines are two reminders from the sample and one block, which shows that the repeated
  // block added none. The limit cuts `items` but not `total`.
  expect(thread).toMatchObject({ total: 3, items: [{ label: 'Kreditten er sperret: Avtalt' }] })

  const decide = (decision: string) =>
    as('Ingrid')('/credit-control/cases/k-moa/decide', { company: 'solbakken', decision, note: 'Nå' })
  // An unfitting decision leaves the case pending, so the approval after it can still be tried.
  expect(await decide('block_anyway')).toMatchObject({ status: 400 })
  expect(await decide('approve')).toMatchObject({ status: 502 })
  // The failed approval has settled the case as `exec_failed`, so it can't be rejected afterwards.
  expect(await decide('reject')).toMatchObject({ status: 409 })
  expect((await as('Marte')('/credit-control/cases/k-moa?company=solbakken')).case).toMatchObject({ status: 'exec_failed' })
})

test('each company has pages of its own, and links to the web lead somewhere', async () => {
  const ingrid = as('Ingrid')
  expect(await ingrid('/chat-app/screens/produksjon?company=fjordfrakt&vocab=2')).toMatchObject({ status: 404 })
  expect(await as('Jonas')('/chat-app/screens/flaten?company=fjordfrakt')).toMatchObject({ status: 403 })
  const { portal_href: href } = await ingrid('/chat-app/screens/produksjon?company=solbakken&vocab=2')
  const report = await ingrid('/reports/production', { client: 'solbakken', day: 'today' })
  expect([report.trays.length, report.week.length]).toEqual([14, 7])
  // The loaves by kind must add up to the total for the day.
  expect(report.kinds.reduce((sum: number, { loaves }: any) => sum + loaves, 0)).toBe(report.today.loaves)

  // Goes straight to the workspace with a bare request, not as any person.
  const statusOf = async (path: string) => (await workspace.fetch(new Request(ENVIRONMENTS.stage + path))).status
  const pages = [href, '/zelto-ordrer?doc=1', '/tasks', '/kundeservice', '/kredittkontroll?doc=10020', '/s/zelto-pay']
  // The answers come in the order of `pages`, so a failure shows which page it was.
  expect(await Promise.all(pages.map(statusOf))).toEqual(pages.map(() => 200))
  expect(await statusOf('/hemmelig')).toBe(404)
})

test('a message shows what its first link is about', async () => {
  const ingrid = createCaller(workspace, 'Ingrid')
  const { conversations } = await ingrid.get('/conversations?company=fjordfrakt')
  const { conversation_id: id } = conversations.find((one: any) => one.display_title === 'Ruter i dag')
  const { messages } = await ingrid.get(`/conversations/${id}/messages?company=fjordfrakt`)
  // Messages without a preview are filtered out, so this also checks that exactly one message in
  // the channel has one.
  expect(messages.map((message: any) => message.link_preview?.title).filter(Boolean)).toEqual(['Ordre 10482'])
})
