/*
 * Fills the workspace with example channels that report by themselves. For each example,
 * openConversation finds or creates the conversation with its old reports, then sampleAutomations
 * adds the row that makes it a reporting channel, and a report channel also gets a short history
 * of runs. Messages and runs are dated by `morning`, which counts working days back from the
 * clock, so they look recent whenever they are made.
 */
import { ASSISTANT_EMAIL } from '../../../common/settings.ts'
import { calendarAddDays, calendarWeekday } from '../../../common/calendarDays.ts'
import type { Core } from '../../core/core.ts'
import type { NewMessage } from '../../core/messages.ts'
import { dayIn, timeIn, TIMEZONE } from '../../core/norwegianTime.ts'
import { email } from '../../sample/people.ts'
import { addRun, BRIEF_SETTINGS, nextBrief } from './brief.ts'
import type { ChannelKind } from './channels.ts'
import { GROWTH_SETTINGS } from './growth.ts'
import { NOTICE_SETTINGS } from './notices.ts'
import { firstValues, type Values } from './settings.ts'

/**
 * An example of kind `report` must have settings, since nextBrief reads `enabled` from them.
 * `members` are names that `email` turns into addresses.
 */
type Example = {
  company: string
  title: string
  topic: string
  /** The first one owns the channel. */
  members: string[]
  kind: ChannelKind
  label: string
  settings: Values | null
  /** What was reported on the last working days, the newest last. */
  reports: (NewMessage & { body: string })[]
}

/**
 * firstValues is called once, when the module loads, and each channel stores its own JSON copy.
 * Later changes to the first values don't reach channels that exist.
 */
const examples: readonly Example[] = [
  {
    company: 'solbakken',
    title: 'Varsler fra driften',
    topic: 'Når noe stopper, og når det går igjen',
    members: ['Jonas', 'Ingrid', 'Piotr'],
    kind: 'notices',
    label: 'Plattformvarsler',
    settings: firstValues(NOTICE_SETTINGS),
    reports: [
      { body: '⚠️ Produksjon: bestillinger fra nettbutikken tar over 20 sekunder.' },
      { body: '✅ Produksjon: nettbutikken svarer som normalt igjen.' },
      { body: '⚠️ Test: kassene i butikken får ikke nye priser.' },
    ],
  },
  {
    company: 'solbakken',
    title: 'Kundevekst',
    topic: 'Hvem bestiller mer, mindre eller ingenting?',
    members: ['Åse', 'Ingrid', 'Hanne', 'Jonas'],
    kind: 'growth',
    label: 'Kundevekst',
    settings: firstValues(GROWTH_SETTINGS),
    reports: [
      {
        body: 'Hotell Utsikten bestiller 34 % mer enn i forrige måned.',
        card: {
          fallback: 'Hotell Utsikten bestiller 34 % mer enn i forrige måned.',
          blocks: [
            { type: 'heading', eyebrow: 'Bestiller mer', badge: '+34 %', badgeTone: 'ok', title: 'Hotell Utsikten' },
            { type: 'text', text: 'De bestiller for 18 400 kr mer enn i forrige måned, mest frokostbrød.' },
            { type: 'actions', items: [{ kind: 'settings', title: 'Velg hva som kommer hit', screen: 'client-growth' }] },
          ],
        },
      },
    ],
  },
  {
    company: 'fjordfrakt',
    title: 'Kundevekst Fjordfrakt',
    topic: 'Hvem sender mer, og hvem har sluttet?',
    members: ['Ingrid', 'Tariq', 'Sofie'],
    kind: 'growth',
    label: 'Kundevekst',
    settings: null,
    reports: [{ body: 'Ingen nye signaler denne uka.' }],
  },
  {
    company: 'fjordfrakt',
    title: 'Morgenbrief',
    topic: 'Det viktigste før første bil går',
    members: ['Tariq', 'Ingrid', 'Sofie', 'Kjell'],
    kind: 'report',
    label: 'Morgenbrief',
    settings: firstValues(BRIEF_SETTINGS),
    reports: [
      { body: '☀️ God morgen! Dette har skjedd siden sist.\n\nTurer: 2\n• Bil 4 går til Molde.\n• Bil 9 henter på kaia kl. 8.' },
      {
        body: '☀️ God morgen! Dette har skjedd siden sist.\n\nForsinkelser: 1\n• Fergen kl. 7 var innstilt.',
        card: {
          fallback: 'Én forsinkelse siden sist.',
          blocks: [
            { type: 'heading', eyebrow: 'Morgenbrief', title: 'Én forsinkelse siden sist' },
            { type: 'bullets', items: ['Fergen kl. 7 var innstilt.', 'Ingen kunder venter på svar.'] },
            { type: 'actions', items: [{ kind: 'settings', title: 'Rapportinnstillinger', screen: 'cs-report' }] },
          ],
        },
      },
    ],
  },
]

