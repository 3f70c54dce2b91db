/*
 * Tests the check of due dates, and tasks begun from a message in a direct chat. The later tests
 * start with `open`, which signs in to the shared `office` and hands out `begin` with the chat and
 * wire behind it. Results are read from the workspace's database and from the wire's request
 * counts.
 */
import { expect, test } from 'vitest'
import { isValidDueDate } from '../api/tasks.ts'
import type { Message } from '../api/types.ts'
import { findRow } from '../chat/rows.ts'
import { createWire, directWith, INGRID, JONAS } from '../chat/testing/client.ts'
import { withWorkspace } from '../chat/testing/office.ts'
import { beginTask, type TaskSeed } from './taskFromMessage.ts'

const office = withWorkspace()

test('a due date is a day that exists, or none', () => {
  // 2028 is a leap year and 2026 is not; `2026-9-1` lacks the padding zeros.
  const days = ['', '2028-02-29', '2026-02-29', '2026-9-1', '?', '0027-03-01']
  expect(days.map(isValidDueDate)).toEqual([true, true, false, false, false, false])
})

async function open() {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const ref = directWith(chat, JONAS)
  await chat.getState().openConversation(ref)
  const conversation = findRow(chat.getState().conversations, ref)!
  // The cast hides that only the four fields `beginTask` reads are set; another field read there
  // would be undefined here.
  const begin = (body: string, seed?: TaskSeed) =>
    beginTask(chat, { conversation_id: ref, message_seq: 3, sender_email: JONAS, body } as Message, conversation, seed)
  return { begin, chat, ref, wire }
}
const choices = { title: ' Ring hotellet ', assignee: JONAS, dueDate: '2028-02-29' }

test('the title is the message on one line, without its links', async () => {
  const { begin } = await open()
  expect(begin('Kan du ta\nden? https://a.example/x').title).toBe('Kan du ta den?')
  expect(begin('https://a.example/x').title).toBe('')
  expect(begin('Vi er på nett!\n```kort\n{ "socialPost": {} }\n```').title).toBe('Vi er på nett! · Kort')
  // 500 characters, 499 once trimmed, then cut at 120.
  expect(begin('brød '.repeat(100)).title).toHaveLength(120)
  expect(begin('Noe annet', { taskTitle: 'Ring kunden' }).title).toBe('Ring kunden')
})

test('a task of a direct chat is stored with what it came from', async () => {
  const { begin, ref } = await open()
  const link = await begin('Kan du ringe?', { description: 'Haster' }).create(choices)
  expect(link).toMatch(/\/tasks\?client=direct&scope=company%3Adirect&doc=[\w-]/)
  // The highest rowid is the task just made.
  const stored = office.workspace.core.db.get<{ description: string }>('SELECT * FROM tasks ORDER BY rowid DESC')!
  // `create` passes the title on with its spaces, so they are trimmed after it.
  expect(stored).toMatchObject({ title: 'Ring hotellet', assignee: JONAS, due_date: '2028-02-29', company: 'direct' })
  expect(stored.description.split('\n')).toEqual([
    'Haster', '', 'Fra Jonas Berg', expect.stringContaining(`doc=${encodeURIComponent(ref)}&msg=3`), 'Jonas Berg:', 'Kan du ringe?',
  ])
})

test('a failure says what is known, and another account gets nothing', async () => {
  const { begin, chat, wire } = await open()
  // A customer without an `entityPk` is refused before any request, so the count stays 0.
  const task = begin('Hei', { entityType: 'customer' })
  await expect(task.create(choices)).rejects.toThrow('Oppfølgingen mangler kunden den gjelder.')
  expect(wire.count('/api/tasks')).toBe(0)
  office.workspace.faults.add({ path: '/api/tasks', cut: true, times: 1 })
  await expect(begin('Hei').create(choices)).rejects.toThrow('kan være opprettet likevel')
  // One request: a lost answer isn't retried, since the task may exist already.
  expect(wire.count('/api/tasks')).toBe(1)
  office.workspace.faults.add({ path: '/api/tasks', status: 504, body: '<html>Gateway timeout</html>', times: 1 })
  await expect(begin('Hei').create(choices)).rejects.toThrow('kan være opprettet likevel')
  await chat.getState().signOut()
  // The same task now fails differently, because `create` checks the account first.
  await expect(task.create(choices)).rejects.toThrow('Kontoen er endret.')
  expect(task.canShare()).toBe(false)
})
