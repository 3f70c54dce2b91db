/** Who works on a step, until when, and the trail that agents leave on the page. */
import { checkList, checkRecord, checkText, checkTime, checkWord, fail, present } from './fields.ts'
import { activityEvents, type ActivityEvent, type AgentRef, type StepAssignment } from './types.ts'

/** Minutes for which an agent holds a step when it doesn't say. */
export const USUAL_LEASE = 45

const AGENT_ID = /^[A-Za-z0-9][\w.@/+-]{0,79}$/

export const isAgentId = (text: string): boolean => AGENT_ID.test(text)

export function normalizeAgent(value: unknown): AgentRef {
  const agent = typeof value === 'string' ? { id: value } : checkRecord(value, 'agent: forventet et objekt eller en id.')
  const id = checkText(agent.id, 'agent.id', 80, true).trim()
  if (!isAgentId(id)) fail('agent.id: bokstaver, tall, . _ @ / + og - , maks 80 tegn.')
  return {
    id,
    ...present({
      name: checkText(agent.name, 'agent.name', 120).trim(),
      kind: checkText(agent.kind, 'agent.kind', 40).trim(),
      session: checkText(agent.session, 'agent.session', 120).trim(),
    }),
  }
}

export function normalizeAssignment(value: unknown, now = new Date()): StepAssignment | undefined {
  if (value === undefined || value === null) return undefined
  const assignment = checkRecord(value, 'assignment: forventet et objekt.')
  const agent = normalizeAgent(assignment.agent)
  const claimedAt = checkTime(assignment.claimed_at, 'assignment.claimed_at') || now.toISOString()
  return {
    agent,
    claimed_at: claimedAt,
    lease_until: checkTime(assignment.lease_until || minutesAfter(claimedAt, USUAL_LEASE), 'assignment.lease_until'),
    ...present({ note: checkText(assignment.note, 'assignment.note', 300).trim() }),
  }
}

export const minutesAfter = (time: string, minutes: number): string =>
  new Date(Date.parse(time) + minutes * 60_000).toISOString()

export function normalizeActivityEvent(value: unknown, now = new Date()): ActivityEvent {
  const event = checkRecord(value, 'activity: forventet et objekt.')
  const name = checkWord(event.event, 'activity.event', activityEvents, 'progress')
  return {
    at: checkTime(event.at, 'activity.at') || now.toISOString(),
    event: name,
    ...present({
      agent: event.agent === undefined || event.agent === null ? undefined : normalizeAgent(event.agent),
      step: checkText(event.step, 'activity.step', 80).trim(),
      note: checkText(event.note, 'activity.note', 500).trim(),
    }),
  }
}

/** Newest first. Four times as many as are kept are taken, so that a writer can hand in a trail that has grown. */
export function normalizeActivity(value: unknown, now = new Date()): ActivityEvent[] {
  if (value !== undefined && value !== null && !Array.isArray(value)) fail('activity: forventet en liste.')
  return checkList(value, 240, 'activity: for mange oppføringer (maks 60).')
    .map(event => normalizeActivityEvent(event, now))
    .sort(newestFirst)
    .slice(0, 60)
}

/** What has no time comes last. */
export const newestFirst = ({ at: a = '' }: { at?: string }, { at: b = '' }: { at?: string }): number =>
  a === b ? 0 : a < b ? 1 : -1
