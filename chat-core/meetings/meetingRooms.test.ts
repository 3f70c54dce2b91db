/*
 * Drives the meeting day store, the meetings store and `planMeeting` through a workspace that
 * answers inside the test, and checks the pure helpers for start times and agenda texts without
 * it. A test signs somebody in, builds its stores over that one chat store, and then cuts, delays
 * or refuses answers with `faults`, or holds one back with a wire. What counts is what ends up in
 * the conversation, in the table of booked events and in the store's state. Several tests start
 * requests without waiting for them, since the order in which the answers come is what they are
 * about.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AgendaEvent } from '../api/meetingCalendar.ts'
import type { ConversationRef } from '../api/types.ts'
import type { ChatStore } from '../chat/chatStore.ts'
import { createWire, INGRID, JONAS } from '../chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { openDevice } from '../secure/testing/device.ts'
import { agendaJoinTarget, agendaTimeText, agendaWhenText } from './agenda.ts'
import { chosenMeetingRoom, createMeetingDayStore } from './meetingDayStore.ts'
import { createMeetingsStore } from './meetingsStore.ts'
import { planMeeting } from './planning.ts'
import { quickStartTimes } from './startTimes.ts'

const MARTE = 'marte.lien@solbakken.example'
const office = withWorkspace()

// The expected texts are times on a clock in Oslo, and a date written without an offset is read in
// the zone of the process. Elsewhere 13:00 UTC would not come out as 14:00.
beforeEach(() => void vi.stubEnv('TZ', 'Europe/Oslo'))
afterEach(() => void vi.unstubAllEnvs())

// Each row gives a local time and the labels offered then. The first choice is the next quarter of
// an hour, and a time that has just begun is past: 13:40:20 gives 13:45, but 13:45:00 gives 14:00.
// There the separate choice of 14:00 today drops out, because the first one already names it. At
// 23:50 the first choice lies on the next day.
test.each([
  ['2027-01-05T13:40:20', ['Straks · 13:45', 'Om en time · 14:45', 'I dag 14:00', 'I morgen 09:00']],
  ['2027-01-05T13:45:00', ['Straks · 14:00', 'Om en time · 15:00', 'I morgen 09:00']],
  ['2027-01-05T10:59:30', ['Straks · 11:00', 'Om en time · 12:00', 'I dag 14:00', 'I morgen 09:00']],
  ['2026-12-31T23:50:00', ['Straks · 00:00', 'Om en time · 01:00', 'I morgen 09:00']],
  // The clocks are put forward at two, and back at three.
  ['2027-03-28T01:50:00', ['Straks · 03:00', 'Om en time · 04:00', 'I dag 14:00', 'I morgen 09:00']],
  ['2027-10-31T01:50:00', ['Straks · 02:00', 'Om en time · 02:00', 'I dag 14:00', 'I morgen 09:00']],
])('at %s a meeting may begin at the times that its choices name', (now, labels) => {
  const choices = quickStartTimes(new Date(now))
  expect(choices.map(choice => choice.label)).toEqual(labels)
  // At most a quarter of an hour, 900 000 ms, lies between now and the first choice.
  expect(choices[0]!.at.getTime() - Date.parse(now)).toBeLessThanOrEqual(900_000)
  // An hour of real time, not of the clock face. In the October row both labels say 02:00, yet the
  // second is 3 600 000 ms after the first.
  expect(choices[1]!.at.getTime() - choices[0]!.at.getTime()).toBe(3_600_000)
})

test('a choice is known again while the clock goes on, and gone with its time', () => {
  const keys = (now: string) => quickStartTimes(new Date(now)).map(({ key }) => key)
  const [soon, inAnHour, today, tomorrow] = keys('2027-01-05T13:44:00')
  // A key stands for the choice and not for its time: a minute later the first one means 14:00
  // instead of 13:45 and is still the same choice. The key for 14:00 today is gone, as that time
  // is now the first choice.
  expect(keys('2027-01-05T13:45:00')).toEqual([soon, inAnHour, tomorrow])
  expect(keys('2027-01-06T00:01:00')).not.toContain(tomorrow)
  expect(today).not.toBe(tomorrow)
  // Handing over the chosen key keeps that choice in the list after midnight, when the new
  // tomorrow has a key of its own. Its label follows the calendar, so tomorrow has become today.
  const afterMidnight = quickStartTimes(new Date('2027-01-06T00:01:00'), tomorrow)
  expect(afterMidnight.find(({ key }) => key === tomorrow)?.label).toBe('I dag 09:00')
  // At 09:00 sharp its time has come, and even the chosen key brings it back no more.
  expect(quickStartTimes(new Date('2027-01-06T09:00:00'), tomorrow).map(({ key }) => key)).not.toContain(tomorrow)
})

test('an event says when it is, and leads only where there is something', () => {
  const event = (about: Partial<AgendaEvent>): AgendaEvent =>
    ({ event_id: '1', start: '2027-01-05T13:00:00Z', end: '2027-01-05T14:30:00Z', ...about })
  const texts = (about: Partial<AgendaEvent>) => [agendaTimeText(event(about)), agendaWhenText(event(about))]
  expect(texts({ live: true, starts_in_min: 0 })).toEqual(['14:00–15:30', 'Nå'])
  expect(texts({ starts_in_min: 0 })[1]).toBe('Straks')
  // Sixty minutes is the last distance told in minutes; from 61 the clock time is shown. An event
  // without an end shows its start alone, and a start that can't be read gives empty texts instead
  // of an error.
  expect(texts({ starts_in_min: 60 })[1]).toBe('om 60 min')
  expect(texts({ starts_in_min: 61, end: null })).toEqual(['14:00', '14:00'])
  expect(texts({ start: 'snart' })).toEqual(['', ''])
  expect(texts({ all_day: true })[1]).toBe('Hele dagen')
  // A join entry of our own kind without a code leads nowhere, so there is no target to offer.
  expect(agendaJoinTarget(event({ join: { kind: 'nuvra' } }))).toBeNull()
  expect(agendaJoinTarget(event({ join: { kind: 'meet', url: 'https://a.example' } }))).toMatchObject({ kind: 'meet' })
})

const refOf = (chat: ChatStore, title: string): ConversationRef =>
  chat.getState().conversations.find(row => row.display_title === title || row.title === title)!.conversation_id

/**
 * Taken from the real clock, so that a booking lies ahead of the time at which the test runs.
 */
