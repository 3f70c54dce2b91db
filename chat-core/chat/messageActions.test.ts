import { afterEach, beforeEach, expect, test } from 'vitest'
import { createWorkspace, type Workspace } from '../../workspace-server/workspace.ts'
import { parseRef } from '../api/refs.ts'
import type { Conversation, ConversationRef, Message } from '../api/types.ts'
import { createNoticeStore } from '../notices/notices.ts'
import type { ChatStore } from './chatStore.ts'
import { createComposerStore } from './composer.ts'
import { canEditMessage, canFileToDocuments, createMessageActions, filingResultText } from './messageActions.ts'
import { findRow } from './rows.ts'
import { bodies, directWith, INGRID, JONAS, signIn } from './testing/client.ts'
import { fastClock } from './testing/clock.ts'
import { eventually } from './testing/office.ts'

let workspace: Workspace
let ingrid: ChatStore
let ref: ConversationRef
beforeEach(async () => {
  workspace = createWorkspace()
  ingrid = await signIn(workspace, INGRID)
  ref = directWith(ingrid, JONAS)
})
afterEach(() => {
  ingrid.getState().close()
  workspace.close()
})

function setUp() {
  const notices = createNoticeStore()
  const composer = createComposerStore(ingrid)
  const actions = createMessageActions(ingrid, { composer, notices, clock: fastClock() })
  const shown = () => notices.getState().notices.map(({ text }) => text)
  return { actions, composer, shown }
}

const MESSAGE: Message =
  { message_seq: 1, conversation_id: 'solbakken:1', sender_email: INGRID, body: 'x', created_at: '' }
const newest = (): Message => ingrid.getState().thread!.messages.at(-1)!

test('an edit shows at once, and a failed one gives the old text back', async () => {
  const { actions, composer } = setUp()
  await ingrid.getState().openConversation(ref)
  await ingrid.getState().send('Vi ses klokka åtte')
  const { message_seq: seq } = newest()
  ingrid.getState().setReplyTo(newest())
  composer.getState().setEditing(newest())
  expect(ingrid.getState().replyTo).toBeNull()

  const edit = actions.editMessage(seq, ' Vi ses klokka ni ')
  expect([bodies(ingrid).at(-1), composer.getState().editing]).toEqual(['Vi ses klokka ni', null])
  await edit
  await actions.editMessage(seq, '  ')
  expect(bodies(ingrid).at(-1)).toBe('Vi ses klokka ni')

  // Without a network no refresh can correct the thread.
  workspace.faults.add({ path: '/api', status: 503 })
  await expect(actions.editMessage(seq, 'Vi ses klokka ti')).rejects.toMatchObject({ status: 503 })
  expect(bodies(ingrid).at(-1)).toBe('Vi ses klokka ni')
})

test('the original of a text that was sent translated goes with an edit', async () => {
  const { actions } = setUp()
  await ingrid.getState().openConversation(ref)
  await ingrid.getState().send('It is 400 kr', { source_body: 'Det er 400 kr', target_language: 'en' })
  expect(newest().translation).toMatchObject({ source_body: 'Det er 400 kr' })
  const edit = actions.editMessage(newest().message_seq, 'It is 500 kr')
  expect(newest().translation).toBeUndefined()
  await edit
  expect([newest().body, newest().translation]).toEqual(['It is 500 kr', undefined])
})

test.each([
  ['mine', {}, {}, true],
  ["a colleague's", { sender_email: JONAS }, {}, false],
  ['deleted', { deleted: true }, {}, false],
  ['a file alone', { body: ' ' }, {}, false],
  ['in a secure conversation', {}, { mode: 'secure' }, false],
  ['sealed, in a conversation that is open again', { secure: true }, {}, false],
] as const)('whether a message can be edited: %s', (_, fields, conversation, expected) => {
  expect(canEditMessage({ ...MESSAGE, ...fields }, { conversation_id: ref, ...conversation }, INGRID)).toBe(expected)
})

