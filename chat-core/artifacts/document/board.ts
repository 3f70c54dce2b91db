/*
 * Gives a snapshot of who works on a page's steps at one moment. Each task is first turned into a
 * step with its lease state and its ages in minutes, and the counts are then taken from those
 * steps, so they share the same `now`. The latest activity is simply the first entry, which relies
 * on the trail being newest first.
 */
import { leaseState, type LeaseState } from './steps.ts'
import { present } from './fields.ts'
import type { ActivityEvent, ArtifactDocument, TaskStatus } from './types.ts'

/** Who holds what, and what is free. */
export type AgentBoard = {
  total: number
  done: number
  held: number
  /** Steps whose lease has run out. */
  stale: number
  free: number
  blocked: number
  agents: string[]
  steps: BoardStep[]
  last_activity: ActivityEvent | null
}

export type BoardStep = {
  id: string
  title: string
  status: TaskStatus
  lease: LeaseState
  agent?: string
  agent_name?: string
  claimed_at?: string
  lease_until?: string
  /**
   * Counted from the claim, also after the lease has run out.
   */
  held_minutes?: number
  updated_minutes?: number
}

export function boardOf({ tasks, activity = [] }: ArtifactDocument, { now = new Date() }: { now?: Date } = {}): AgentBoard {
  const steps = tasks.map(({ id, title, status, assignment, updated_at: updated }): BoardStep => ({
    id,
    title,
    status,
    lease: leaseState(assignment, now),
    ...(assignment && present({
      agent: assignment.agent.id,
      agent_name: assignment.agent.name,
      claimed_at: assignment.claimed_at,
      lease_until: assignment.lease_until,
      held_minutes: minutesSince(assignment.claimed_at, now),
    })),
    ...(updated && { updated_minutes: minutesSince(updated, now) }),
  }))
  const held = steps.filter(({ lease }) => lease === 'held')
  const inStatus = (status: TaskStatus) => steps.filter(step => step.status === status)
  return {
    total: steps.length,
    done: inStatus('done').length,
    held: held.length,
    stale: steps.filter(({ lease }) => lease === 'expired').length,
    free: inStatus('todo').filter(({ lease }) => lease !== 'held').length,
    blocked: inStatus('blocked').length,
    agents: [...new Set(held.map(({ agent }) => agent!))],
    steps,
    last_activity: activity[0] ?? null,
  }
}

/**
 * Whole minutes, rounded: 90 seconds give 2. A time ahead of `now` gives 0.
 */
export const minutesSince = (time: string, now: Date): number =>
  Math.max(0, Math.round((now.getTime() - Date.parse(time)) / 60_000))
