/*
 * Runs letters through a whole workspace as two people and checks what each of them sees
 * afterwards. The tests share one workspace, so letters from earlier tests stay in the mailboxes;
 * searches and relative counts keep the later checks apart from them.
 */
import { expect, test } from 'vitest'
import { callAs } from '../../testing/caller.ts'
import { createWorkspace } from '../../workspace.ts'

const workspace = createWorkspace()
/**
 * Each caller sends requests as one person, so the same path can show two different mailboxes.
 */
const [ingrid, jonas] = [callAs(workspace, 'Ingrid'), callAs(workspace, 'Jonas')]
const INGRID = 'ingrid.aune@solbakken.example'
const JONAS = 'jonas.berg@solbakken.example'

test('a letter arrives, and its answer comes back into the same thread', async () => {
  await jonas('/inbox/messages/send', { to: [INGRID], subject: 'Ovn 3', body_text: 'Den er varm.' })
  // The list is newest first, so the letter just sent is at the top.
  const [thread] = (await ingrid('/inbox/threads')).threads
  expect(thread).toMatchObject({ subject: 'Ovn 3', from_name: 'Jonas Berg', unread_count: 1, message_count: 1 })
  const { latest_email_id: letter, gmail_thread_id, thread_id } = thread
  const answer = { to: [JONAS], bcc: ['ola@x.no'], subject: 'Re: Ovn 3', body_text: 'Godt!' }
  await ingrid('/inbox/messages/send', { ...answer, reply_to_email_id: letter, gmail_thread_id })
  const mine = (await ingrid(`/inbox/threads/${thread_id}/messages?account=primary`)).messages
  // The sender's own copy keeps the hidden recipient.
  expect(mine).toMatchObject([{ body_text: 'Den er varm.' }, { body_text: 'Godt!', direction: 'outbound', bcc_addresses: ['ola@x.no'] }])
  const [his] = (await jonas('/inbox/threads')).threads
  const { messages } = await jonas(`/inbox/threads/${his.thread_id}/messages`)
  // In the copy that Jonas received, the hidden recipient is gone.
  expect(messages).toMatchObject([{ direction: 'outbound' }, { body_text: 'Godt!', bcc_addresses: [] }])
  // Both have their own thread of the same exchange, and Ingrid's id leads Jonas nowhere.
  expect(await jonas(`/inbox/threads/${thread_id}/messages`)).toMatchObject({ status: 404 })
})

test('an answer lies in the mailbox from which it was sent', async () => {
  // Ingrid sees both addressed mailboxes, so this one letter gives her two threads with one
  // message each.
  await jonas('/inbox/messages/send', { to: ['post@solbakken.example', INGRID], subject: 'Ovn 4', body_text: 'Kald.' })
  const letters = async () =>
    (await ingrid('/inbox/threads?q=Ovn%204')).threads.map((thread: any) => [thread.connection_id, thread.message_count])
  const own = (await ingrid('/inbox/threads?q=Ovn%204&account=primary')).threads[0]
  const shop = (await ingrid('/inbox/threads?q=Ovn%204&account=bakeriet')).threads[0]
  const answer = { to: ['ola@x.no'], subject: 'Re: Ovn 4', body_text: 'Takk!' }
  const from = (thread: any) => ({ reply_to_email_id: thread.latest_email_id, gmail_thread_id: thread.gmail_thread_id })
  // Answers the letter in her own mailbox but sends from `bakeriet`: that thread grows from 1 to
  // 2, while `primary` stays at 1.
  await ingrid('/inbox/messages/send', { ...answer, ...from(own), connection_id: 'bakeriet' })
  expect(await letters()).toEqual(expect.arrayContaining([['bakeriet', 2], ['primary', 1]]))
  // Names no mailbox, so the answer goes out from the one where the answered letter lies, and the
  // count becomes 3.
  await ingrid('/inbox/messages/send', { ...answer, ...from(shop) })
  expect(await letters()).toEqual(expect.arrayContaining([['bakeriet', 3], ['primary', 1]]))
})

test('a message stands for its thread, and what was put away is in no other folder', async () => {
  const threads = async (query: string) =>
    (await ingrid(`/inbox/threads?${query}`)).threads.map((thread: { thread_id: string }) => thread.thread_id)
  const [row] = (await ingrid('/inbox/threads?q=RUNDSTYKKER')).threads
  expect(row).toMatchObject({ thread_id: 't2', message_count: 10, unread_count: 1 })
  // Later counts are measured against this one, since the other letters add to the total.
  const { unread_count: before } = await ingrid('/inbox/status')
  const email_ids = [row.latest_email_id]
  await ingrid('/inbox/messages/mark-read', { email_ids, read: true })
  expect((await ingrid('/inbox/status')).unread_count).toBe(before - 1)
  await ingrid('/inbox/messages/mark-read', { email_ids, read: false })
  // Marking as unread touches just the newest received message, hence 1 and not the whole thread.
  expect((await ingrid('/inbox/threads?q=rundstykker')).threads[0]).toMatchObject({ unread_count: 1, read_at: null })
  await ingrid('/inbox/messages/actions', { action: 'archive', email_ids })
  expect(await threads('folder=archived')).toEqual(['t2'])
  expect([...(await threads('direction=inbound')), ...(await threads('direction=outbound'))]).not.toContain('t2')
  // The thread is unread again, but what is archived doesn't count, so the total is still one
  // lower.
  expect((await ingrid('/inbox/status')).unread_count).toBe(before - 1)
})

// The first address has no dot after the @, and the last mailbox isn't among Ingrid's own. Each
// case must end in a 400.
test.each([
  ['an address that is none', { to: ['per@firma'] }],
  ['nobody', { to: [] }],
  ['a mailbox of somebody else', { to: [JONAS], connection_id: 'fremmed' }],
])('nothing is sent to or from %s', async (_what, mail) => {
  expect(await ingrid('/inbox/messages/send', mail)).toMatchObject({ status: 400, error: expect.any(String) })
})
