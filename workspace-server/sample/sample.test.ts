/*
 * Opens the same data folder three times. The first workspace gets a conversation, the second
 * opens after the closed database has been cut back by hand, and the third finds nothing left to
 * add. The messages, contacts and people read back show what was kept and what was restored.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { openDatabase } from '../core/database.ts'
import { createCaller } from '../testing/caller.ts'
import { createWorkspace } from '../workspace.ts'

test('a workspace of an earlier version gets what is new, and keeps its people and what they wrote', async () => {
  const told = vi.spyOn(console, 'log').mockImplementation(() => {})
  const data = mkdtempSync(join(tmpdir(), 'zelto-workspace-'))
  const before = createWorkspace({ data })
  const direct = '/conversations?company=direct'
  const { conversation } = await createCaller(before, 'Ingrid').post(direct, { member_emails: [before.people[4]!.email] })
  const thread = `/conversations/${conversation.conversation_id}/messages?company=direct`
  await createCaller(before, 'Ingrid').post(thread, { body: 'Hei' })
  before.close()

  const db = openDatabase(join(data, 'workspace.db'))
  // Each statement takes away something different: a column, a table's expected columns, a whole
  // table with its edition row, and one person.
  db.define(`
    ALTER TABLE conversations DROP COLUMN posting_policy;
    DROP TABLE mail_threads; CREATE TABLE mail_threads (owner TEXT NOT NULL); INSERT INTO mail_threads VALUES ('x');
    DROP TABLE phonebook; DELETE FROM examples WHERE area = 'phonebookArea';
    DELETE FROM people WHERE name = 'Sofie Brekke'`)
  db.close()

  const after = createWorkspace({ data })
  // This compares passwords too, so the second start must have reused those in the folder.
  expect(after.people).toEqual(before.people)
  const ingrid = createCaller(after, 'Ingrid')
  expect((await ingrid.get(thread)).messages).toMatchObject([{ body: 'Hei' }])
  expect((await ingrid.get('/phonebook')).contacts).toHaveLength(4)
  expect((await (await ingrid.fetch('/api/inbox/threads')).json()).threads).toHaveLength(2)
  expect((await createCaller(after, 'Sofie').get('/conversations?company=fjordfrakt')).conversations).not.toEqual([])
  after.close()

  // Forgets what the second start logged, so the last check counts the third start alone.
  told.mockClear()
  createWorkspace({ data }).close()
  expect(told).not.toHaveBeenCalled()
  told.mockRestore()
  rmSync(data, { recursive: true })
})
