/**
 * Agents share the steps of a plan: whoever claims one holds it for a while, and gives it up by itself when nothing more
 * is heard. Each rule answers a new document; nothing is saved here.
 */
import { minutesAfter, normalizeActivity, normalizeActivityEvent, normalizeAgent, USUAL_LEASE } from './agents.ts'
import { checkText, conflict, fail, isGiven, present } from './fields.ts'
import type { ActivityEvent, AgentRef, ArtifactDocument, ArtifactTask, StepAssignment, TaskStatus } from './types.ts'

/**
 * Nothing removes an assignment when its time runs out. It stays in the document and reads as
 * `expired`, so whoever looks at one must compare times before taking the step as held.
 */
export type LeaseState = 'free' | 'held' | 'expired'

export function leaseState(assignment: StepAssignment | undefined, now = new Date()): LeaseState {
  if (!assignment) return 'free'
  // The comparison is strict: a lease until 10:45:00 is already `expired` at exactly 10:45:00. A
  // time that can't be parsed gives NaN, which is never greater, so it counts as expired too.
  return Date.parse(assignment.lease_until) > now.getTime() ? 'held' : 'expired'
}

/** `agent` is an id or a whole `AgentRef`, as outside writers give it. */
type StepAction = { step: string; agent: unknown; note?: string; lease_minutes?: unknown; at?: Date }

/**
 * Claiming, renewing and taking over are one operation. `steal` lifts both refusals, the one for a
 * lease that still runs and the one for a finished step.
 */
export function claimStep(
  document: ArtifactDocument,
  { step: id, agent: by, note, lease_minutes: lease, steal = false, at = new Date() }: StepAction & { steal?: boolean },
): ArtifactDocument {
  const step = findStep(document, id)
  const agent = normalizeAgent(by)
  const minutes = leaseMinutes(lease)
  const { assignment } = step
  const state = leaseState(assignment, at)
  // Only another agent's id counts as displaced. The holder who claims again renews its own lease,
  // even an expired one, and that is no handover.
  const displaced = assignment && assignment.agent.id !== agent.id ? assignment.agent : undefined
  if (displaced && state === 'held' && !steal) {
    const { claimed_at: since, lease_until: until } = assignment!
    throw conflict(
      `«${step.title}» holdes av ${displaced.id} siden ${clockOf(since)} (festet varer til ${clockOf(until)}).`,
      { code: 'held' as const, holder: displaced, step: id, lease_until: until },
    )
  }
  if (step.status === 'done' && !steal) {
    throw conflict(`«${step.title}» er allerede fullført.`, { code: 'done' as const, step: id })
  }
  const now = at.toISOString()
  const said = checkText(note, 'assignment.note', 300).trim()
  // Say a1 is displaced after its lease ran out and the note is «Fortsetter»: the log gets
  // «Overtok fra a1 (festet var utløpt). Fortsetter», while the assignment keeps «Fortsetter»
  // alone.
  const takenOver = displaced
    && `Overtok fra ${displaced.id} (${state === 'held' ? 'overstyrt' : 'festet var utløpt'}).`
  return withStep(
    document,
    {
      ...step,
      status: step.status === 'todo' || step.status === 'blocked' ? 'doing' : step.status,
      assignment: {
        agent,
        claimed_at: assignment && !displaced ? assignment.claimed_at : now,
        lease_until: minutesAfter(now, minutes),
        ...present({ note: said }),
      },
    },
    { event: displaced ? 'handover' : 'claimed', agent, note: [takenOver, said].filter(Boolean).join(' ') },
    at,
  )
}

/**
 * Without an `agent` no ownership is compared, and the event is logged in the holder's name. An
 * agent other than the holder needs `force`, even when the lease has expired.
 */
export function releaseStep(
  document: ArtifactDocument,
  { step: id, agent: by, note, force = false, at = new Date() }:
    Partial<StepAction> & { step: string; force?: boolean },
): ArtifactDocument {
  // Taking `assignment` out here is what frees the step: the rest is saved without it.
  const { assignment, ...step } = findStep(document, id)
  const agent = isGiven(by) ? normalizeAgent(by) : undefined
  if (!assignment) throw conflict(`«${step.title}» holdes ikke av noen.`, { code: 'free' as const, step: id })
  const holder = assignment.agent
  const byOther = agent !== undefined && agent.id !== holder.id
  if (byOther && !force) {
    throw conflict(`«${step.title}» holdes av ${holder.id}, ikke av deg.`, { code: 'held' as const, holder, step: id })
  }
  return withStep(
    document,
    { ...step, status: step.status === 'doing' ? 'todo' : step.status },
    { event: 'released', agent: agent ?? holder, note: note || (byOther ? `Frigjort fra ${holder.id}.` : '') },
    at,
  )
}

