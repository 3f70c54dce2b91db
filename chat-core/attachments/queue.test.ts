import { afterEach, expect, test, vi } from 'vitest'
import { makeRef } from '../api/refs.ts'
import { postAttachment, removeMessage } from '../api/teamChat.ts'
import type { Transport } from '../api/transport.ts'
import type { ConversationRef, PickedFile } from '../api/types.ts'
import type { ChatStore } from '../chat/chatStore.ts'
import { newestSeq } from '../chat/rows.ts'
import { createWire, directWith, INGRID, JONAS, memoryDatabase, sessionOf } from '../chat/testing/client.ts'
import { fastClock } from '../chat/testing/clock.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { stubUploads } from '../chat/testing/uploads.ts'
import { systemClock, type Clock } from '../clock.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { createChatCache } from '../storage/chatCache.ts'
import { createAttachmentLinks } from './links.ts'
import { createMediaPrefsStore } from './mediaPrefs.ts'
import { sentPendingAttachments, stagedAttachments, trayAttachments } from './items.ts'
import { createAttachmentQueue } from './queue.ts'

const office = withWorkspace()
afterEach(() => void vi.unstubAllGlobals())

function setUp(chat: ChatStore, prepare?: (file: PickedFile) => Promise<PickedFile>, clock: Clock = fastClock()) {
  const links = createAttachmentLinks(chat, { mediaPrefs: createMediaPrefsStore() })
  const notices = createNoticeStore()
  const queue = createAttachmentQueue(chat, { links, notices, clock, prepare })
  const items = () => queue.getState().items
  return { links, notices, queue, items, state: queue.getState() }
}

async function openDirect(chat: ChatStore): Promise<ConversationRef> {
  const ref = directWith(chat, JONAS)
  await chat.getState().openConversation(ref)
  return ref
}

const file = (name: string, { size = 10, type = 'application/pdf' } = {}): PickedFile =>
  ({ blob: new Blob(['innholdet!'], { type }), name, type, size })

/** Not every list of messages names their tokens. */
const withoutTokens = (fetch: Transport): Transport => async (url, init) => {
  const answer = await fetch(url, init)
  if (!/\/messages\?/.test(url)) return answer
  return new Response((await answer.text()).replace(/"client_token":"[^"]*"/g, '"client_token":null'), answer)
}

const arrived = (chat: ChatStore) =>
  chat.getState().thread!.messages.filter(message => message.attachments?.length).map(({ body, attachments }) =>
    [attachments![0]!.name, body])

test('files of one press arrive in their order, with the text under the first, and hold up no other press', async () => {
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
  const ref = await openDirect(chat)
  const before = arrived(chat).length
  const { state, items } = setUp(chat)
  const names = ['en.pdf', 'to.pdf', 'tre.pdf', 'fire.pdf', 'fem.pdf']
  state.stageFiles(names.map(name => file(name)), { conversationId: ref })
  expect(stagedAttachments(items(), ref)).toHaveLength(5)

  // The first is the slowest, and the second is refused.
  const answer = await wire.hold('/attachments', async () => expect(state.sendStaged(ref, ' Her er alt ')).toBe(5))
  // Choosing a company replaces the session; the uploads don't care.
  await chat.getState().selectCompany('fjordfrakt')
  const [voice] = state.stageAttachments([file('tale.webm')], { conversationId: ref, status: 'queued', kind: 'voice' })
  await eventually(() => expect(items().find(item => item.id === voice)).toBeUndefined())
  office.workspace.faults.add({ path: '/attachments', method: 'POST', status: 413, times: 1 })
  await answer()
  await eventually(() => expect(items()).toMatchObject([{ name: 'to.pdf', status: 'failed' }]))
  expect(most).toBe(2)
  expect(arrived(chat).slice(before)).toEqual([
    ['en.pdf', 'Her er alt'], ['tale.webm', ''], ['tre.pdf', ''], ['fire.pdf', ''], ['fem.pdf', ''],
  ])
  expect(state.sendStaged(ref, 'Ingen filer')).toBe(0)
})

test('whoever has gone on hears what of a conversation was not sent, until that has changed', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const ref = await openDirect(chat)
  const { notices, state, items } = setUp(chat)
  const told = () => notices.getState().notices.map(({ text }) => text)
  const large = file('film.mp4', { size: 25 * 1024 * 1024 + 1 })
  state.stageFiles([large], { conversationId: ref })
  expect(told()).toEqual([])
  state.discardAttachment(items()[0]!.id)

  const [refused] = state.stageAttachments([large], { conversationId: ref, status: 'queued' })
  expect(told()).toEqual(['Jonas Berg: film.mp4 ble ikke sendt.'])
  wire.isDown = true
  const [lost] = state.stageAttachments([file('plan.pdf')], { conversationId: ref, status: 'queued' })
  await eventually(() => expect(told()).toEqual(['Jonas Berg: 2 filer ble ikke sendt.']))
  wire.isDown = false
  state.retryAttachment(lost!)
  expect(told()).toEqual(['Jonas Berg: film.mp4 ble ikke sendt.'])
  await eventually(() => expect(items()).toHaveLength(1))
  state.discardAttachment(refused!)
  expect(told()).toEqual([])

  // What still waits when another account opens doesn't go. After a sign-out somebody else may read it.
  office.workspace.faults.add({ path: '/attachments', delay: 50 })
  const sendTwo = () => {
    state.stageFiles([file('en.pdf'), file('to.pdf')], { conversationId: ref })
    state.sendStaged(ref)
  }
  sendTwo()
  await chat.getState().adoptSession(sessionOf(JONAS))
  await eventually(() => expect(items()).toEqual([]))
  expect(told()).toEqual(['Jonas Berg: to.pdf ble ikke sendt.'])
  notices.getState().clear()
  await chat.getState().switchAccount(0)
  sendTwo()
  await chat.getState().signOut()
  await eventually(() => expect(items()).toEqual([]))
  expect(told()).toEqual([])
})

