/*
 * Checks what happens to a page beyond the list: the numbers it asks its host for, the screen it
 * is cast to, the scroll positions sent on, and the library's filters and preferences. The cast
 * tests load targets, start a page, then stop or leave it. They judge the outcome by the store's
 * state and by the `wall_showings` rows on the server, since the two can differ while an answer is
 * late or lost. Faults are put in just before the call they are meant for.
 */
import { describe, expect, test, vi } from 'vitest'
import type { Fault } from '../../workspace-server/core/faults.ts'
import type { DriveFile } from '../api/driveRecords.ts'
import { createWire, INGRID, JONAS, sessionOf } from '../chat/testing/client.ts'
import { fastClock } from '../chat/testing/clock.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { systemClock } from '../clock.ts'
import { filterLibraryItems, itemsInOrder, productFacets } from './browsing.ts'
import { createCastStore, createThrottle, parseCastScroll } from './casting.ts'
import type { LibraryItem } from './library/walk.ts'
import { answerBridgeMessage, createBindingReader } from './liveNumbers.ts'
import type { OpenArtifact } from './state.ts'
import { pushRecent, sanitizeViewPreferences, togglePinned } from './viewPreferences.ts'

const office = withWorkspace()

test('a page gets the numbers that it has declared, each with one call', async () => {
  const wire = createWire(office.workspace, INGRID)
  const { client } = (await office.signIn(INGRID, { fetch: wire.fetch })).getState()
  const host = { declared: ['owner.sales'], company: 'solbakken', read: createBindingReader(client, 'solbakken') }
  const ask = (message: object) => answerBridgeMessage({ __zelto: 'zelto.artifact.data', ...message }, host)
  expect(await ask({ type: 'hello' })).toMatchObject({ type: 'ready', company: 'solbakken' })
  // Both questions go out before either has its answer, so the single request counted below shows
  // that the reader shares it between them.
  const [first, second] = await Promise.all([1, 2].map(id => ask({ type: 'data', id, name: 'owner.sales' })))
  expect(first).toMatchObject({ id: 1, ok: true, rows: [{ name: 'Molde sentrum' }, {}, {}], answered: ['pos'] })
  expect(second).toMatchObject({ id: 2, ok: true })
  expect(await ask({ type: 'data', id: 3, name: 'owner.gl' }))
    .toMatchObject({ id: 3, ok: false, error: 'Siden har ikke bedt om «owner.gl».' })
  expect(wire.count('owner/binding')).toBe(1)
  expect(await answerBridgeMessage({ type: 'hello' }, host)).toBeNull()
  expect(await createBindingReader(client, '')('owner.sales'))
    .toEqual({ ok: false, error: 'Velg et selskap for å se tallene.' })
})

/**
 * Holds just the fields these tests need, hence the cast through `unknown`. `more` replaces whole
 * top-level keys: a `file` passed in it loses the `filename` made here.
 */
const page = (file_id: string, more: Partial<LibraryItem> = {}) =>
  ({ file: { file_id, filename: `${file_id}.html` }, space: { name: 'Felles' }, folder: {}, path: [], ...more }) as unknown as OpenArtifact

