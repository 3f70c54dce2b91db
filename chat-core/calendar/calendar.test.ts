import { expect, test, vi } from 'vitest'
import type { CalendarEvent } from '../api/calendar.ts'
import { createWire, INGRID } from '../chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createNoticeStore } from '../notices/notices.ts'
import {
  calendarAnchor, calendarEventsInView, calendarPlace, createCalendarStore, openCalendarEvent, type CalendarState,
} from './calendarStore.ts'
import { calendarEventKey, calendarEventsByDay, calendarEventsOnDay, eventMinuteOfDay } from './events.ts'
import { calendarTitleFor, eventTimeText } from './texts.ts'
import { calendarFetchWindow, calendarMonthEnd, calendarStep, calendarToday, type CalendarView } from './windows.ts'

test.each<[CalendarView, string, string, string]>([
  ['day', '2026-03-29', '2026-03-22', '2026-04-05'],
  ['week', '2026-01-07', '2025-12-29', '2026-01-18'],
  ['month', '2027-02-14', '2027-01-25', '2027-03-07'],
  ['month', '2026-03-31', '2026-02-16', '2026-04-12'],
])('a %s around %s fetches %s to %s', (view, day, from, to) => {
  expect(calendarFetchWindow(view, day)).toEqual({ from, to })
})

test.each<[CalendarView, string, 1 | -1, string]>([
  ['day', '2026-03-29', 1, '2026-03-30'],
  ['week', '2026-01-01', -1, '2025-12-25'],
  ['month', '2026-01-31', 1, '2026-02-01'],
  ['month', '2026-03-31', -1, '2026-02-01'],
])('a %s step from %s (%i) leads to %s', (view, day, direction, to) => {
  expect(calendarStep(view, day, direction)).toBe(to)
})

test('days and titles follow the calendar', () => {
  const late = new Date('2026-01-05T23:30:00Z')
  expect(['Europe/Oslo', 'Pacific/Honolulu', 'Ingen/Steder'].map(zone => calendarToday(zone, late)))
    .toEqual(['2026-01-06', '2026-01-05', '2026-01-05'])
  expect(['2024-02-10', '2026-12-01'].map(calendarMonthEnd)).toEqual(['2024-02-29', '2026-12-31'])
  expect((['day', 'week', 'month'] as const).map(view => calendarTitleFor(view, '2026-01-07')))
    .toEqual(['7. januar 2026', '5.–11. januar 2026', 'januar 2026'])
  expect(calendarTitleFor('week', '2026-01-01')).toBe('29. desember–4. januar 2026')
})

test('an event belongs to each of its days, and to no other', () => {
  const course: CalendarEvent = { uid: 'kurs', start: '2026-01-05T00:00:00', end: '2026-01-07T00:00:00', all_day: true }
  const odd: CalendarEvent = { uid: 'rar', start: '2026-01-07Tx:15', end: '2026-01-07T11:00:00', location: ' Molde ' }
  const events = [course, odd]
  const byDay = calendarEventsByDay(events, { from: '2026-01-06', to: '2026-01-09' })
  expect([...byDay.keys()]).toEqual(['2026-01-06', '2026-01-07'])
  expect(byDay.get('2026-01-07')).toEqual(calendarEventsOnDay(events, '2026-01-07'))
  expect([eventMinuteOfDay(course, 'end'), eventMinuteOfDay(odd, 'end')]).toEqual([0, 660])
  expect([eventTimeText(course), eventTimeText(odd)]).toEqual(['Hele dagen', 'x:15–11:00 · Molde'])
  expect(calendarEventKey({ ...odd, is_occurrence: true })).not.toBe(calendarEventKey(odd))
})

const office = withWorkspace()

async function openCalendar() {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  await eventually(() => expect(chat.getState().companies.length).toBeGreaterThan(0))
  await chat.getState().selectCompany('solbakken')
  const notices = createNoticeStore()
  const store = createCalendarStore(chat, { notices })
  return { chat, notices, store, calendar: store.getState, wire }
}
const fault = (path: string, more: object) => office.workspace.faults.add({ path, times: 1, ...more })