const soon = () => quickStartTimes(new Date())[0]!.at

test('a group meets in its own company and in a real room, and hears of it once, also when the line is bad', async () => {
  const wire = createWire(office.workspace, MARTE)
  const chat = await office.signIn(MARTE, { fetch: wire.fetch })
  chat.getState().selectCompany('solbakken')
  const meetingDay = createMeetingDayStore(chat)
  const stores = { chat, meetingDay, notices: createNoticeStore() }
  // The calendar of this company is connected before the rooms are fetched. `refresh` names the
  // company, because another one is open in the chat.
  const { connect_url: url } = await connectPage(chat)
  await office.workspace.fetch(new Request(url, { method: 'POST' }))
  await meetingDay.getState().refresh('fjordfrakt')
  expect(chosenMeetingRoom(meetingDay.getState())?.display_name).toBe('Kaia')

  const ref = refOf(chat, 'Levering til bakeriet')
  // 299 characters with both kinds of quotation marks in them. The notice has to carry the title
  // whole, and its link has to stay at the end, where the pattern below looks for it.
  const title = `«Priser» og "ruter" ${'uke etter uke '.repeat(20)}`.trim()
  const plan = { title, start: soon(), durationMin: 30, mode: 'nuvra' } as const
  // The message arrives but its answer is lost, so it stays in the outbox and is sent a second
  // time. One notice in the thread shows that the repeat was recognized as the same message.
  office.workspace.faults.add({ path: '/messages', method: 'POST', cut: true, times: 1 })
  await planMeeting(stores, ref, plan)
  await eventually(() => expect(chat.getState().pending).toHaveLength(1))
  await chat.getState().flushOutbox()
  await eventually(() => expect(chat.getState().pending).toEqual([]))
  await chat.getState().openConversation(ref)
  const notices = chat.getState().thread!.messages.map(({ body }) => body ?? '').filter(body => body.startsWith('📅'))
  expect(notices).toHaveLength(1)
  expect(notices[0]).toContain(`«${title}»`)
  const code = /bli med her: https:\S+\/mote\/(\w+)$/.exec(notices[0]!)![1]!

  // Whatever company is open.
  const tariq = await office.signIn('tariq.hussain@fjordfrakt.example')
  expect(await createMeetingsStore(tariq).getState().join(code)).toBe(true)
  const rooms = office.workspace.core.db.all('SELECT company, calendar_id FROM meeting_events')
  // One row, so the room was booked once, and in the company of the group although the other one
  // was open when it was planned.
  expect(rooms).toEqual([{ company: 'fjordfrakt', calendar_id: 'fjordfrakt-kaia' }])

  // The same plan again is a new booking, and it meets the one that already holds the room.
  await expect(planMeeting(stores, ref, plan)).rejects.toThrow(/^Rommet er opptatt til \d\d:\d\d\.$/)
})