test.each([
  ['is deleted before its words come back', {}, [], 'Se her'],
  ['is looked for when no answer comes', { cut: true }, [], 'Se her'],
  ['is found where the list names no tokens', { bare: true, cut: true }, [], 'Se her'],
  ['is told to be there when it can\'t be deleted', { refused: true }, [['plan.pdf', 'Se her']], undefined],
  ['is told to be there when its conversation has moved', { moved: true, refused: true }, [['plan.pdf', 'Se her']], undefined],
  ['is deleted by whoever sent it', { leaves: true }, [], 'Se her'],
  ['is deleted, however long the line is dead meanwhile', { dead: true }, [], 'Se her'],
] as const)('a file that is cancelled once all of it has left %s', async (_, how, stored, draft) => {
  const { bare = false, cut = false, dead = false, leaves = false, moved = false, refused = false } = { ...how } as Partial<Record<string, boolean>>
  const { fetch } = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: bare ? withoutTokens(fetch) : fetch })
  const answer = stubUploads(fetch)()
  const ref = await openDirect(chat)
  const before = arrived(chat).length
  const { notices, state, items } = setUp(chat)
  const { faults } = office.workspace
  if (cut) faults.add({ path: '/attachments', method: 'POST', cut, times: 1 })
  const refusal = moved ? { status: 404, body: { code: 'conversation_moved' } } : { status: 403 }
  if (refused) faults.add({ path: '/messages/', method: 'DELETE', ...refusal })
  if (dead) faults.add({ path: '/messages/', method: 'DELETE', cut: true, times: 8 })
  state.stageFiles([file('plan.pdf')], { conversationId: ref })
  state.sendStaged(ref, 'Se her')
  await eventually(() => expect(items()).toMatchObject([{ status: 'uploading', progress: 1 }]))
  state.cancelAttachment(items()[0]!.id)
  expect(items()).toMatchObject([{ status: 'uploading', isCancelling: true }])
  const words = () => chat.getState().drafts.getState().texts[ref]
  expect(words()).toBeFalsy()
  const { session } = chat.getState()
  if (leaves) await chat.getState().adoptSession({ ...session!, me: JONAS })
  answer()
  await eventually(() => expect(items()).toEqual([]))
  if (leaves) {
    expect(words()).toBeFalsy()
    await chat.getState().switchAccount(0)
    await chat.getState().openConversation(ref)
  }
  await eventually(() => expect(words() || undefined).toBe(draft))
  await chat.getState().refreshThread()
  expect(arrived(chat).slice(before)).toEqual(stored)
  expect(notices.getState().notices.map(({ text }) => text)).toEqual(
    refused ? ['Jonas Berg: plan.pdf er sendt, og kunne ikke slettes.'] : [],
  )
})