test('a conversation is marked read from the list, and a message is pinned', async () => {
  const { actions, shown } = setUp()
  const jonas = await signIn(workspace, JONAS)
  await jonas.getState().openConversation(ref)
  await jonas.getState().send('Er du der?')
  jonas.getState().close()
  await ingrid.getState().refreshInbox()
  const row = () => findRow(ingrid.getState().conversations, ref)
  expect(row()?.unread_count).toBeGreaterThan(0)
  workspace.faults.add({ path: '/api', status: 503 })
  await actions.markConversationRead(ref)
  expect(row()?.unread_count).toBeGreaterThan(0)
  workspace.faults.clear()
  const marked = actions.markConversationRead(ref)
  expect(row()?.unread_count).toBe(0)
  await marked
  await ingrid.getState().refreshConversations()
  expect(row()?.unread_count).toBe(0)

  await ingrid.getState().openConversation(ref)
  workspace.faults.add({ path: '/pin-message', status: 500, times: 1 })
  await actions.pinMessage(newest().message_seq)
  expect(ingrid.getState().thread?.pinnedMessage?.message_seq).toBe(newest().message_seq)
  workspace.faults.add({ path: '/pin-message', status: 500, times: 2 })
  await actions.pinMessage(null)
  expect(shown()).toEqual(['Kunne ikke løsne meldingen'])

  // Another one is pinned before the second try.
  const [first, last] = [ingrid.getState().thread!.messages.at(-2)!, newest()]
  workspace.faults.add({ path: '/pin-message', status: 500, times: 1 })
  const older = actions.pinMessage(first.message_seq)
  await eventually(() => expect(shown()).toEqual(['Kunne ikke feste meldingen. Prøver igjen …']))
  await actions.pinMessage(last.message_seq)
  await older
  await ingrid.getState().refreshThread()
  expect(ingrid.getState().thread?.pinnedMessage?.message_seq).toBe(last.message_seq)

  // The older press is slow on its way.
  workspace.faults.add({ path: '/pin-message', delay: 100, times: 1 })
  await Promise.all([actions.pinMessage(first.message_seq), actions.pinMessage(null)])
  await ingrid.getState().refreshThread()
  expect(ingrid.getState().thread?.pinnedMessage).toBeFalsy()
  expect(shown()).toEqual([])
})

test.each([
  [170, []],
  [1200, ['Meldingen ligger langt tilbake. Bla oppover for å komme til den.']],
])('a jump over %i messages tells %j', async (count, notices) => {
  const { actions, composer, shown } = setUp()
  const { company, id } = parseRef(ref)
  for (let index = 0; index < count; index += 1) workspace.core.messages.post(JONAS, company, id, { body: `nr ${index}` })
  await actions.jumpToMessage(ref, 3)
  expect(composer.getState().jump).toMatchObject({ conversationId: ref, messageSeq: 3 })
  expect(ingrid.getState().thread!.messages[0]!.message_seq <= 3).toBe(notices.length === 0)
  expect(shown()).toEqual(notices)
  // Later, in another conversation or in this one again, nobody wants to be taken there any more.
  ingrid.getState().closeConversation()
  expect(composer.getState().jump).toBeNull()
})

test('who presses another hit while the first is still being looked for is taken to the second alone', async () => {
  const { actions, composer } = setUp()
  const { company, id } = parseRef(ref)
  for (let index = 0; index < 170; index += 1) workspace.core.messages.post(JONAS, company, id, { body: `nr ${index}` })
  await ingrid.getState().openConversation(ref)
  workspace.faults.add({ path: '/messages', delay: 20 })
  const jumps: unknown[] = []
  composer.subscribe(({ jump }) => jumps.push(jump?.messageSeq))
  await Promise.all([actions.jumpToMessage(ref, 3), actions.jumpToMessage(ref, 160)])
  expect(jumps).toEqual([160])

  // Nor does it take anybody along who has gone elsewhere and come back.
  await ingrid.getState().openConversation(ref)
  const { openConversation } = ingrid.getState()
  const old = actions.jumpToMessage(ref, 3)
  void openConversation(ingrid.getState().conversations.find(row => row.conversation_id !== ref)!.conversation_id)
  await Promise.all([old, openConversation(ref)])
  expect(jumps.filter(Boolean)).toEqual([160])
})