test('the last of many steps wins, and what was never seen counts as unknown, not as free', async () => {
  const { calendar, store } = await openCalendar()
  await calendar().refresh()
  expect(calendarEventsInView(calendar())?.length).toBeGreaterThan(10)
  const first = calendarAnchor(calendar())
  const free: string[] = []
  store.subscribe(state => {
    if (calendarEventsInView(state)?.length === 0) free.push(state.anchor)
  })
  for (const delay of [90, 20, 60]) {
    fault('/events', { delay })
    calendar().step(1)
    expect(calendarEventsInView(calendar())).toBeNull()
  }
  await eventually(() => expect(calendarEventsInView(calendar())?.length).toBeGreaterThan(5))
  await new Promise(resolve => setTimeout(resolve, 100))
  expect([free, Object.keys(calendar().windows).length]).toEqual([[], 2])
  // What was seen before is there at once.
  calendar().setAnchor(first)
  expect(calendarEventsInView(calendar())?.length).toBeGreaterThan(10)
})

test('an answered event stays open when the calendar can not be fetched after it', async () => {
  const { calendar } = await openCalendar()
  await calendar().refresh()
  calendar().open('messe')
  fault('/svar', { status: 409, body: { message: 'Påmeldingen er stengt.' } })
  await calendar().answer('messe', 'tentative')
  expect(calendar()).toMatchObject({ answering: null, notice: { text: 'Påmeldingen er stengt.', tone: 'error' } })

  fault('/api/zelto-calendar/events', { method: 'GET', status: 500 })
  await calendar().answer('messe', 'tentative')
  expect(calendar().notice).toEqual({ text: 'Notert som «kanskje».', tone: 'info' })
  await eventually(() => expect(calendar().error).toBe('Kunne ikke hente kalenderen. Prøv igjen.'))
  const mine = openCalendarEvent(calendar())?.attendees?.find(({ email }) => email === INGRID)
  expect(mine?.partstat).toBe('tentative')
})

test('an answer that comes late names its event', async () => {
  const { calendar, chat, notices } = await openCalendar()
  await calendar().refresh()
  const told = () => notices.getState().notices.map(({ text }) => text)
  const name = calendarEventsInView(calendar())!.find(({ uid }) => uid === 'messe')!.summary
  const answerAndLeave = async (leave: () => unknown) => {
    calendar().open('messe')
    fault('/svar', { status: 500, delay: 20 })
    const answering = calendar().answer('messe', 'declined')
    await leave()
    await answering
  }
  const leave = notices.getState().watch(calendarPlace('solbakken'))
  await answerAndLeave(() => calendar().open('besok'))
  expect([calendar().notice?.text, told()]).toEqual([`${name}: Kunne ikke svare. Prøv igjen.`, []])
  leave()
  // The calendar of another company knows nothing of it.
  notices.getState().watch(calendarPlace('fjordfrakt'))
  await answerAndLeave(() => chat.getState().selectCompany('fjordfrakt'))
  expect([calendar().notice, told()]).toEqual([null, [`${name}: Kunne ikke svare. Prøv igjen.`]])
  await chat.getState().selectCompany('solbakken')
  // An answer to another event takes away nothing of this one.
  await calendar().answer('besok', 'accepted')
  expect(told()).toContain(`${name}: Kunne ikke svare. Prøv igjen.`)
  await calendar().answer('messe', 'declined')
  expect(told()).not.toContain(`${name}: Kunne ikke svare. Prøv igjen.`)
})