test('a file that is cancelled as soon as it is on its way is deleted, too, if it has left by then', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const answer = stubUploads(wire.fetch, { lag: 50 })()
  const ref = await openDirect(chat)
  const before = arrived(chat).length
  const { state, items } = setUp(chat, undefined, systemClock)
  state.stageAttachments([file('feil.pdf')], { conversationId: ref, status: 'queued', caption: 'Se her' })
  await eventually(() => expect(wire.count('/attachments')).toBe(1))
  expect(items()).toMatchObject([{ status: 'uploading', progress: 0 }])
  state.cancelAttachment(items()[0]!.id)
  await eventually(() => expect(items()).toMatchObject([{ progress: 1 }]))
  answer()
  await eventually(() => expect(chat.getState().drafts.getState().texts[ref]).toBe('Se her'))
  await chat.getState().refreshThread()
  expect(arrived(chat).slice(before)).toEqual([])
})

test('what was sent on a line that is known to be dead goes at once when it is removed', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  stubUploads(wire.fetch)
  const ref = await openDirect(chat)
  const { state, items } = setUp(chat)
  wire.isDown = true
  await chat.getState().refreshConversations()
  expect(chat.getState().offline).toBe(true)
  const [id] = state.stageAttachments([file('plan.pdf')], { conversationId: ref, status: 'queued', caption: 'Se her' })
  await eventually(() => expect(items()).toMatchObject([{ status: 'failed', error: 'Ingen nettforbindelse' }]))
  state.discardAttachment(id!)
  expect([items(), chat.getState().drafts.getState().texts[ref]]).toEqual([[], 'Se her'])
})

test('a file of which only the answer got lost has arrived, also when that shows later', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  stubUploads(wire.fetch)
  const ref = await openDirect(chat)
  const before = arrived(chat).length
  const { queue, state, items } = setUp(chat)
  const statuses = new Set<string>()
  queue.subscribe(({ items: [item] }) => item && statuses.add(item.status))
  const { faults } = office.workspace
  // The line breaks for longer, or the login has run out.
  for (const status of [200, 503, 401]) {
    statuses.clear()
    faults.add({ path: '/attachments', method: 'POST', cut: true, times: 1 })
    if (status !== 200) faults.add({ path: '/messages', method: 'GET', status, times: 2 })
    state.stageAttachments([file(`plan ${status}.pdf`)], { conversationId: ref, status: 'queued' })
    await eventually(() => expect(items()).toEqual([]))
    expect(statuses.has('failed')).toBe(status !== 200)
  }
  expect(arrived(chat).slice(before)).toEqual([['plan 200.pdf', ''], ['plan 503.pdf', ''], ['plan 401.pdf', '']])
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

test('words whose file is taken back return to the field, below what stands there', async () => {
  const cache = createChatCache(memoryDatabase())
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { cache, fetch: wire.fetch })
  const ref = await openDirect(chat)
  const { state, items } = setUp(chat)
  const draft = (from = chat) => from.getState().drafts.getState().texts[ref]
  const send = (name: string, words: string) => {
    state.stageFiles([file(name)], { conversationId: ref })
    state.sendStaged(ref, words)
  }
  office.workspace.faults.add({ path: '/attachments', delay: 300 })
  send('under veis.pdf', 'Her er planen')
  await eventually(() => expect(items()[0]).toMatchObject({ status: 'uploading' }))
  chat.getState().saveDraft(ref, 'Neste melding')
  state.cancelAttachment(items()[0]!.id)
  await eventually(() => expect(draft()).toBe('Neste melding\nHer er planen'))
  await eventually(() => expect(items()).toEqual([]))

  chat.getState().saveDraft(ref, '')
  wire.isDown = true
  send('uten nett.pdf', 'Og tallene')
  await eventually(() => expect(items()[0]).toMatchObject({ status: 'failed' }))
  state.discardAttachment(items()[0]!.id)
  expect(draft()).toBe('Og tallene')

  // Files live as long as the page, their words don't end with it.
  chat.getState().saveDraft(ref, 'Halvveis')
  send('tapt.pdf', 'Les dette')
  const kept = async () => (await cache.loadDrafts(chat.getState().session)).map(({ body }) => body)
  await eventually(async () => expect(await kept()).toEqual(['Halvveis', 'Les dette']))
  const restarted = await office.signIn(INGRID, { cache })
  await eventually(() => expect(draft(restarted)).toBe('Halvveis\nLes dette'))
})

