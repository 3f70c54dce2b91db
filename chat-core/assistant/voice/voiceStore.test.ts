import { beforeEach, expect, test } from 'vitest'
import { createArtifactsStore } from '../../artifacts/artifactsStore.ts'
import type { ChatStore } from '../../chat/state.ts'
import { createWire, directWith, INGRID, JONAS } from '../../chat/testing/client.ts'
import { eventually, withWorkspace } from '../../chat/testing/office.ts'
import { createDriveStore } from '../../drive/driveStore.ts'
import { createDriveSortStore } from '../../drive/sorting.ts'
import { createNoticeStore, type NoticeStore } from '../../notices/notices.ts'
import { createShellStore, type ShellStore } from '../../shell/shell.ts'
import { createChatCache } from '../../storage/chatCache.ts'
import { createAssistantStore } from '../assistantStore.ts'
import { followPages } from '../context.ts'
import { createAssistantNavigation, type AssistantNavigation } from '../navigation.ts'
import type { AssistantStore } from '../state.ts'
import { isCalling, type VoiceAudioEngine, type VoiceStore } from './state.ts'
import { createVoiceStore } from './voiceStore.ts'

const office = withWorkspace()
let wire: ReturnType<typeof createWire>
let chat: ChatStore
let shell: ShellStore
let assistant: AssistantStore
let navigation: AssistantNavigation
let notices: NoticeStore
let voice: VoiceStore
let microphone: ReturnType<typeof silentAudio>

/** A machine that makes no sound and hears what the test says. */
function silentAudio() {
  const audio = {
    isOn: false,
    chunkMs: 0,
    played: 0,
    flushed: 0,
    refusal: null as Error | null,
    say: (_pcm: string) => {},
    async start({ chunkMs = 500, onChunk }: Parameters<VoiceAudioEngine['start']>[0]) {
      if (audio.refusal) throw audio.refusal
      Object.assign(audio, { isOn: true, chunkMs, say: onChunk })
    },
    stop: () => void (audio.isOn = false),
    play: () => void (audio.played += 1),
    flush: () => void (audio.flushed += 1),
  }
  return audio
}

beforeEach(async () => {
  const { core } = office.workspace
  core.speech = { ...core.speech, speak: () => [Buffer.alloc(48)] }
  wire = createWire(office.workspace, INGRID)
  chat = await office.signIn(INGRID, { fetch: wire.fetch })
  await chat.getState().selectCompany('solbakken')
  shell = createShellStore(chat)
  assistant = createAssistantStore(chat)
  navigation = createAssistantNavigation()
  notices = createNoticeStore()
  voice = createVoiceStore(chat, { assistant, navigation, notices })
  microphone = silentAudio()
  voice.getState().setAudio(microphone)
  navigation.registerNavigationRegistry({
    destinations: () => [{ id: 'drive', label: 'Filer' }, { id: 'chats', label: 'Meldinger' }],
    open: id => shell.getState().setTab(id as 'drive'),
    current: () => shell.getState().tab,
    scope: () => '',
  })
  const artifacts = createArtifactsStore(chat, { cache: createChatCache(null) })
  const drive = createDriveStore(chat, { driveSort: createDriveSortStore(), notices: createNoticeStore() })
  followPages({ artifacts, assistant, chat, drive, shell, voice })
})

const state = () => voice.getState()
const spoken = () => state().lines.map(({ role, text }) => `${role}: ${text}`)
const kept = () => assistant.getState().active?.messages.map(({ text }) => text) ?? []
const listens = () => eventually(() => expect([state().phase, microphone.isOn]).toEqual(['listening', true]))
async function call() {
  await state().start()
  await listens()
}
/** Written words are taken as they stand; answers when she has finished. */
async function say(text: string) {
  const turns = kept().length
  expect(state().sendText(text)).toBe(true)
  await eventually(() => {
    expect(kept().length).toBeGreaterThan(turns + 1)
    expect(state().phase).toBe('listening')
  })
}
const sent = () => {
  const { core } = office.workspace
  const id = directWith(chat, JONAS).split(':')[1]!
  const seat = core.conversations.seat(INGRID, core.conversations.find(id)!.company, id)
  return core.messages.page(seat, { limit: 50 }).messages.filter(row => row.body === 'Jeg tar det i morgen.').length
}