test('a group hears of a booking whose answer got lost, if there is a room to look into', async () => {
  const chat = await office.signIn(INGRID)
  const meetingDay = createMeetingDayStore(chat)
  const stores = { chat, meetingDay, notices: createNoticeStore() }
  const ref = refOf(chat, 'Fredagskake')
  const told = async () => {
    // The outbox has to be empty before the messages are counted, or a notice on its way would
    // pass for one that was never written.
    await eventually(() => expect(chat.getState().pending).toEqual([]))
    await chat.getState().openConversation(ref)
    return chat.getState().thread!.messages.filter(({ body }) => /^📅.+ bli med her: /.test(body ?? '')).length
  }
  const plan = { title: 'Kake', start: new Date(soon().getTime() + 30 * 86_400_000), durationMin: 30, mode: 'nuvra' } as const
  const { faults } = office.workspace
  faults.add({ path: '/calendar/events', cut: true, times: 1 })
  // No room is known, so nobody can look.
  await expect(planMeeting(stores, ref, plan)).rejects.toThrow('Møtet kan være booket likevel')
  expect(await told()).toBe(0)

  await meetingDay.getState().refresh('solbakken')
  // Two hours later, so that the first booking, which may well stand, isn't in the way of this
  // one.
  const later = { ...plan, start: new Date(plan.start.getTime() + 7_200_000) }
  faults.add({ path: '/calendar/events', cut: true, times: 1 })
  // Now `book` can compare the day before and after: it finds a new event with this title and
  // start, and goes on as if the answer had come.
  await planMeeting(stores, ref, later)
  expect(await told()).toBe(1)
  // Somebody else's meeting of that name is no answer.
  faults.add({ path: '/calendar/events', status: 503, times: 1 })
  // The meeting from the step before has the same title and start, but it was there before this
  // attempt. `newIn` leaves it out, so the outcome stays unknown and is told as such.
  await expect(planMeeting(stores, ref, later)).rejects.toThrow('Møtet kan være booket likevel')
})

async function connectPage(chat: ChatStore) {
  const query = { company: 'fjordfrakt' }
  return chat.getState().client.get<{ connect_url: string }>('/api/mote/calendar/status', { query })
}

test('a secure group hears of its meeting encrypted, and one without a meeting of ours gets no link', async () => {
  const device = await openDevice(office.workspace, INGRID)
  await openDevice(office.workspace, JONAS)
  const posted: string[] = []
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, {
    secure: device.store.getState().engine,
    fetch: async (url, init) => {
      if (init.method === 'POST' && url.includes('/messages')) posted.push(String(init.body))
      return wire.fetch(url, init)
    },
  })
  const stores = { chat, meetingDay: createMeetingDayStore(chat), notices: createNoticeStore() }
  const plan = { title: 'Lønn', start: soon(), durationMin: 15, mode: 'none' } as const
  await planMeeting(stores, refOf(chat, 'Lønnssamtaler'), plan)
  // One after the other, so that the first body posted belongs to the secure group and the second
  // to the open one.
  await planMeeting(stores, refOf(chat, 'Fredagskake'), plan)
  await eventually(() => expect(posted).toHaveLength(2))
  expect(posted[0]).toContain('ciphertext')
  expect(posted[0]).not.toContain('Lønn')
  expect(posted[1]).toContain('📅 Møte booket: «Lønn»')
  expect(posted[1]).not.toContain('bli med')
})