test.each<[string, CalendarView, (calendar: CalendarState) => void]>([
  ['that was never left', 'day', () => {}],
  ['that somebody came back to', 'day', ({ step }) => [1, -1].forEach(way => step(way as 1 | -1))],
  ['that was chosen', 'day', ({ setAnchor, today }) => {
    setAnchor('2027-02-09')
    today()
  }],
  ['in a month that somebody came back to', 'month', ({ step }) => [-1, 1].forEach(way => step(way as 1 | -1))],
  ['that was tomorrow when it was opened', 'day', calendar => {
    calendar.step(1)
    vi.setSystemTime('2027-02-18T07:00:00Z')
    void calendar.refresh({ quiet: true })
  }],
])('the view of a today %s is one of the next today in the morning', async (_which, view, look) => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2027-02-17T07:00:00Z') })
  try {
    const { calendar } = await openCalendar()
    await calendar().refresh()
    calendar().setView(view)
    look(calendar())
    vi.setSystemTime('2027-02-19T07:00:00Z')
    await calendar().refresh({ quiet: true })
    calendar().setView('day')
    expect(calendarAnchor(calendar())).toBe('2027-02-19')
    // Another day stays.
    calendar().step(1)
    vi.setSystemTime('2027-02-22T07:00:00Z')
    await calendar().refresh({ quiet: true })
    expect(calendarAnchor(calendar())).toBe('2027-02-20')
  } finally {
    vi.useRealTimers()
  }
})

test('a month whose last week shows today is no month of today', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2027-03-30T07:00:00Z') })
  try {
    const { calendar } = await openCalendar()
    calendar().setView('month')
    const months = ([1, 1, -1, -1, -1] as const).map(way => {
      calendar().step(way)
      return calendarAnchor(calendar())
    })
    expect(months).toEqual(['2027-04-01', '2027-05-01', '2027-04-01', '2027-03-30', '2027-02-01'])
  } finally {
    vi.useRealTimers()
  }
})

test('one odd event hides none of the others', async () => {
  const { calendar } = await openCalendar()
  const good = { uid: 'a', start: '2026-01-05T10:00:00', end: '2026-01-05T11:00:00' }
  const events = [null, { ...good, start: '2026-13-45T10:00:00' }, { ...good, end: null }, good]
  office.workspace.faults.add({ path: '/api/zelto-calendar/events', status: 200, body: { events } })
  await calendar().refresh()
  expect(calendarEventsInView(calendar())).toEqual([good])
})

test('nothing of one company arrives in the calendar of the next', async () => {
  const { calendar, chat } = await openCalendar()
  await calendar().refresh()
  fault('/svar', { delay: 60 })
  const answered = calendar().answer('messe', 'accepted')
  fault('/api/zelto-calendar/events', { method: 'GET', delay: 60 })
  const loaded = calendar().refresh()
  await chat.getState().selectCompany('fjordfrakt')
  expect(calendar()).toMatchObject({ company: 'fjordfrakt', windows: {}, answering: null })
  await Promise.all([answered, loaded])
  expect(calendar()).toMatchObject({ company: 'fjordfrakt', windows: {}, notice: null, error: null })
  await calendar().refresh()
  expect(calendarEventsInView(calendar())?.some(({ uid }) => uid === 'rute-nord')).toBe(true)
})

test('events are made, changed and removed', async () => {
  const { calendar } = await openCalendar()
  await calendar().refresh()
  const day = calendarAnchor(calendar())
  const event = { summary: 'Befaring', start: `${day}T12:00:00`, end: `${day}T13:00:00` }
  const find = () => calendarEventsInView(calendar())?.find(({ summary }) => summary?.startsWith('Befaring'))
  expect(await calendar().save({ ...event, start: 'i dag' })).toBe(false)
  expect(calendar().notice?.tone).toBe('error')
  expect(await calendar().save(event)).toBe(true)
  expect(await calendar().save({ summary: 'Befaring på kaia' }, find()!.uid)).toBe(true)
  expect(find()).toMatchObject({ summary: 'Befaring på kaia', start: event.start })
  expect(await calendar().remove(find()!.uid)).toBe(true)
  expect([find(), calendar().notice?.text]).toEqual([undefined, 'Hendelsen er slettet.'])
})