test('a screen is let go by the login that took it', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const cast = createCastStore(chat)
  await cast.getState().loadTargets('solbakken')
  const target = cast.getState().targets!.find(({ name }) => name === 'Skjerm i butikken')!
  const item = page('artifact-plan', { space: { space_id: '', name: '', kind: 'company', company_slug: 'solbakken' } })
  expect(await cast.getState().start(item, target)).toBe(true)
  expect(cast.getState().session).toMatchObject({ deviceName: 'Skjerm i butikken' })
  cast.getState().heard({ channel: 'zelto.tv.cast.v1', type: 'scrolled', position: 0.5, tab: '' })
  const { db } = office.workspace.core
  const shown = () => db.get<{ position: number }>('SELECT * FROM wall_showings')
  await eventually(() => expect(shown()?.position).toBe(0.5))
  // Whoever leaves the page while a screen is still being taken leaves that screen alone, too.
  cast.getState().end()
  // Not awaited, so `end` comes while the screen is still being taken. The start then answers
  // false, and no row may be left on the server.
  const starting = cast.getState().start(item, target)
  cast.getState().end()
  expect(await starting).toBe(false)
  await eventually(() => expect(shown()).toBeUndefined())
  await cast.getState().start(item, target)
  // Nobody calls `end` here. The change of account alone has to free the screen, and it sets the
  // targets to null, so they must be loaded again before the next start.
  await chat.getState().adoptSession(sessionOf(JONAS))
  await eventually(() => expect(shown()).toBeUndefined())
  expect(cast.getState()).toMatchObject({ session: null, targets: null })
})

test('a screen that was stopped for one page shows the next, however late the answer comes', async () => {
  const chat = await office.signIn(INGRID)
  const cast = createCastStore(chat)
  const space = { space_id: '', name: '', kind: 'company', company_slug: 'solbakken' }
  await cast.getState().loadTargets('solbakken')
  const [target] = cast.getState().targets!
  await cast.getState().start(page('artifact-plan', { space }), target!)
  // Holds back one stop by 200 ms, so that leaving the page and asking for the next one both
  // happen before it is settled.
  office.workspace.faults.add({ path: '/cast/stop', method: 'POST', delay: 200, times: 1 })
  const stopping = cast.getState().stop()
  cast.getState().end()
  expect(await cast.getState().start(page('artifact-design', { space }), target!)).toBe(true)
  expect(await stopping).toBe(false)
  expect(cast.getState()).toMatchObject({ session: { fileId: 'artifact-design' }, busyId: null })
  expect(office.workspace.core.db.get('SELECT file_id FROM wall_showings')).toEqual({ file_id: 'artifact-design' })
})

test('an answer that comes late for a page that was left takes no screen from the next one', async () => {
  const wire = createWire(office.workspace, INGRID)
  let isSlow = true
  const chat = await office.signIn(INGRID, {
    async fetch(url, init) {
      // The flag falls before the first await, so the second start isn't slowed and can overtake
      // the first.
      const isLate = isSlow && url.includes('/cast/start')
      if (isLate) isSlow = false
      const answer = await wire.fetch(url, init)
      // The request has been handled by now and just its answer waits, so the server knows of a
      // start that the store hasn't heard back about.
      if (isLate) await new Promise(done => setTimeout(done, 50))
      return answer
    },
  })
  const cast = createCastStore(chat)
  const space = { space_id: '', name: '', kind: 'company', company_slug: 'solbakken' }
  await cast.getState().loadTargets('solbakken')
  const [target] = cast.getState().targets!
  const late = cast.getState().start(page('artifact-plan', { space }), target!)
  cast.getState().end()
  expect(await cast.getState().start(page('artifact-design', { space }), target!)).toBe(true)
  expect(await late).toBe(false)
  // The screen belongs to artifact-design by then. A stop sent because of the late answer would
  // take it from the wrong page.
  expect(wire.count('/cast/stop')).toBe(0)
})

