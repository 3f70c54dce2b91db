import { expect, test } from 'vitest'
import { makeRef } from '../api/refs.ts'
import type { ConversationRef, PickedFile } from '../api/types.ts'
import type { ChatStore } from '../chat/chatStore.ts'
import { createWire, directWith, INGRID, JONAS, sessionOf } from '../chat/testing/client.ts'
import { fastClock } from '../chat/testing/clock.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createAttachmentLinks } from './links.ts'
import { createMediaPrefsStore } from './mediaPrefs.ts'
import { createAttachmentQueue, sentPendingAttachments, stagedAttachments, trayAttachments } from './queue.ts'

const office = withWorkspace()

function setUp(chat: ChatStore, prepare?: (file: PickedFile) => Promise<PickedFile>) {
  const clock = fastClock()
  const links = createAttachmentLinks(chat, { mediaPrefs: createMediaPrefsStore() })
  const queue = createAttachmentQueue(chat, { links, clock, prepare })
  const items = () => queue.getState().items
  return { links, queue, items, state: queue.getState() }
}

async function openDirect(chat: ChatStore): Promise<ConversationRef> {
  const ref = directWith(chat, JONAS)
  await chat.getState().openConversation(ref)
  return ref
}

const file = (name: string, { size = 10, type = 'application/pdf' } = {}): PickedFile =>
  ({ blob: new Blob(['innholdet!'], { type }), name, type, size })

const arrived = (chat: ChatStore) =>
  chat.getState().thread!.messages.filter(message => message.attachments?.length).map(({ body, attachments }) =>
    [attachments![0]!.name, body])

test('files go two at a time, with the text under the first', async () => {
  let running = 0
  let most = 0
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, {
    fetch: async (url, init) => {
      const isUpload = init.method === 'POST' && url.includes('/attachments')
      running += isUpload ? 1 : 0
      most = Math.max(most, running)
      return wire.fetch(url, init).finally(() => (running -= isUpload ? 1 : 0))
    },
  })
  office.workspace.faults.add({ path: '/attachments', delay: 10 })
  const ref = await openDirect(chat)
  const before = arrived(chat).length
  const { state, items } = setUp(chat)
  const names = ['en.pdf', 'to.pdf', 'tre.pdf', 'fire.pdf', 'fem.pdf']
  state.stageFiles(names.map(name => file(name)), { conversationId: ref })
  expect(stagedAttachments(items(), ref)).toHaveLength(5)

  expect(state.sendStaged(ref, ' Her er alt ')).toBe(5)
  // Choosing a company replaces the session; the uploads don't care.
  await chat.getState().selectCompany('fjordfrakt')
  await eventually(() => expect(items()).toEqual([]))
  expect(most).toBe(2)
  expect(wire.count('/attachments')).toBe(5)
  const sent = arrived(chat).slice(before)
  expect(sent.map(([name]) => name).sort()).toEqual(names.toSorted())
  expect(sent.filter(([, body]) => body)).toEqual([['en.pdf', 'Her er alt']])
  expect(state.sendStaged(ref, 'Ingen filer')).toBe(0)
})

test('a text that answers a message goes out as that answer, the files beside it', async () => {
  const chat = await office.signIn(INGRID)
  const ref = await openDirect(chat)
  const { state, items } = setUp(chat)
  const question = chat.getState().thread!.messages.at(-1)!
  chat.getState().setReplyTo(question)
  state.stageFiles([file('svar.pdf')], { conversationId: ref })
  state.sendStaged(ref, 'Se her')
  await eventually(() => expect(items()).toEqual([]))
  const sent = chat.getState().thread!.messages.filter(message => message.message_seq > question.message_seq)
  expect(sent.map(({ body, reply_to_seq }) => [body, reply_to_seq ?? null]).sort())
    .toEqual([['', null], ['Se her', question.message_seq]])

  chat.getState().setReplyTo(question)
  state.stageFiles([file('uten-tekst.pdf')], { conversationId: ref })
  state.sendStaged(ref, '')
  expect(chat.getState().replyTo).toBeNull()
  await eventually(() => expect(items()).toEqual([]))
})

test('the text stays when the file that it went with is taken back', async () => {
  const chat = await office.signIn(INGRID)
  const ref = await openDirect(chat)
  const before = arrived(chat).length
  let letGo = () => {}
  const held = new Promise<void>(resolve => (letGo = resolve))
  const { state, items } = setUp(chat, async one => held.then(() => one))
  state.stageFiles(['feil.png', 'rett.png'].map(name => file(name, { type: 'image/png' })), { conversationId: ref })
  state.sendStaged(ref, 'Se vedlagt')
  state.cancelAttachment(items()[0]!.id)
  letGo()
  await eventually(() => expect(items()).toEqual([]))
  expect(arrived(chat).slice(before)).toEqual([['rett.png', 'Se vedlagt']])
})