test('whoever books from abroad tells the others the time in Norway', async () => {
  const chat = await office.signIn(INGRID)
  const stores = { chat, meetingDay: createMeetingDayStore(chat), notices: createNoticeStore() }
  const ref = refOf(chat, 'Fredagskake')
  const start = soon()
  start.setUTCDate(start.getUTCDate() + 1)
  // 22:30 UTC is 23:30 in Norway in winter and 00:30 in summer, hence the two hours in the
  // patterns. The day is moved on first, so that the start is never past.
  start.setUTCHours(22, 30)
  const told = async (title: string) => {
    await planMeeting(stores, ref, { title, start, durationMin: 15, mode: 'none' })
    await eventually(() => expect(chat.getState().pending).toEqual([]))
    await chat.getState().openConversation(ref)
    return chat.getState().thread!.messages.findLast(({ body }) => body?.includes(title))!.body
  }
  vi.stubEnv('TZ', 'America/Los_Angeles')
  const abroad = await told('Langt borte')
  vi.stubEnv('TZ', 'Europe/Oslo')
  const atHome = await told('Her hjemme')
  vi.unstubAllEnvs()
  expect(abroad).toMatch(/dag kl\. (?:23|00):30 norsk tid$/)
  expect(atHome).toMatch(/dag kl\. (?:23|00):30$/)
})

test('a day counts only for the room and the company that are still chosen', async () => {
  const chat = await office.signIn(INGRID)
  chat.getState().selectCompany('solbakken')
  const [meetingDay, meetings] = [createMeetingDayStore(chat), createMeetingsStore(chat)]
  // Both work without their store in front, since they reach the state through `get` and `set`.
  const { refresh, select } = meetingDay.getState()
  await refresh()
  expect(meetingDay.getState()).toMatchObject({ calendarId: 'bakstua', loading: false })
  const summaries = () => meetingDay.getState().events.map(event => event.summary)
  expect(summaries()).toContain('Skiftmøte')

  office.workspace.faults.add({ path: '/agenda', query: 'calendar=bakstua', delay: 80, times: 1 })
  // The first answer comes 80 ms late, after the second room was chosen. By then `agendas` has
  // counted on, so its turn no longer matches and its events are dropped.
  await Promise.all([select('bakstua'), select('kontoret')])
  expect(meetingDay.getState()).toMatchObject({ calendarId: 'kontoret', events: [], loading: false })
  await refresh()
  // The chosen room outlives a refresh as long as it is among the rooms that come back.
  expect(meetingDay.getState().calendarId).toBe('kontoret')

  // After midnight today is another day.
  await select('bakstua')
  expect(summaries()).toContain('Skiftmøte')
  // One day in milliseconds. No day was ever chosen, so `chosenDay` is null and the next fetch
  // asks for whatever today is by then.
  office.workspace.core.clock.advance(86_400_000)
  const { day } = meetingDay.getState()
  await refresh()
  expect(meetingDay.getState().day! > day!).toBe(true)

  office.workspace.faults.add({ path: '/mote/rooms', query: 'company=solbakken', delay: 80, times: 1 })
  office.workspace.faults.add({ path: '/agenda', delay: 80, times: 1 })
  const late = [meetings.getState().refresh(), refresh()]
  await vi.waitFor(() => expect(meetingDay.getState().loading).toBe(true))
  chat.getState().selectCompany('fjordfrakt')
  // This holds at once, before any late answer: the change of company empties the store.
  expect(meetingDay.getState()).toMatchObject({ rooms: [], calendarId: null, events: [] })
  // Late answers for the old company and fresh ones for the new arrive mixed. Whatever the order,
  // the old ones must not write into the state.
  await Promise.all([...late, meetings.getState().refresh(), refresh()])
  expect(meetings.getState().rooms.map(room => room.title)).toEqual(['Ruter neste uke', 'Vinterdekk'])
  expect(meetingDay.getState()).toMatchObject({ status: { connected: false }, events: [], loading: false })
})

test('a new meeting stays in the list when an answer from before it comes late, or none', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const meetings = createMeetingsStore(chat)
  const listLate = await wire.hold('/mote/rooms', meetings.getState().refresh)
  await meetings.getState().create({ title: 'Ukeplan' })
  // This list was made before the meeting existed. Taken as it is, it would wipe out the new
  // entry.
  await listLate()
  const listed = { loading: false, rooms: expect.arrayContaining([expect.objectContaining({ title: 'Ukeplan' })]) }
  expect(meetings.getState()).toMatchObject({ ...listed, failed: false })

  office.workspace.faults.add({ path: '/mote/rooms', status: 503, times: 1 })
  await meetings.getState().refresh()
  // A refused fetch marks the list as failed but keeps its rooms, and the next good answer clears
  // both the mark and the text.
  expect(meetings.getState()).toMatchObject({ ...listed, failed: true, error: 'kunne ikke hente møtene' })
  await meetings.getState().refresh()
  expect(meetings.getState()).toMatchObject({ ...listed, failed: false, error: null })
})