describe('when the server goes away', () => {
  const space = { space_id: '', name: '', kind: 'company', company_slug: 'solbakken' }
  const plan = page('artifact-plan', { space, file: { file_id: 'artifact-plan', title: 'Nytt bakeri i Molde' } as DriveFile })
  const onWall = () => office.workspace.core.db.get<{ email: string }>('SELECT email FROM wall_showings')?.email
  // One failure by default; the fault is spread last, so a `times` of its own wins.
  const fail = (path: string, fault: Partial<Fault>) => office.workspace.faults.add({ path, times: 1, ...fault })

  async function openCast(email = INGRID) {
    const cast = createCastStore(await office.signIn(email), { clock: fastClock(1000) })
    await cast.getState().loadTargets('solbakken')
    const show = () => cast.getState().start(plan, cast.getState().targets![0]!)
    return { cast, show }
  }

  test('a page that reached its screen counts as shown, and can be stopped', async () => {
    const { cast, show } = await openCast()
    // A cut call is carried out on the server, but its answer is lost. The start must still end as
    // true with a session, so a lost answer alone can't count as a failure.
    fail('/cast/start', { cut: true })
    expect(await show()).toBe(true)
    expect(cast.getState()).toMatchObject({ session: { fileId: 'artifact-plan' }, busyId: null, error: null })
    fail('/cast/stop', { cut: true })
    expect(await cast.getState().stop()).toBe(true)
    expect([onWall(), cast.getState().session]).toEqual([undefined, null])
  })

  test('a page that may have reached its screen is taken away as soon as somebody answers', async () => {
    const { cast, show } = await openCast()
    fail('/cast/start', { cut: true })
    // With the targets failing three times as well, the store can't confirm the page and reports a
    // failure. The row is there all the same, and the last expectation waits for the store to
    // remove it unasked.
    fail('/cast/targets', { status: 502, times: 3 })
    expect(await show()).toBe(false)
    expect(cast.getState()).toMatchObject({ session: null, error: 'Skjermen tok ikke imot siden.' })
    expect(onWall()).toBe(INGRID)
    await eventually(() => expect(onWall()).toBeUndefined())
  })

  test('nobody asks on for an account that has gone and whose login has run out', async () => {
    const chat = await office.signIn(INGRID)
    const later = vi.fn()
    // The spy never runs what it is given; it just records that the store wanted to wait. A retry
    // planned after the refused stop would show up as a call.
    const cast = createCastStore(chat, { clock: { ...systemClock, setTimeout: later } })
    await cast.getState().loadTargets('solbakken')
    await cast.getState().start(plan, cast.getState().targets![0]!)
    fail('/cast/stop', { status: 401 })
    await chat.getState().adoptSession(sessionOf(JONAS))
    await cast.getState().loadTargets('solbakken')
    // It waits until the server has answered the stop.
    expect(await cast.getState().start(plan, cast.getState().targets![1]!)).toBe(true)
    expect(later).not.toHaveBeenCalled()
  })

  test('a screen is free a little later, unless a colleague has taken it over', async () => {
    const { cast, show } = await openCast()
    await show()
    fail('/cast/stop', { status: 502 })
    // The stop behind `end` fails once, so the row is still there right after it. The test calls
    // nothing more: the store has to try again by itself.
    cast.getState().end()
    expect(onWall()).toBe(INGRID)
    await eventually(() => expect(onWall()).toBeUndefined())

    // Counts her requests alone. She never loads targets but borrows his, so the one
    // `/cast/targets` expected below can only be the look she takes after the failed stop.
    const wire = createWire(office.workspace, INGRID)
    const hers = createCastStore(await office.signIn(INGRID, { fetch: wire.fetch }), { clock: fastClock(1000) })
    const his = await openCast(JONAS)
    await hers.getState().start(plan, his.cast.getState().targets![0]!)
    await his.show()
    fail('/cast/stop', { status: 502 })
    hers.getState().end()
    await eventually(() => expect(wire.count('/cast/targets')).toBe(1))
    // Jonas has the screen by now, so the failed stop must remain her only one; a second would
    // take his page down.
    expect([onWall(), wire.count('/cast/stop')]).toEqual([JONAS, 1])
  })
})

