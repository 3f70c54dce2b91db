/*
 * Fills the calendars of two example companies with events placed relative to the current week.
 * `add` turns day offsets and hours into a full row on top of `newEvent` and stores it with
 * `writeEvent`, while `invite` builds the attendee lists. The uids are fixed, so writing the
 * sample again replaces these rows and adds no duplicates.
 */
import { calendarAddDays, calendarWeekStart } from '../../../common/calendarDays.ts'
import type { Core, Example } from '../../core/core.ts'
import { newEvent, writeEvent, type Attendee, type EventRow } from './events.ts'

/** The days lie around the first start, so that this week is full. */
export function writeCalendarSample({ clock, db, people }: Core, { email }: Example): void {
  // Every date below is an offset from this day: with the clock on Wednesday 2026-01-07 it is
  // 2026-01-05, and offset 4 is Friday 2026-01-09.
  const monday = calendarWeekStart(clock.iso().slice(0, 10))
  // The first name is the organizer and has accepted whatever `partstat` says; it applies to the
  // rest. `['Jonas', 'Hanne'], 'tentative'` leaves Jonas accepted and Hanne tentative.
  const invite = (names: string[], partstat = 'accepted'): Attendee[] =>
    names.map((name, index) => ({
      email: email(name),
      name: people.find(email(name))?.name ?? name,
      partstat: index === 0 ? 'accepted' : partstat,
      is_organizer: index === 0,
    }))

  /** `day` counts from this week's Monday; `hours` are "10:00-11:30", and all-day events have none. */
  function add(
    company: string,
    uid: string,
    summary: string,
    [day, lastDay = day]: readonly [number, number?],
    hours: string | null,
    more: Partial<Omit<EventRow, 'attendees'>> & { attendees?: Attendee[] } = {},
  ): void {
    // An all-day event gets midnight at both ends. Its last day still counts, because
    // `occurrencesOf` compares days and includes both.
    const [start, end] = hours?.split('-') ?? ['00:00', '00:00']
    // The order of the spreads matters: `more` may override the defaults, such as status or
    // timezone, and attendees come last because the column holds JSON text, not the array in
    // `more`.
    writeEvent(db, {
      ...newEvent(company),
      uid,
      summary,
      start: `${calendarAddDays(monday, day)}T${start}:00`,
      end: `${calendarAddDays(monday, lastDay)}T${end}:00`,
      all_day: hours ? 0 : 1,
      ...more,
      attendees: JSON.stringify(more.attendees ?? []),
    })
  }
  const bakery = add.bind(null, 'solbakken')
  const haulier = add.bind(null, 'fjordfrakt')

  // The series start exactly four weeks before this Monday, thus on a Monday too, so the weekly
  // meeting falls on offsets -28, -21, -14, -7 and 0.
  const [before, until] = [-28, calendarAddDays(monday, 180)]
  bakery('stek-brod', 'Steking: brød', [before], '04:00-05:45', { repeats: 'workdays', until, location: 'Bakeriet' })
  bakery('stek-kaker', 'Steking: kaker', [before], '06:00-07:30', { repeats: 'workdays', until, location: 'Bakeriet' })
  bakery('mandagsmote', 'Mandagsmøte', [before], '10:00-11:00', {
    repeats: 'weekly',
    until,
    location: 'Pauserommet',
    description: 'Ukens bestillinger, vaktlisten og det som ble liggende fra forrige uke.',
    attendees: invite(['Ingrid', 'Jonas', 'Marte', 'Hanne']),
  })
  bakery('kafemaken', 'Besøk fra Kafé Måken', [0], '10:00-11:30', {
    location: 'Butikken',
    description: 'Vilde vil smake på de nye rundstykkene før hun bestiller til sommeren.',
    attendees: invite(['Marte', 'Ingrid']),
  })
  // Offsets 1 to 3 run from Tuesday to Thursday, both included.
  bakery('surdeigskurs', 'Kurs i surdeig', [1, 3], null, {
    location: 'Ålesund',
    attendees: invite(['Jonas', 'Hanne'], 'tentative'),
  })
  bakery('kaffemaskin', 'Service på kaffemaskinen', [2], '09:00-09:15', { location: 'Butikken' })
  // From Monday next week to Friday the week after, so it overlaps the planning day on offset 11.
  bakery('ferie-hanne', 'Ferie: Hanne', [7, 18], null)
  bakery('planleggingsdag', 'Planleggingsdag, stengt', [11], null)
  bakery('messe', 'Bakermesse: planlegging', [3], '13:00-14:00', {
    source: 'imip',
    organizer: 'Bakermessen i Molde',
    location: 'Videomøte',
    description: 'Vi går gjennom plassen på messen og hva dere trenger av strøm.',
    attendees: invite(['Marte', 'Ingrid', 'Jonas'], 'needs-action'),
  })
  // The status here replaces the 'confirmed' that `newEvent` sets.
  bakery('smaking', 'Smaking av nytt mel', [4], '12:00-13:00', {
    source: 'imip',
    organizer: 'Mølla på Toten',
    status: 'cancelled',
    attendees: invite(['Hanne', 'Ingrid', 'Jonas'], 'needs-action'),
  })
  bakery('nattdeig', 'Sette deig til lørdag', [4], '22:00-23:00', { location: 'Bakeriet' })

  // `as const` keeps 'workdays' as a literal type; widened to string it wouldn't fit `repeats`.
  const route = { repeats: 'workdays', until } as const
  haulier('rute-nord', 'Rute nord', [before], '07:00-15:00', { ...route, location: 'Molde – Kristiansund' })
  haulier('rute-sor', 'Rute sør', [before], '08:30-16:00', { ...route, location: 'Molde – Ålesund' })
  haulier('verksted', 'Verksted: bil 4', [1], '09:00-12:00', {
    location: 'Verkstedet',
    attendees: invite(['Ingrid', 'Marte'], 'needs-action'),
  })
  haulier('vinterdekk', 'Dekkskift', [3], '14:00-16:30', { location: 'Verkstedet' })
  // The hours are local to the timezone stored beside them: 11:00 in Helsinki is 10:00 in Norway.
  haulier('helsinki', 'Levering i Helsinki', [2], '11:00-13:00', { timezone: 'Europe/Helsinki', location: 'Helsinki' })
}
