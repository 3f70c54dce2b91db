/*
 * Holds the agents' ready-made content: templates to start from, the wording of schedules, and the
 * examples that fill a larger workspace. For each example a conversation is found or made, the
 * assistant gets its seat, old reports are posted and dated back, and the agent is inserted last.
 */
import { ASSISTANT_EMAIL } from '../../../common/settings.ts'
import type { Core, Example } from '../../core/core.ts'
import { nextTime } from '../../core/norwegianTime.ts'
import { seatNuvra } from './writing.ts'

export const AGENT_TEMPLATES = [
  {
    key: 'overdue',
    name: 'Forfalte fakturaer',
    instruction: 'Si fra om fakturaer som er forfalt.\nTa med kunde, beløp og fakturanummer.',
    schedule: 'weekdays:08:00',
    quiet: true,
  },
  {
    key: 'deliveries',
    name: 'Leveringer i dag',
    instruction: 'Følg med på leveringer som er forsinket.\nTa med hvem som venter, og når bilen kommer.',
    schedule: 'every:30m',
    quiet: true,
  },
  {
    key: 'week',
    name: 'Ukesoppsummering',
    instruction: 'Oppsummer uka for kundene våre.\nTa med nye bestillinger og klager.',
    schedule: 'weekly:0:09:00',
    quiet: false,
  },
]

/**
 * Counted from Monday as 0, as in the weekly schedules.
 */
const WEEKDAYS = ['mandag', 'tirsdag', 'onsdag', 'torsdag', 'fredag', 'lørdag', 'søndag']

/** The workspace's own words for a schedule. */
export function scheduleText(schedule: string): string {
  // For weekly:0:09:00 the kind is weekly and the rest is 0, 09, 00. The last two make the time
  // 09.00 and the first picks the day: "hver mandag kl. 09.00".
  const [kind, ...rest] = schedule.split(':')
  const time = rest.slice(-2).join('.')
  if (kind === 'manual') return 'når du spør'
  if (kind === 'hourly') return 'hver time'
  // Drops the unit at the end: 30m becomes "hvert 30. minutt".
  if (kind === 'every') return `hvert ${rest[0]!.slice(0, -1)}. minutt`
  if (kind === 'weekly') return `hver ${WEEKDAYS[Number(rest[0])]} kl. ${time}`
  // Whatever isn't named above is worded as weekdays, so a new kind of schedule needs its own line
  // before this one.
  return `${kind === 'daily' ? 'hver dag' : 'hver ukedag'} kl. ${time}`
}

type Sample = {
  id: string
  company: string
  owner: string
  name: string
  instruction: string
  schedule: string
  /** An existing conversation in which it writes. */
  writesIn?: string
  /**
   * Oldest first: they are posted in this order and dated by their position.
   */
  reports?: string[]
  shared?: boolean
  isPaused?: boolean
  lastError?: string
}

const SAMPLES: readonly Sample[] = [
  {
    id: 'hotell-utsikten',
    company: 'solbakken',
    owner: 'Ingrid',
    name: 'Hotell Utsikten',
    instruction: 'Si fra når noen skriver om Hotell Utsikten. Ta med hvem det var og hva det gjaldt.',
    schedule: 'daily:08:00',
    reports: [
      'Marte Lien skrev i Fakturaer: «Hotell Utsikten vil ha faktura hver måned.»',
      'Silje Moen skrev i Produksjon: «240 rundstykker til Hotell Utsikten er pakket.»',
    ],
  },
  {
    id: 'melpriser',
    company: 'solbakken',
    owner: 'Ingrid',
    name: 'Melpriser',
    instruction: 'Følg med på prisen på hvetemel hos leverandørene våre.',
    schedule: 'weekly:0:09:00',
    isPaused: true,
    lastError: 'Fikk ikke lest prislisten til Nordmøre Mølle.',
  },
  {
    id: 'kundeklager',
    company: 'solbakken',
    owner: 'Marte',
    name: 'Kundeklager',
    instruction: 'Si fra når en kunde klager på brødet eller på leveringen.',
    schedule: 'hourly',
    shared: true,
  },
  {
    id: 'fergetider',
    company: 'fjordfrakt',
    owner: 'Tariq',
    name: 'Fergetider',
    instruction: 'Si fra når en ferge er innstilt eller forsinket.',
    schedule: 'every:30m',
    writesIn: 'Ruter i dag',
  },
]

const DAY_MS = 86_400_000

/** Small workspaces have none, so that their lists stay short. */
export function sampleAgents(core: Core, { conversation, email, size }: Example): void {
  const { clock, conversations, db, events, messages } = core
  if (size === 'small') return
  for (const agent of SAMPLES) {
    const owner = email(agent.owner)
    // A thread outlives its agent, also when the examples are written anew.
    const known = conversation(agent.writesIn ?? agent.name)
    const id = known?.id ?? conversations.create(owner, { company: agent.company, kind: 'group', title: agent.name, members: [] }).id
    const place = conversations.find(id)!
    // Has to come before the posts below, since the assistant must be a member to write in a
    // group.
    seatNuvra(core, place)
    for (const [index, body] of (agent.reports ?? []).entries()) {
      // The token is built from the agent's id and the position, so it is the same each time the
      // examples are written.
      const { message_seq: seq } = messages.post(ASSISTANT_EMAIL, place.company, id, {
        body, clientToken: `example-agent-${agent.id}-${index}`,
      })
      // The thread may still hold this row from an earlier round, and the pair of conversation and
      // number is the primary key.
      db.run('INSERT OR IGNORE INTO agent_reports (conversation_id, seq, agent) VALUES (?, ?, ?)', id, seq, agent.id)
      // Two days apart, the last one two days ago: of two reports the first is dated four days
      // back, the second two.
      const at = clock.iso(clock.now() - (agent.reports!.length - index) * 2 * DAY_MS)
      db.run('UPDATE messages SET created_at = ? WHERE conversation_id = ? AND seq = ?', at, id, seq)
      // Marks the report read for every member, and never moves anyone back.
      db.run('UPDATE members SET last_read_seq = ? WHERE conversation_id = ? AND last_read_seq < ?', seq, id, seq)
    }
    // The ids are fixed and this is a plain INSERT, so earlier example rows must be gone by now.
    // Reading the newest event after the posts keeps the examples from being news, and a paused
    // agent gets no next_at.
    db.run(
      `INSERT INTO agents (id, company, owner, name, status, instruction, schedule, quiet, conversation_id, own_thread, shared,
         last_error, next_at, seen_event) VALUES (?, ?, ?, ?, ?, ?, ?, 1, ?, ?, ?, ?, ?, ?)`,
      agent.id, agent.company, owner, agent.name, agent.isPaused ? 'paused' : 'active', agent.instruction, agent.schedule,
      id, !agent.writesIn, agent.shared === true, agent.lastError, agent.isPaused ? null : nextTime(agent.schedule, clock.now()),
      events.newest(),
    )
  }
}