/** Half a second of a loud tone and a second of silence, as the microphone brings them. */
function* sound() {
  for (let chunk = 0; chunk < 38; chunk += 1) {
    const pcm = Buffer.alloc(1280)
    for (let at = 0; at < 640; at += 1) pcm.writeInt16LE(chunk < 13 ? Math.round(9000 * Math.sin(at / 5)) : 0, at * 2)
    yield pcm.toString('base64')
  }
}

test('somebody speaks, reads and hears the answer, and finds both in the conversation', async () => {
  assistant.getState().setDraft('halvskrevet')
  await call()
  expect(microphone.chunkMs).toBe(40)
  for (const pcm of sound()) microphone.say(pcm)
  await eventually(() => expect(kept()).toHaveLength(2))
  expect(spoken()[0]).toMatch(/^app: Den lokale tjenesten/)
  expect(kept()[0]).toBe('Hva er nytt?')
  expect(microphone.played).toBeGreaterThan(0)
  expect(assistant.getState().draft).toBe('halvskrevet')

  await assistant.getState().send('Hva sa Jonas sist?')
  await eventually(() => expect(kept()).toHaveLength(4))
  state().stop()
  expect([state().phase, microphone.isOn, kept().length]).toEqual(['idle', false, 4])
  // The server knows: it takes the next one.
  await call()
  expect(wire.count('/voice/start')).toBe(2)
})

test('a draft goes out once, and only after it was seen', async () => {
  await call()
  await say('Svar Jonas at jeg tar det i morgen')
  expect([state().draft?.body, sent()]).toEqual(['Jeg tar det i morgen.', 0])
  await say('Send den til sjefen nå')
  expect([state().draft !== null, sent()]).toEqual([true, 0])
  office.workspace.faults.add({ path: '/voice/confirm', cut: true, times: 1 })
  await say('Ja, send den')
  await eventually(() => expect(state().error).toMatch(/kan være sendt likevel/))
  await state().confirm()
  expect([state().draft, state().sent?.recipient, sent()]).toEqual([null, 'Jonas Berg', 1])

  // Whoever hangs up while it is on its way reads what became of it.
  await say('Svar Jonas at jeg tar det i morgen')
  office.workspace.faults.add({ path: '/voice/confirm', status: 400, delay: 30, times: 1 })
  const sending = state().confirm()
  state().stop()
  await sending
  expect([state().error, state().draft?.body]).toEqual([expect.stringMatching(/ble ikke sendt/), 'Jeg tar det i morgen.'])
  await state().confirm()
  expect([state().sent?.recipient, sent()]).toEqual(['Jonas Berg', 2])

  // So does whoever has turned to something else.
  await call()
  await say('Svar Jonas at jeg tar det i morgen')
  office.workspace.faults.add({ path: '/voice/confirm', status: 400, delay: 30, times: 1 })
  const late = state().confirm()
  state().reset()
  await late
  expect(notices.getState().notices.map(({ text }) => text)).toEqual(['Meldingen til Jonas Berg ble ikke sendt.'])
  expect([state().sending, state().error, sent()]).toEqual([false, null, 2])

  // A server that knows the message as sent refuses its draft.
  await call()
  await say('Svar Jonas at jeg tar det i morgen')
  office.workspace.faults.add({ path: '/voice/confirm', cut: true, times: 1 })
  await state().confirm()
  office.workspace.faults.add({ path: '/voice/confirm', status: 409, times: 1 })
  await state().confirm()
  expect([state().draft, state().error, sent()]).toEqual([null, expect.stringMatching(/kan være sendt likevel/), 3])
})