test('words whose file arrives while the page ends, or soon after, are no draft at the next start', async () => {
  const cache = createChatCache(memoryDatabase())
  const chat = await office.signIn(INGRID, { cache })
  const ref = await openDirect(chat)
  const { client, saveDraft, keepCaptions, session } = chat.getState()
  saveDraft(ref, 'Halvveis')
  const caption = { conversationId: ref, isUploading: true, hasLeft: true }
  const arrive = (name: string) => postAttachment(client, ref, file(name), { clientToken: name })
  keepCaptions(['før', 'etter', 'aldri'].map(name => ({ ...caption, name, text: `Tekst ${name}`, upload: name })))
  const kept = async () => (await cache.loadDrafts(session)).map(({ body }) => body)
  await eventually(async () => expect(await kept()).toHaveLength(4))
  await arrive('før')

  // Half a minute passes when the test says so.
  const waiting: (() => void)[] = []
  const clock: Clock = {
    ...systemClock,
    setTimeout: (run, ms) => (ms === 5000 || ms === 10_000 || ms === 15_000 ? waiting.push(run) : systemClock.setTimeout(run, ms)),
  }
  const restarted = await office.signIn(INGRID, { cache, clock })
  const text = () => restarted.getState().drafts.getState().texts[ref]
  const lookAgain = () => waiting.splice(0).forEach(run => run())
  // Whoever signs out now is asked about these words, too.
  await eventually(async () => expect(await kept()).toEqual(['Tekst etter', 'Tekst aldri', 'Halvveis']))
  expect(restarted.getState().countOwnDrafts()).toBe(1)
  await arrive('etter')
  await eventually(() => {
    lookAgain()
    expect(text()).toBe('Halvveis\nTekst aldri')
  })
})

test('where the list names no tokens, only a later message with the same file and words is the one', async () => {
  const cache = createChatCache(memoryDatabase())
  const { fetch } = createWire(office.workspace, INGRID)
  const world = { cache, fetch: withoutTokens(fetch) }
  const chat = await office.signIn(INGRID, world)
  const ref = await openDirect(chat)
  const { client, keepCaptions, session } = chat.getState()
  const post = (name: string, body: string, clientToken: string) =>
    postAttachment(client, ref, file(name), { body, clientToken }).then(() => chat.getState().refreshThread())
  await post('plan.pdf', 'Se vedlagt', 'i går')
  const after = newestSeq(chat.getState(), ref)
  const sent = (name: string, text: string, upload: string) =>
    ({ conversationId: ref, isUploading: true, hasLeft: true, after, name, text, upload })
  keepCaptions([sent('plan.pdf', 'Se vedlagt', 'aldri'), sent('tall.pdf', 'Her er tallene', 'fremme')])
  await post('tall.pdf', 'Her er tallene', 'fremme')
  await post('andre tall.pdf', 'Se vedlagt', 'noe annet')
  await eventually(async () => expect(await cache.loadDrafts(session)).toHaveLength(2))
  const restarted = await office.signIn(INGRID, { ...world, clock: fastClock() })
  await eventually(async () => expect(await cache.loadDrafts(session)).toEqual([]))
  expect(restarted.getState().drafts.getState().texts[ref]).toBe('Se vedlagt')
})