test('an upload can be cancelled, and tried again after the network was lost', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const ref = await openDirect(chat)
  const before = arrived(chat).length
  const { state, items } = setUp(chat)
  office.workspace.faults.add({ path: '/attachments', delay: 50, times: 1 })
  const [cancelled] = state.stageAttachments([file('angret.pdf')], { conversationId: ref, status: 'queued' })
  await eventually(() => expect(items()[0]).toMatchObject({ status: 'uploading' }))
  state.cancelAttachment(cancelled!)
  await eventually(() => expect(items()[0]).toMatchObject({ status: 'cancelled', error: undefined }))
  await eventually(() => expect(items()).toEqual([]))

  wire.isDown = true
  const [id] = state.stageAttachments([file('plan.pdf')], { conversationId: ref, status: 'queued' })
  await eventually(() => expect(items()[0]).toMatchObject({ status: 'failed', error: 'Ingen nettforbindelse' }))
  expect(sentPendingAttachments(items(), ref)).toHaveLength(1)
  wire.isDown = false
  expect(state.retryAttachment(id!)).toBe(true)
  await eventually(() => expect(arrived(chat).slice(before)).toEqual([['plan.pdf', '']]))
})

test('a file that the server has already taken arrives once, however often it is sent', async () => {
  const chat = await office.signIn(INGRID)
  const ref = await openDirect(chat)
  const before = arrived(chat).length
  const { state, items } = setUp(chat)
  office.workspace.faults.add({ path: '/attachments', method: 'POST', cut: true, times: 1 })
  const [id] = state.stageAttachments([file('en gang.pdf')], { conversationId: ref, status: 'queued' })
  await eventually(() => expect(items()[0]?.status).toBe('failed'))
  state.retryAttachment(id!)
  await eventually(() => expect(items()).toEqual([]))
  await chat.getState().refreshThread()
  expect(arrived(chat).slice(before)).toEqual([['en gang.pdf', '']])
})

test('what can never arrive is refused with its reason', async () => {
  const chat = await office.signIn(INGRID)
  const ref = await openDirect(chat)
  const large = { size: 25 * 1024 * 1024 + 1 }
  const { state, items } = setUp(chat, async picked =>
    (picked.name === 'stort.png' ? { ...picked, ...file('stort.jpg', { type: 'image/jpeg' }) } : picked))
  state.stageFiles(
    [
      file('tom.txt', { size: 0 }),
      file('film.mp4', { ...large, type: 'video/mp4' }),
      file('stort.png', { ...large, type: 'image/png' }),
      file('for stort.gif', { ...large, type: 'image/gif' }),
    ],
    { conversationId: ref },
  )
  await eventually(() => expect(items().map(({ name, error }) => [name, error])).toEqual([
    ['tom.txt', 'Filen er tom'],
    ['film.mp4', 'Filen er for stor (maks 25 MB)'],
    ['stort.jpg', undefined],
    ['for stort.gif', 'Filen er for stor (maks 25 MB)'],
  ]))
  expect(trayAttachments(items(), ref)).toHaveLength(4)
  expect(state.retryAttachment(items()[0]!.id)).toBe(false)

  const { conversation } = await chat.getState().client.forCompany('direct')
    .post<{ conversation: { conversation_id: string } }>(
      '/api/team-chat/conversations',
      { kind: 'direct', member_emails: [JONAS], mode: 'secure' },
      { query: { company: 'direct' } },
    )
  await chat.getState().refreshConversations()
  const secure = makeRef('direct', conversation.conversation_id)
  const [id] = state.stageFiles([file('hemmelig.pdf')], { conversationId: secure })
  expect(items().find(item => item.id === id)).toMatchObject({ status: 'failed', ready: false })
  expect(state.isAttachmentActive(id!)).toBe(false)
})

test('files that wait go with their account', async () => {
  const chat = await office.signIn(INGRID)
  const ref = await openDirect(chat)
  const { state, items } = setUp(chat)
  state.stageFiles([file('ventet.pdf')], { conversationId: ref })
  await chat.getState().adoptSession(sessionOf(JONAS))
  expect(items()).toMatchObject([{ status: 'cancelled', error: 'Kontoen ble byttet' }])
  expect(state.sendStaged(ref, '')).toBe(0)
  await eventually(() => expect(items()).toEqual([]))
})