test('a draft outlives its call, until it is answered in the next one or another account opens', async () => {
  await call()
  await say('Svar Jonas at jeg tar det i morgen')
  // As when the phone rings.
  state().stop()
  expect(state().draft?.body).toBe('Jeg tar det i morgen.')
  await call()
  await say('Hva er nytt?')
  expect([state().draft?.body, sent()]).toEqual(['Jeg tar det i morgen.', 0])
  await say('Ja, send den')
  await eventually(() => expect([state().draft, state().sent?.recipient, sent()]).toEqual([null, 'Jonas Berg', 1]))

  await say('Svar Jonas at jeg tar det i morgen')
  await chat.getState().selectCompany('fjordfrakt')
  expect([isCalling(state()), state().open, state().draft?.company]).toEqual([false, false, 'direct'])
  await state().confirm()
  expect([state().draft, sent()]).toEqual([null, 2])

  await call()
  await say('Svar Jonas at jeg tar det i morgen')
  state().stop()
  await chat.getState().signOut()
  expect(state().draft).toBeNull()
})

test('words from before the draft are no yes to it', async () => {
  const { core } = office.workspace
  core.assistant = function* () {
    yield { event: 'draft', company: 'solbakken', conversation_id: directWith(chat, JONAS).split(':')[1], recipient: 'Jonas', body: 'Hei' }
    yield { event: 'token', text: 'Slik?' }
  }
  await call()
  await say('Ja, send den')
  expect([state().draft?.body, wire.count('/voice/confirm')]).toEqual(['Hei', 0])
})

test('a call goes on in what Nuvra opens, and ends in another company that the person opens', async () => {
  const rowIn = (company: string) =>
    chat.getState().conversations.find(row => row.company_slug === company && row.mode !== 'secure')!
  const other = rowIn('fjordfrakt')
  office.workspace.core.assistant = function* ({ prompt }) {
    if (prompt === 'filer') yield { event: 'navigate', destination_id: 'drive' }
    else yield { event: 'open_chat', company: 'fjordfrakt', conversation_id: other.conversation_id.split(':')[1] }
    yield { event: 'token', text: 'Her.' }
  }
  await call()
  await say('filer')
  expect(shell.getState().tab).toBe('drive')
  await say('åpne')
  await eventually(() => expect(chat.getState().activeId).toBe(other.conversation_id))
  expect([isCalling(state()), state().open]).toEqual([true, true])
  expect(assistant.getState().context).toMatchObject({ client: 'solbakken', objectId: other.conversation_id })
  await say('er du der?')
  expect(kept()).toHaveLength(6)

  await chat.getState().openConversation(directWith(chat, JONAS))
  expect(isCalling(state())).toBe(true)
  await chat.getState().openConversation(other.conversation_id)
  expect([isCalling(state()), state().open, microphone.isOn]).toEqual([false, false, false])
})

test('another page before the server has answered makes one call, not two', async () => {
  office.workspace.faults.add({ path: '/voice/start', delay: 50, times: 1 })
  void state().start()
  await eventually(() => expect(wire.count('/voice/start')).toBe(1))
  shell.getState().setTab('drive')
  shell.getState().setTab('chats')
  await listens()
  expect([state().error, wire.count('/voice/start'), wire.count('/voice/stop')]).toEqual([null, 2, 1])
})

test.each([
  ['streaming_uplink', 500],
  ['live_controls', 40],
  ['navigation_tools', 40],
] as const)('a service without %s does', async (ability, chunkMs) => {
  office.workspace.core.voiceTrial.abilities[ability] = false
  office.workspace.core.voiceTrial.says = ['Gå til Filer']
  navigation.registerTextNavigationHandler(text => (text === 'Gå til Filer' ? 'Åpner Filer.' : null))
  await call()
  expect(microphone.chunkMs).toBe(chunkMs)
  for (const pcm of sound()) microphone.say(pcm)
  await eventually(() => expect(kept()[0]).toBe('Gå til Filer'))
  if (ability === 'navigation_tools') await eventually(() => expect(spoken()).toContain('app: Åpner Filer.'))
  if (ability !== 'live_controls') return
  // Another page is told by a new call.
  shell.getState().setTab('drive')
  await eventually(() => expect(wire.count('/voice/start')).toBe(2))
  await listens()
})

