/** What people read of an event in a meeting room, and the way into it. */
import type { AgendaEvent } from '../api/meetingCalendar.ts'
import { formatClock } from '../text/dates.ts'

export function agendaTimeText({ all_day: isWholeDay, end, start }: AgendaEvent): string {
  if (isWholeDay) return 'Hele dagen'
  const [from, until] = [formatClock(start), formatClock(end)]
  return from && until ? `${from}–${until}` : from
}

export function agendaWhenText(event: AgendaEvent): string {
  const { live, starts_in_min: minutes } = event
  if (live) return 'Nå'
  if (typeof minutes !== 'number' || minutes < 0 || minutes > 60) return agendaTimeText(event)
  return minutes === 0 ? 'Straks' : `om ${minutes} min`
}

export type AgendaJoinTarget = { kind: 'nuvra'; code: string } | { kind: 'meet'; url: string }

export function agendaJoinTarget({ join }: AgendaEvent): AgendaJoinTarget | null {
  if (join?.kind === 'nuvra' && join.code) return { kind: 'nuvra', code: join.code }
  if (join?.kind === 'meet' && join.url) return { kind: 'meet', url: join.url }
  return null
}