test('a text for the field of the open conversation is its draft where somebody leaves before the field has come', async () => {
  const { composer } = setUp()
  const { closeConversation, drafts, openConversation, saveDraft } = ingrid.getState()
  await openConversation(ref)
  saveDraft(ref, 'Halvskrevet')
  composer.getState().addPrompt(ref, 'https://x/tasks?doc=1')
  closeConversation()
  expect(drafts.getState().texts[ref]).toBe('Halvskrevet\nhttps://x/tasks?doc=1')

  // What the field has typed isn't there twice.
  await openConversation(ref)
  composer.getState().addPrompt(ref, 'igjen')
  expect(composer.getState().takePrompt(ref)).toBe('igjen')
  closeConversation()
  expect(drafts.getState().texts[ref]).not.toContain('igjen')
})

test('a secure message stays where it is', async () => {
  const { actions, shown } = setUp()
  const message = { ...MESSAGE, conversation_id: ref, secure: true }
  expect(await actions.forwardToConversation(message, 'direct:other')).toBeNull()
  expect(shown()).toEqual(['Meldinger i en sikker samtale kan ikke lagres, videresendes eller gis til Nuvra'])
  expect(canFileToDocuments({ ...message, attachments: [{ index: 0 }] }, { conversation_id: 'a:1' })).toBe(false)
})

test('a forward whose answer gets lost arrives once, however often it is tried', async () => {
  const { actions, shown } = setUp()
  const [source, target] = ingrid.getState().conversations
    .filter(({ company_slug, kind, mode }) => company_slug === 'solbakken' && kind === 'group' && !mode)
    .map(({ conversation_id }) => conversation_id)
  await ingrid.getState().openConversation(source!)
  await ingrid.getState().send('Porten er låst')
  const message = newest()
  const forward = () => actions.forwardToConversation(message, target!)
  const arrived = async () => {
    await ingrid.getState().openConversation(target!)
    return bodies(ingrid).filter(body => body === message.body).length
  }
  workspace.faults.add({ path: '/forward', cut: true, times: 1 })
  expect([await forward(), await arrived(), shown()]).toEqual([target, 1, []])

  // Not even the look at the target gets an answer.
  workspace.faults.add({ path: '/forward', cut: true, times: 1 })
  workspace.faults.add({ path: '/messages', method: 'GET', status: 503, times: 1 })
  expect([await forward(), shown()]).toEqual([null, ['Kunne ikke videresende meldingen']])
  expect([await forward(), await arrived()]).toEqual([target, 2])
  // Whoever means it may send it again, but not by pressing twice.
  await Promise.all([forward(), forward()])
  expect(await arrived()).toBe(3)
})

test('attachments are archived one by one, and the sum is told', async () => {
  const { actions, shown } = setUp()
  const message = { ...MESSAGE, attachments: [{ index: 0 }, { index: 1 }] }
  const conversation: Conversation = { conversation_id: 'solbakken:1' }
  workspace.faults.add({ path: '/attachments/0/to-documents', status: 200, body: {} })
  workspace.faults.add({ path: '/attachments/1/to-documents', status: 200, body: { duplicate: true } })
  const filing = actions.fileAttachmentsToDocuments(message, conversation)
  expect(shown()).toEqual(['Arkiverer 2 filer …'])
  expect(await filing).toEqual({ filed: 1, duplicates: 1, failed: 0 })
  expect(shown()).toEqual(['Filen er arkivert (1 lå der fra før)'])
  expect(canFileToDocuments(message, conversation)).toBe(true)
  expect(canFileToDocuments(message, { conversation_id: 'direct:1' })).toBe(false)
})

test.each([
  [1, 0, 0, 'Filen er arkivert i Dokumenter'],
  [3, 0, 0, '3 filer er arkivert i Dokumenter'],
  [0, 1, 0, 'Filen lå der fra før'],
  [0, 2, 0, 'Filene lå der fra før'],
  [2, 0, 1, 'Arkiverte 2 av 3 filer'],
  [0, 0, 1, 'Filen kunne ikke arkiveres'],
  [0, 0, 3, '3 filer kunne ikke arkiveres'],
])('%i filed, %i known and %i failed files: %s', (filed, duplicates, failed, text) => {
  expect(filingResultText(filed, duplicates, failed)).toBe(text)
})