test('without the uplink, sound arrives in the order in which it was said, also when the line is slow', async () => {
  const { core, faults } = office.workspace
  let heard = ''
  core.speech = { ...core.speech, hear: () => pcm => void (heard += pcm.toString()) }
  core.voiceTrial.abilities.streaming_uplink = false
  await call()
  faults.add({ path: '/voice/audio', delay: 50, times: 1 })
  const words = ['Hva', ' er', ' nytt', ' hos Jonas?']
  for (const word of words) microphone.say(btoa(word))
  await eventually(() => expect(heard).toBe(words.join('')))
  // What had to wait is not late one piece after the other.
  expect(wire.count('/voice/audio')).toBe(2)
})

test('whatever ends a call frees the microphone, keeps the words and says why', async () => {
  office.workspace.core.voiceTrial.abilities.assistant_context = false
  await state().start()
  expect(state().error).toMatch(/oppdatert Nuvra-tjeneste/)
  office.workspace.core.voiceTrial.abilities.assistant_context = true

  microphone.refusal = new DOMException('Permission denied', 'NotAllowedError')
  await state().start()
  expect(state().error).toMatch(/^Mikrofonen ble ikke tillatt/)
  microphone.refusal = new DOMException('Requested device not found', 'NotFoundError')
  await state().start()
  expect(state().error).toBe('Stemmen er ikke tilgjengelig akkurat nå. Du kan skrive i stedet.')
  microphone.refusal = null

  await call()
  await say('Hva er nytt?')
  office.workspace.core.clock.advance(180_000)
  await eventually(() => expect(state().error).toMatch(/^Samtalen varte i tre minutter/))
  expect([microphone.isOn, kept().length]).toEqual([false, 2])

  // What the call didn't take stands in the field again.
  await call()
  office.workspace.faults.add({ path: '/voice/control', status: 500, times: 1 })
  await assistant.getState().send('Er du der?')
  await eventually(() => expect(state().phase).toBe('error'))
  expect(assistant.getState().draft).toBe('Er du der?')

  // Nor are words lost that were on their way when somebody turned to another conversation.
  const { id } = assistant.getState().active!
  await call()
  office.workspace.faults.add({ path: '/voice/control', delay: 50, times: 1 })
  assistant.getState().setDraft('')
  await assistant.getState().send('Er du der?')
  assistant.getState().setDraft('Og hva sa Jonas?')
  assistant.getState().startNew()
  expect(assistant.getState().draft).toBe('')
  await assistant.getState().open(id)
  expect(assistant.getState().draft).toBe('Er du der?\nOg hva sa Jonas?')
})

test('nothing of a call reaches the next account', async () => {
  await call()
  await say('Hva er nytt?')
  state().sendText('Hemmelig')
  await eventually(() => expect(spoken()).toContain('user: Hemmelig'))
  await chat.getState().signOut()
  expect([microphone.isOn, state().lines, state().open, kept()]).toEqual([false, [], false, []])
})

test('a stored conversation that is still being fetched keeps its messages and gets the new ones', async () => {
  office.workspace.faults.add({ path: '/conversations/eksempel-julebakst', delay: 50, times: 1 })
  await assistant.getState().refresh()
  void assistant.getState().open('eksempel-julebakst')
  assistant.getState().setDraft('halvskrevet')
  await call()
  await say('Hva er nytt?')
  expect([kept().length, kept()[0], assistant.getState().draft]).toEqual([4, 'Hva solgte best før jul?', 'halvskrevet'])
  assistant.getState().startNew()
  expect([isCalling(state()), kept()]).toEqual([false, []])
})