test('words that have arrived are found below all that was written since, and are a draft again when they were deleted', async () => {
  const cache = createChatCache(memoryDatabase())
  const chat = await office.signIn(INGRID, { cache })
  const ref = await openDirect(chat)
  const { client, keepCaptions, session } = chat.getState()
  const caption = { conversationId: ref, isUploading: true, hasLeft: true, after: newestSeq(chat.getState(), ref) }
  const arrive = (name: string) => postAttachment(client, ref, file(name), { clientToken: name })
  keepCaptions(['fremme', 'slettet'].map(name => ({ ...caption, name, text: `Tekst ${name}`, upload: name })))
  await eventually(async () => expect(await cache.loadDrafts(session)).toHaveLength(2))
  await arrive('fremme')
  const { message } = await arrive('slettet')
  await removeMessage(client, ref, message!.message_seq)
  office.write(JONAS, ref, ...Array.from({ length: 60 }, (_, place) => `Nr. ${place}`))
  const restarted = await office.signIn(INGRID, { cache, clock: fastClock() })
  await eventually(async () => expect(await cache.loadDrafts(session)).toEqual([]))
  expect(restarted.getState().drafts.getState().texts[ref]).toBe('Tekst slettet')
})

test('words whose file fails after another account has opened wait for their own', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { cache: createChatCache(memoryDatabase()), fetch: wire.fetch })
  const ref = await openDirect(chat)
  const { state, items } = setUp(chat)
  const { session, drafts } = chat.getState()
  office.workspace.faults.add({ path: '/attachments', delay: 100, status: 500 })
  state.stageFiles([file('under veis.pdf'), file('venter.pdf'), file('også.pdf')], { conversationId: ref })
  state.sendStaged(ref, 'Fra Ingrid')
  await eventually(() => expect(items()[0]).toMatchObject({ status: 'uploading' }))
  await chat.getState().adoptSession({ ...session!, me: JONAS })
  await eventually(() => expect(items()).toEqual([]))
  expect(drafts.getState().texts[ref]).toBeUndefined()
  await chat.getState().switchAccount(0)
  await eventually(() => expect(drafts.getState().texts[ref]).toBe('Fra Ingrid'))
})

test.each([
  ['the app ends there', false],
  ['their own opens again before that', true],
])('words whose file fails under another account are there once, also when %s', async (_, comesBack) => {
  const cache = createChatCache(memoryDatabase())
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { cache, fetch: wire.fetch })
  const ref = await openDirect(chat)
  const { state, items } = setUp(chat)
  const { session } = chat.getState()
  const draft = (from: ChatStore) => from.getState().drafts.getState().texts[ref]
  office.workspace.faults.add({ path: '/attachments', status: 500 })
  state.stageFiles([file('under veis.pdf')], { conversationId: ref })
  const answer = await wire.hold('/attachments', async () => state.sendStaged(ref, 'Fra Ingrid'))
  await chat.getState().adoptSession({ ...session!, me: JONAS })
  if (comesBack) await chat.getState().switchAccount(0)
  await eventually(async () => expect(await cache.loadDrafts(session)).toMatchObject([{ body: 'Fra Ingrid' }]))
  expect(draft(chat)).toBeFalsy()
  await answer()
  if (comesBack) {
    await eventually(() => expect(items()).toMatchObject([{ status: 'failed' }]))
    state.discardAttachment(items()[0]!.id)
  }
  await eventually(() => expect(items()).toEqual([]))
  const last = comesBack ? chat : await office.signIn(INGRID, { cache, clock: fastClock() })
  await eventually(() => expect(draft(last)).toBe('Fra Ingrid'))
})