/** A report by the holder renews the lease. `status` is checked already. */
export function progressStep(
  document: ArtifactDocument,
  { step: id, agent: by, note, status, detail, lease_minutes: lease, at = new Date() }:
    StepAction & { status?: TaskStatus; detail?: string },
): ArtifactDocument {
  const { assignment, ...step } = findStep(document, id)
  const agent = normalizeAgent(by)
  const isHolder = assignment?.agent.id === agent.id
  // A running lease guards the status alone. Another agent may still add a note or a detail, which
  // leaves the holder's assignment as it is.
  if (status && !isHolder && leaseState(assignment, at) === 'held') {
    const holder = assignment!.agent
    throw conflict(
      `«${step.title}» holdes av ${holder.id}; ta det over med claim --steal før du endrer status.`,
      { code: 'held' as const, holder, step: id },
    )
  }
  // Read for every reporter, so a value out of range fails the report even when there is no lease
  // to renew.
  const minutes = leaseMinutes(lease)
  // An empty detail counts as given and clears the old one, while an empty note counts as none.
  const hasDetail = detail !== undefined && detail !== null
  if (!note && !status && !hasDetail) fail('Oppgi en note, en status eller en detail.')
  // A finished or blocked step loses its assignment whoever reports it, because the assignment was
  // taken out above and is put back only while the lease goes on.
  const endsLease = status === 'done' || status === 'blocked'
  // The new end is counted from the report, not from the old end: 30 minutes reported at 10:40
  // give 11:10, even if the lease ran to 11:30.
  const renewed = assignment && isHolder
    ? { ...assignment, lease_until: minutesAfter(at.toISOString(), minutes) }
    : assignment
  return withStep(
    document,
    {
      ...step,
      ...(status && { status }),
      ...(hasDetail && { detail: String(detail) }),
      ...(renewed && !endsLease && { assignment: renewed }),
    },
    { event: eventOf(status), agent, note: note || (status ? `Status: ${status}.` : '') },
    at,
  )
}

function eventOf(status: TaskStatus | undefined): ActivityEvent['event'] {
  switch (status) {
    case undefined:
      return 'progress'
    case 'done':
      return 'finished'
    case 'blocked':
      return 'blocked'
    default:
      return 'status'
  }
}

/** The first step that waits for somebody. */
export const nextFreeStep = (
  { tasks }: ArtifactDocument,
  { now = new Date(), skip = [] }: { now?: Date; skip?: readonly string[] } = {},
): ArtifactTask | null =>
  tasks.find(task =>
    task.status === 'todo' && leaseState(task.assignment, now) !== 'held' && !skip.includes(task.id)) ?? null

function findStep({ tasks }: ArtifactDocument, id: string): ArtifactTask {
  const step = tasks.find(task => task.id === id)
  if (step) return step
  const known = tasks.length > 0 ? ` Stegene på siden er: ${tasks.map(task => task.id).join(', ')}.` : ''
  return fail(`Ukjent steg: «${id}».${known}`)
}

function leaseMinutes(value: unknown): number {
  const minutes = value === undefined || value === null ? USUAL_LEASE : Number(value)
  // Written as a negated range so that NaN fails as well: «abc» is refused, while «30» passes as
  // 30.
  if (!(minutes >= 1 && minutes <= 720)) fail('lease_minutes må være mellom 1 og 720.')
  return minutes
}

/** "10:45", as the stored UTC time has it. */
const clockOf = (time: string) => time.slice(11, 16)

/**
 * Claiming, releasing and reporting all end here. The step and its event get the same time, the
 * event goes in front because the log is newest first, and the given document is left unchanged.
 */
function withStep(
  document: ArtifactDocument,
  step: ArtifactTask,
  event: { event: ActivityEvent['event']; agent: AgentRef; note: string },
  at: Date,
): ArtifactDocument {
  const now = at.toISOString()
  const entry = normalizeActivityEvent({ ...event, at: now, step: step.id })
  return {
    ...document,
    tasks: document.tasks.map(task => (task.id === step.id ? { ...step, updated_at: now } : task)),
    activity: normalizeActivity([entry, ...(document.activity ?? [])]),
  }
}
