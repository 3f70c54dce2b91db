import { isCalendarDay } from '../../common/calendarDays.ts'
import type { ApiClient } from './client.ts'

export type NewTask = {
  company: string
  title: string
  assignee_email?: string
  /** As 2027-01-31. */
  due_date?: string
  description: string
  /** What the task is about, such as a customer, and which one. */
  entity_type?: string
  entity_pk?: string
  entity_label?: string
  source?: string
}

/** No date is fine too. The year 27 is a date that somebody hasn't finished. */
export const isValidDueDate = (text: string) => text === '' || (isCalendarDay(text) && text >= '1900')

/** Answers the new task's id. Fails with a text for the person when something is missing. */
export async function createFollowUpTask(client: ApiClient, task: NewTask): Promise<string> {
  const title = task.title.trim()
  if (!task.company || !title || !isValidDueDate(task.due_date ?? '')) {
    throw new Error('Kontroller tittel, selskap og frist.')
  }
  const entity_type = task.entity_type || 'general'
  if (entity_type !== 'general' && !task.entity_pk) throw new Error('Oppfølgingen mangler kunden den gjelder.')
  const answer = await client.post<{ task?: { task_id?: string | number }; error?: string } | null>(
    '/api/tasks/create',
    { ...task, title, entity_type, priority: 'normal' },
  )
  const id = answer?.task?.task_id
  if (!id) throw new Error(answer?.error || 'Serveren bekreftet ikke at oppgaven ble opprettet.')
  return String(id)
}

/** The task on the web. Messages that hold the address show a card. */
export function taskLinkFor(baseUrl: string, company: string, id: string): string {
  const link = new URL('/tasks', baseUrl)
  link.search = new URLSearchParams({ client: company, scope: `company:${company}`, doc: id }).toString()
  return link.href
}
