import { expect, test } from 'vitest'
import { ApiClient } from './client.ts'
import { listInboxDocuments } from './documentInbox.ts'
import { getMailThreadMessages, listMailThreads } from './mail.ts'

const clientWith = (answer: unknown) => new ApiClient(async () => Response.json(answer))

test('a null among addresses or counts hides neither a mail nor a number', async () => {
  const addresses = { to_addresses: [null, 'kari@fjord.no'], cc_addresses: null }
  const threads = [{ thread_id: '1', latest_email_id: '1', ...addresses }, { thread_id: '2', latest_email_id: '2', to_addresses: 'x' }]
  expect((await listMailThreads(clientWith({ threads }), {})).map(mail => mail.to_addresses)).toEqual([['kari@fjord.no'], []])
  const [message] = await getMailThreadMessages(clientWith({ messages: [{ email_id: '1', ...addresses }] }), '1')
  expect(message).toMatchObject({ to_addresses: ['kari@fjord.no'], cc_addresses: [] })

  const inbox = { rows: [], counts: { needs_you: null, all: 3 } }
  expect((await listInboxDocuments(clientWith(inbox), 'fjord')).counts).toEqual({ needs_you: 0, in_progress: 0, done: 0, all: 3 })
})
