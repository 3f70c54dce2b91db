/*
 * Checks which rule decides about a page, and how the admin store behaves when answers are slow,
 * fail or get lost. The store's tests sign in through open and lay faults on paths of the
 * workspace, each meant for a single call. They then start actions that overlap and look at which
 * answer is left standing. State is read through getState each time, since what open hands out is
 * a snapshot whose functions alone stay of use.
 */
import { expect, test } from 'vitest'
import type { PageRules } from '../api/admin.ts'
import { INGRID } from '../chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { createAdminStore } from './adminStore.ts'
import { pageAccessPill, pageSectionLabel, resolvePageAccess } from './pageAccess.ts'
import { formatDwell } from './texts.ts'

const MARTE = 'marte.lien@solbakken.example'
const TARIQ = 'tariq.hussain@fjordfrakt.example'
const office = withWorkspace()

async function open() {
  const chat = await office.signIn(INGRID)
  chat.getState().selectCompany('solbakken')
  const notices = createNoticeStore()
  const admin = createAdminStore(chat, { notices })
  return { chat, notices, admin, ...admin.getState() }
}

test('a rule of their own comes before those of groups, and these before the default', () => {
  const rules: PageRules = {
    rules: { '/a': 'deny', '/b': 'allow' },
    inheritedRules: [{ '/a': 'allow', '/c': 'allow' }, { '/c': 'deny', '/d': 'deny' }],
    effectiveRestricted: true,
    restricted: true,
  }
  // '/a' is denied by its own rule though a group allows it. For '/c' the groups disagree and the
  // allowing one holds, and '/e', which no rule names, falls to the restricted default.
  const label = (href: string, changes: Partial<PageRules> = {}) =>
    pageAccessPill(resolvePageAccess({ ...rules, ...changes }, href)).label
  expect(['/a', '/b', '/c', '/d', '/e'].map(href => label(href))).toEqual(
    ['blokkert', 'tillatt', 'tillatt av gruppe', 'blokkert av gruppe', 'stengt'])
  expect(label('/a', { rules: {} })).toBe('tillatt av gruppe')
  // With a list of blocked pages the default no longer closes '/e'. Only '/f', which is on the
  // list, stays shut.
  expect([label('/e', { blocked: ['/f'] }), label('/f', { blocked: ['/f'] })]).toEqual(['åpen', 'stengt'])
  // Without rules at all a page counts as open.
  expect(pageAccessPill(resolvePageAccess(null, '/a')).label).toBe('åpen')
  expect([{ section: 'meny.salg' }, { section: 'a', sectionLabelKey: 'b.c' }, {}].map(page =>
    pageSectionLabel({ href: '/', ...page }))).toEqual(['Salg', 'C', 'Uten seksjon'])
  // Less than a second gives no text. 59.4 s rounds down to 59 s, 59.6 s rounds up to a full
  // minute, and an hour and a half becomes 2 hours.
  expect([999, 59_400, 59_600, 5_400_000].map(formatDwell)).toEqual(['', '59 s', '1 min', '2 t'])
})

test('the numbers fit the button, however slow the answers before were', async () => {
  const { admin, chat, refresh, setWindow } = await open()
  const { faults } = office.workspace
  // The window asked for first answers last, so both late answers come in after the live numbers.
  faults.add({ path: '/summary', query: 'window=7d', delay: 120, times: 1 })
  faults.add({ path: '/summary', query: 'window=30d', delay: 60, times: 1 })
  setWindow('7d')
  setWindow('30d')
  setWindow('live')
  await refresh()
  const { summary } = admin.getState()
  expect(summary!.totals.logins_failed).toBe(0)
  // Longer than both delays, so an answer that wrongly won would have replaced the numbers by now.
  await new Promise(done => setTimeout(done, 150))
  expect(admin.getState()).toMatchObject({ summary, loading: false, window: 'live' })

  faults.add({ path: '/summary', status: 500, times: 1 })
  await refresh()
  // A failed refresh keeps the numbers it had and puts the error beside them.
  expect(admin.getState()).toMatchObject({ summary, error: 'Fikk ikke svar fra Zelto.' })
  setWindow('24h')
  // Read without waiting: the old window's numbers must be gone at once, not only when the new
  // ones come.
  expect(admin.getState().summary).toBeNull()
  await eventually(() => expect(admin.getState().summary!.totals.logins_failed).toBeGreaterThan(0))

  // Nothing of it comes up for the next account.
  const late = refresh()
  // The refresh is still under way here, and its answer must not fill the emptied store. The
  // chosen window stays.
  await chat.getState().signOut()
  await late
  expect(admin.getState()).toMatchObject({ summary: null, loading: false, window: '24h' })
})