test('positions go out at once, then the latest of each quarter of a second', () => {
  vi.useFakeTimers()
  const sent: number[] = []
  const throttle = createThrottle<number>(value => void sent.push(value))
  // Value n is pushed at n × 10 ms. 0 goes out at once; at 250 ms the latest is 24, at 500 ms 49,
  // at 750 ms 74. The loop ends at 950 ms, so 94 waits until the clock passes 1000 ms.
  for (let value = 0; value < 95; value++) {
    throttle.push(value)
    vi.advanceTimersByTime(10)
  }
  expect(sent).toEqual([0, 24, 49, 74])
  vi.advanceTimersByTime(500)
  expect(sent.at(-1)).toBe(94)
  // The quarter after 94 has run out with nothing waiting, so 1 goes out at once. 2 has to wait,
  // and `stop` drops it.
  throttle.push(1)
  throttle.push(2)
  throttle.stop()
  vi.advanceTimersByTime(1000)
  expect(sent.at(-1)).toBe(1)
  vi.useRealTimers()
})

test('what a page reports is cut to what a screen can use', () => {
  const scrolled = { channel: 'zelto.tv.cast.v1', type: 'scrolled' }
  // 7 is brought down to 1. Without the line break, 120 characters are the leading space, the a
  // and 118 b's; trimming the space leaves what is expected here.
  expect(parseCastScroll({ ...scrolled, position: 7, tab: ` a\n${'b'.repeat(200)}` }))
    .toEqual({ position: 1, tab: `a${'b'.repeat(118)}` })
  expect(parseCastScroll({ ...scrolled, position: '0.5' })).toEqual({ position: 0.5, tab: '' })
  expect([parseCastScroll({ ...scrolled, position: 'x' }), parseCastScroll({ type: 'scrolled', position: 1 })]).toEqual([null, null])
})

test('a search looks everywhere, and without one the choices hold', () => {
  const items = [
    page('Ovner'), page('Plan', { path: ['Butikker'] }), page('Gammel plan', { path: ['Butikker', 'ARKIV '] }),
    page('Kurs', { path: ['Ukjent'], space: { space_id: 's', name: 'Planlegging', kind: 'work' } }),
  ]
  const all = { query: '', product: null, pinned: [], archived: false }
  const ids = (change: object) => filterLibraryItems(items, { ...all, ...change }).map(({ file }) => file.file_id)
  // A query sets aside the product and the archive choice. 'Kurs' is found through its room, as
  // 'Planlegging' contains 'plan'.
  expect(ids({ query: ' PLAN', product: 'pay' })).toEqual(['Plan', 'Gammel plan', 'Kurs'])
  expect(ids({ pinned: ['Kurs'] })).toEqual(['Kurs', 'Ovner', 'Plan'])
  expect(ids({ product: 'stores' })).toEqual(['Plan'])
  expect(ids({ product: 'stores', archived: true })).toEqual(['Plan', 'Gammel plan'])
  // Archived pages count too, so 'Plan' and 'Gammel plan' make 2. A page without a path and one
  // under an unknown folder both end up in `unsorted`.
  expect(productFacets(items)).toEqual([
    { key: 'stores', label: 'Butikker', count: 2 }, { key: 'unsorted', label: 'Trenger organisering', count: 2 },
  ])
  expect(itemsInOrder(items, ['Kurs', 'gone', 'Ovner'])).toEqual([items[3], items[0]])
})

test('stored preferences are cleaned, and lists of pages stay short', () => {
  const ids = Array.from({ length: 40 }, (_, index) => `${index}`)
  // '0' stands twice in `pinned` but counts once, otherwise the 30 that are kept would end at '28'
  // and not at '29'. An `archived` of 1 isn't taken for true.
  const cleaned = sanitizeViewPreferences({ view: 'x', product: ' ', pinned: ['0', ...ids, 7], recent: ids, archived: 1 })
  expect(cleaned).toEqual({ view: 'list', product: null, pinned: ids.slice(0, 30), recent: ids.slice(0, 10), archived: false })
  expect(togglePinned(cleaned.pinned, 'new')).toEqual(['new', ...ids.slice(0, 29)])
  expect(togglePinned(['a', 'b'], 'a')).toEqual(['b'])
  expect(pushRecent(['a', 'b'], 'b')).toEqual(['b', 'a'])
})