test('words don\'t go to a file that may have arrived without them', async () => {
  const { fetch } = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch })
  stubUploads(fetch)
  const ref = await openDirect(chat)
  const before = arrived(chat).length
  const { state, items } = setUp(chat)
  const { faults } = office.workspace
  faults.add({ path: '/attachments', method: 'POST', status: 413, times: 1 })
  faults.add({ path: '/attachments', method: 'POST', cut: true, times: 1 })
  faults.add({ path: '/messages', method: 'GET', status: 503 })
  state.stageFiles([file('en.pdf'), file('to.pdf')], { conversationId: ref })
  state.sendStaged(ref, 'Se her')
  await eventually(() => expect(items()).toMatchObject([{ status: 'failed' }, { status: 'failed' }]))
  state.discardAttachment(items()[0]!.id)
  faults.clear()
  await eventually(() => expect(items()).toEqual([]))
  expect([arrived(chat).slice(before), chat.getState().drafts.getState().texts[ref]]).toEqual([[['to.pdf', '']], 'Se her'])
})

test('a picture is not taken for another one of that name where the list names no tokens', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: withoutTokens(wire.fetch) })
  stubUploads(wire.fetch)
  const ref = await openDirect(chat)
  const before = arrived(chat).length
  const { state, items } = setUp(chat)
  office.workspace.faults.add({ path: '/attachments', method: 'POST', status: 500, times: 1 })
  state.stageFiles([file('image.png'), file('image.png')], { conversationId: ref })
  state.sendStaged(ref)
  await eventually(() => expect(items()).toMatchObject([{ status: 'failed' }]))
  state.discardAttachment(items()[0]!.id)
  await eventually(() => expect(items()).toEqual([]))
  await chat.getState().refreshThread()
  expect([arrived(chat).slice(before), wire.count('DELETE')]).toEqual([[['image.png', '']], 0])
})

test('a file waits until it is certain that its conversation is not a secure one', async () => {
  const chat = await office.signIn(INGRID)
  const ref = await openDirect(chat)
  const before = arrived(chat).length
  const { state, items } = setUp(chat)
  const rows = chat.getState().conversations
  const secret = rows.find(row => row.mode === 'secure')!.conversation_id
  office.workspace.faults.add({ path: '/conversations', method: 'GET', status: 503 })
  chat.setState({ conversations: [] })
  for (const conversationId of [ref, secret]) {
    state.stageAttachments([file('plan.pdf')], { conversationId, status: 'queued', caption: 'Se her' })
  }
  await eventually(() => expect(items()).toMatchObject([{ ready: true }, { ready: true }]))
  expect(items()).toMatchObject([{ status: 'queued' }, { status: 'queued' }])
  office.workspace.faults.clear()
  await chat.getState().refreshConversations()
  await eventually(() => expect(items()).toMatchObject([{ conversationId: secret, status: 'failed' }]))
  expect(arrived(chat).slice(before)).toEqual([['plan.pdf', 'Se her']])
})

test('an answer without a message is none, and the file goes again', async () => {
  const chat = await office.signIn(INGRID)
  const ref = await openDirect(chat)
  const before = arrived(chat).length
  const { state, items } = setUp(chat)
  office.workspace.faults.add({ path: '/attachments', method: 'POST', status: 200, body: {}, times: 1 })
  const [id] = state.stageAttachments([file('plan.pdf')], { conversationId: ref, status: 'queued' })
  await eventually(() => expect(items()).toMatchObject([{ status: 'failed', error: 'Kunne ikke laste opp filen' }]))
  state.retryAttachment(id!)
  await eventually(() => expect(arrived(chat).slice(before)).toEqual([['plan.pdf', '']]))
})

test('an upload can be cancelled, and tried again after the network was lost', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const ref = await openDirect(chat)
  const before = arrived(chat).length
  // A finished item stays until the test lets it go: a busy machine would look too late.
  const leaving: (() => void)[] = []
  const { state, items } = setUp(chat, undefined, { ...fastClock(), setTimeout: leave => leaving.push(leave) })
  office.workspace.faults.add({ path: '/attachments', delay: 50, times: 1 })
  const [cancelled] = state.stageAttachments([file('angret.pdf')], { conversationId: ref, status: 'queued' })
  await eventually(() => expect(items()[0]).toMatchObject({ status: 'uploading' }))
  state.cancelAttachment(cancelled!)
  await eventually(() => expect(items()[0]).toMatchObject({ status: 'cancelled', error: undefined }))
  leaving.forEach(leave => leave())
  expect(items()).toEqual([])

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