test('the rules of one company never stand under the name of another, also while they are slow', async () => {
  const { admin, openAccess, selectAccessCompany, selectAccessUser } = await open()
  const { faults } = office.workspace
  faults.add({ path: '/pages/rules', query: 'company=solbakken', delay: 80, times: 1 })
  openAccess({ companyNo: 1001, email: MARTE })
  expect(admin.getState().accessCompany).toBe('solbakken')
  // Not awaited, so the choice of the user overlaps with the change of company and with the slow
  // first reading.
  void selectAccessCompany('fjordfrakt')
  await selectAccessUser(MARTE)
  const { rules } = admin.getState()
  expect(rules!.rules).toEqual({ '/transport/ruter': 'deny' })
  await new Promise(done => setTimeout(done, 100))
  // Compares the object itself, not its contents, so even an equal set of rules stored anew would
  // fail.
  expect(admin.getState().rules).toBe(rules)
  await eventually(() => expect(admin.getState().accessUsers.map(user => user.email)).toContain(TARIQ))
})

test('a stored rule shows, whatever becomes of the reading after it, and one that is not stored is told of', async () => {
  const { admin, notices, openAccess, selectAccessUser, setPage, setRestricted } = await open()
  const { faults } = office.workspace
  openAccess({ email: MARTE })
  const own = () => admin.getState().rules!.rules
  await eventually(() => expect(own()).toEqual({ '/salg/ordrer': 'allow', '/økonomi/lønn': 'deny' }))

  // The rule gets stored and only the reading after it fails, so the new value and the error stand
  // together.
  faults.add({ path: '/pages/rules', method: 'GET', status: 500, times: 1 })
  await setPage('/salg/tilbud', 'deny')
  expect(own()['/salg/tilbud']).toBe('deny')
  expect(admin.getState()).toMatchObject({ saving: false, rulesError: 'Fikk ikke svar fra Zelto.' })

  // Here the storing itself is refused, so the old value stays and the text is another one.
  faults.add({ path: '/pages/rules', method: 'PUT', status: 400, times: 1 })
  await setPage('/salg/tilbud', null)
  expect(own()['/salg/tilbud']).toBe('deny')
  expect(admin.getState()).toMatchObject({ saving: false, rulesError: 'Kunne ikke lagre.' })

  // The answer got lost, and the page is open all the same.
  faults.add({ path: '/pages/rules', method: 'PUT', cut: true, times: 1 })
  await setPage('/salg/tilbud', 'allow')
  expect(own()['/salg/tilbud']).toBe('allow')
  expect(admin.getState()).toMatchObject({ saving: false, rulesError: 'Fikk ikke svar fra Zelto.' })

  // Two at once: the slower first one neither undoes the second nor is undone by it.
  faults.add({ path: '/pages/rules', method: 'PUT', delay: 50, times: 1 })
  // The delay falls on one storing, while null takes a page's own rule away. Of the rules only
  // '/salg/ordrer' may be left, and saving must end once all three are done.
  await Promise.all([setPage('/salg/tilbud', null), setPage('/økonomi/lønn', null), setRestricted(true)])
  expect(admin.getState()).toMatchObject({ saving: false, rulesError: null, rules: { restricted: true } })
  expect(own()).toEqual({ '/salg/ordrer': 'allow' })

  // Whoever has gone on to somebody else hears of a failure, too.
  faults.add({ path: '/pages/rules', method: 'PUT', delay: 30, status: 400, times: 1 })
  // Not awaited, so another user is chosen before the refusal arrives.
  const late = setPage('/salg/ordrer', 'deny')
  await selectAccessUser(INGRID)
  const { rules } = admin.getState()
  await late
  // The failure belongs to Marte's rules, so it must not show as an error under the user now open.
  // It comes as a notice that names her instead.
  expect(admin.getState()).toMatchObject({ saving: false, rulesError: null })
  expect(admin.getState().rules).toBe(rules)
  expect(notices.getState().notices[0]!.text).toBe('Sidetilgangen til Marte Lien: Kunne ikke lagre.')
  await selectAccessUser(MARTE)
  await setPage('/salg/ordrer', 'deny')
  // Storing the same rule with success takes the notice away again.
  expect(notices.getState().notices).toEqual([])
})