/** The example channels that report by themselves. Conversations that are there already stay. */
export function sampleAutomations(core: Core): void {
  for (const example of examples) {
    // The id of a conversation that was there already comes back too. The INSERT below is a plain
    // one and conversation_id is the primary key, so that conversation must not have a row yet.
    const id = openConversation(core, example)
    const { kind, label, settings } = example
    core.db.run(
      `INSERT INTO reporting_channels (conversation_id, kind, label, settings, updated_by, next_run_at)
       VALUES (?, ?, ?, ?, ?, ?)`,
      id,
      kind,
      label,
      settings && JSON.stringify(settings),
      settings && email(example.members[0]!),
      kind === 'report' ? nextBrief(core, settings!) : null,
    )
    if (kind === 'report') addRuns(core, id)
  }
}

/** Seven o'clock on a working day before today; 1 is the last one. */
function morning({ clock }: Core, back: number): number {
  let day = dayIn(TIMEZONE, clock.now())
  // Only Monday to Friday (0 to 4) use up `left`. From a Wednesday, 4 back passes Tuesday, Monday
  // and Friday and stops at Thursday; from a Monday, 1 back skips the weekend and gives Friday.
  for (let left = back; left > 0; ) {
    day = calendarAddDays(day, -1)
    if (calendarWeekday(day) < 5) left -= 1
  }
  return timeIn(TIMEZONE, `${day}T07:00`)
}

/**
 * One run for each of the last four working days, oldest first, with the statuses posted, quiet
 * and failed among them. None is from today, so they don't keep runBrief from posting today's
 * brief.
 */
function addRuns(core: Core, id: string): void {
  const at = (back: number) => core.clock.iso(morning(core, back))
  addRun(core, id, { at: at(4), status: 'posted' })
  addRun(core, id, { at: at(3), status: 'quiet' })
  addRun(core, id, { at: at(2), status: 'failed', error: 'Fikk ikke lest samtalene i tide', complete: false })
  addRun(core, id, { at: at(1), status: 'posted', own_time_unknown: 2 })
}

function openConversation(core: Core, { company, members, reports, title, topic }: Example): string {
  const { clock, conversations, db, messages } = core
  const known = db.get<{ id: string }>('SELECT id FROM conversations WHERE company = ? AND title = ?', company, title)
  if (known) return known.id
  const people = members.map(email)
  const { id } = conversations.create(people[0]!, { company, kind: 'channel', title, topic, members: people })
  // Whoever reports has to be there.
  conversations.addMembers(conversations.find(id)!, [ASSISTANT_EMAIL])
  // The role is set outright because writeBrief goes by it: a conversation whose newest message is
  // from a guest is listed as a waiting customer.
  db.run(`UPDATE members SET role = 'member' WHERE conversation_id = ? AND email = ?`, id, ASSISTANT_EMAIL)
  reports.forEach((message, index) => {
    const { message_seq } = messages.post(ASSISTANT_EMAIL, company, id, message)
    // The post comes first because it gives the seq by which the row is found. Three reports land
    // 3, 2 and 1 working days back, so the newest is last both by seq and by date.
    const at = clock.iso(morning(core, reports.length - index))
    db.run('UPDATE messages SET created_at = ? WHERE conversation_id = ? AND seq = ?', at, id, message_seq)
  })
  // Marks the reports as read for all members. The number of reports stands for the last seq,
  // which relies on them being numbered from 1 without gaps.
  db.run('UPDATE members SET last_read_seq = ? WHERE conversation_id = ?', reports.length, id)
  return id
}
