/*
 * Plays a whole conversation between two people through the chat calls, against a workspace server
 * created in the test process, and then checks single calls on a mocked transport. The workspace
 * is shared and is closed when the tests have run; `clientOf` makes a person's client on it. The
 * steps of the first test build on one another, from creating the conversation to removing a
 * member, so their order matters. The later tests look at what is sent, or that nothing is.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { createTransport } from '../../workspace-server/testing/transport.ts'
import { createWorkspace, type Workspace } from '../../workspace-server/workspace.ts'
import { ApiClient } from './client.ts'
import { runEventStream } from './ndjson.ts'
import { makeRef } from './refs.ts'
import {
  createConversation,
  forwardMessage,
  getConversation,
  getDirectory,
  getInbox,
  listConversations,
  listMessages,
  patchMessage,
  postPinMessage,
  postReaction,
  postReadUpTo,
  putDraft,
  removeMember,
  sendMessage,
  setConversationCreatedHook,
} from './teamChat.ts'

let workspace: Workspace
// `void` drops the assigned value, because Vitest takes a function returned from `beforeAll` for a
// cleanup step.
beforeAll(() => void (workspace = createWorkspace()))
afterAll(() => workspace.close())

/** A client of the person with this first name. */
function clientOf(name: string): ApiClient {
  const { email, companies } = workspace.people.find(person => person.name.startsWith(name))!
  const client = new ApiClient(createTransport(workspace, email))
  const baseUrl = 'https://stage.zelto.localhost'
  // The transport is already made for this email, so the cookie can stay empty.
  client.setSession({ baseUrl, cookie: '', me: email, company: companies[0]!, createdAt: '' })
  return client
}

test('two people talk in a new conversation', async () => {
  const [ingrid, jonas] = [clientOf('Ingrid'), clientOf('Jonas')]
  const colleagues = (await getDirectory(ingrid)).members!
  expect(colleagues.some(member => member.email === jonas.me)).toBe(true)

  const greeted = vi.fn()
  setConversationCreatedHook(greeted)
  const party = { kind: 'group', title: 'Vårfest', memberEmails: [jonas.me] } as const
  const { conversation } = await createConversation(ingrid, party)
  // The hook is held by the module and would outlive this test.
  setConversationCreatedHook(null)
  expect(greeted).toHaveBeenCalledWith(ingrid, conversation)
  const id = conversation!.conversation_id
  const ref = makeRef(ingrid.company, id)

  const lines: string[] = []
  const events = jonas.url('/api/team-chat/events', { company: jonas.company, conversation_id: id, v: 2 })
  const stop = runEventStream(jonas, events, { onLine: line => lines.push(line) })
  // The stream has to be open before the message is sent, or the wait for its text would depend on
  // timing.
  await vi.waitFor(() => expect(lines[0]).toContain('hello'))

  const sent = await sendMessage(ingrid, ref, { body: 'Hvem baker? 🥐', clientToken: 'one' })
  // The answer got lost, so the same message is sent again.
  expect(await sendMessage(ingrid, ref, { body: 'Hvem baker? 🥐', clientToken: 'one' })).toEqual(sent)
  const { message_seq: seq } = sent.message!
  await vi.waitFor(() => expect(lines.join('\n')).toContain('Hvem baker? 🥐'))
  stop()

  const { conversations } = await getInbox(jonas)
  // One unread after two sends shows that the repeat was not stored as a second message.
  expect(conversations!.find(row => row.conversation_id === id)).toMatchObject({ unread_count: 1 })
  await postReadUpTo(jonas, ref, seq)
  await postReaction(jonas, ref, seq, '👍')
  await patchMessage(ingrid, ref, seq, 'Hvem baker kake?')
  await postPinMessage(ingrid, ref, seq)
  expect(await putDraft(jonas, ref, 'Jeg kan')).toEqual({ stored: true })

  const page = await listMessages(ingrid, ref, { afterSeq: 0, limit: 1 })
  expect(page.messages).toMatchObject([{ body: 'Hvem baker kake?', reactions: [{ emoji: '👍', count: 1 }] }])
  // `toMatchObject` compares the length of arrays too, so this also shows that Ingrid's own state
  // isn't listed.
  expect(page.read_state).toMatchObject([{ member_email: jonas.me, last_read_seq: seq }])
  expect(page.pinned_message).toMatchObject({ message_seq: seq })
  expect(await getConversation(jonas, ref)).toMatchObject({
    conversation: { unread_count: 0, draft: { text: 'Jeg kan' } },
  })

  await removeMember(ingrid, ref, jonas.me)
  // Archived ones are included, so a missing row means that the membership is gone.
  const left = (await listConversations(jonas, { includeArchived: true })).conversations!
  expect(left.some(row => row.conversation_id === id)).toBe(false)
})

test('what can only be a mistake fails before any call', async () => {
  const transport = vi.fn()
  const client = new ApiClient(transport)
  // Zero is a real bound here; a check for truthy values would let this pair through.
  await expect(listMessages(client, 'a:1', { afterSeq: 0, beforeSeq: 9 })).rejects.toThrow('not both')
  await expect(forwardMessage(client, 'acme:1', 1, 'direct:2')).rejects.toThrow('Videresending krever samme selskap')
  expect(transport).not.toHaveBeenCalled()
})

// Empty mentions and a reply to 0 are left out, and an envelope blanks the clear text.
test.each([
  [{ body: 'hei', mentions: [], replyToSeq: 0 }, { body: 'hei' }],
  [{ body: 'hemmelig', ciphertext: 'x', mentions: ['a@b.no'] }, { body: '', ciphertext: 'x', mentions: ['a@b.no'] }],
])('%o is sent as %o', async (message, body) => {
  const transport = vi.fn(async (_url: string, _init: RequestInit) => Response.json({}))
  await sendMessage(new ApiClient(transport), 'acme:a/b', message)
  const [url, init] = transport.mock.calls[0]!
  expect(url).toContain('/conversations/a%2Fb/messages?company=acme')
  expect(JSON.parse(init.body as string)).toEqual(body)
})
