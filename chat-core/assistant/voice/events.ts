/** What the server says during a call. */
import { makeRef } from '../../api/refs.ts'
import { sendVoiceControl, type VoiceDraft, type VoiceEvent } from '../../api/voice.ts'
import type { ChatStore } from '../../chat/state.ts'
import type { Clock } from '../../clock.ts'
import { isRecord, textOf } from '../../values.ts'
import type { AssistantNavigation } from '../navigation.ts'
import type { AssistantStore, TranscriptLine } from '../state.ts'
import type { Call, VoiceAudioEngine, VoiceStore } from './state.ts'
import { appendTranscript, isConfirmUtterance, isDiscardUtterance, voiceErrorText, voiceTexts } from './words.ts'

type World = {
  chat: ChatStore
  assistant: AssistantStore
  navigation: AssistantNavigation
  clock: Clock
  audio: () => VoiceAudioEngine | null
  /** Ends the call, unless it is over already. */
  end: (call: Call, text?: string) => void
  isOn: (call: Call) => boolean
  /** A message has been written in this call. */
  onDraft: (call: Call) => void
}

/** Answers what takes each event of a running call. */
export function createLiveEvents(store: VoiceStore, world: World): (call: Call, event: VoiceEvent) => void {
  const { assistant, audio, chat, clock, end, isOn, navigation, onDraft } = world
  const { getState: get, setState: set } = store

  function add(call: Call, role: TranscriptLine['role'], text: string) {
    set({ lines: appendTranscript(get().lines, role, text, { isOpen: call.isLineOpen, now: clock.now() }) })
    call.isLineOpen = true
  }
  /** A remark of the app itself stands alone. */
  function remark(call: Call, text: string) {
    call.isLineOpen = false
    add(call, 'app', text)
    call.isLineOpen = false
  }

  return (call, event) => {
    switch (event.type) {
      case 'transport_ready':
        return call.uplink?.acknowledge()
      case 'ready':
        return set({ phase: 'listening', status: 'Si hva du lurer på. Du kan avbryte når som helst.' })
      case 'audio':
        audio()?.play(textOf(event.pcm))
        return set({ phase: 'speaking', status: 'Snakk for å avbryte.' })
      case 'interrupted':
        audio()?.flush()
        return set({ phase: 'listening', status: '' })
      case 'status':
        return set({ phase: 'thinking', status: textOf(event.text) })
      case 'notice':
        return remark(call, textOf(event.text))
      case 'transcript':
        if (event.role === 'user') call.unheard = ''
        return add(call, event.role === 'user' ? 'user' : 'assistant', textOf(event.text))
      case 'turn_complete':
        return endTurn(call)
      case 'draft': {
        const draft = readDraft(event.draft)
        if (!draft) return
        call.beforeDraft = new Set(get().lines.map(({ id }) => id))
        onDraft(call)
        return set({ draft, sent: null })
      }
      case 'draft_discarded':
        return set({ draft: null })
      case 'navigate':
        return void navigate(call, event.destination_id, event.request_id)
      case 'action':
        return event.action === 'open_chat' ? void openChat(event.company, event.conversation_id) : undefined
      case 'ended':
        return end(call, event.reason === 'time_limit' ? voiceTexts.timeLimit : undefined)
      case 'error':
        return end(call, voiceTexts.unavailable)
    }
  }

  function endTurn(call: Call) {
    const said = get().lines.findLast(({ role }) => role === 'user')
    call.isLineOpen = false
    set({ phase: 'listening', status: '' })
    keep()
    if (!said || said.id === call.followedLine) return
    const answer = call.navigationTools ? null : lead(() => navigation.runTextNavigation(said.text))
    if (answer) {
      call.followedLine = said.id
      remark(call, answer)
      return set({ status: answer })
    }
    if (!get().draft || call.beforeDraft.has(said.id)) return
    const act = isConfirmUtterance(said.text) ? get().confirm : isDiscardUtterance(said.text) ? get().discard : null
    if (!act) return
    call.followedLine = said.id
    void act()
  }

  function keep() {
    assistant.getState().appendVoice(get().lines)
    void assistant.getState().persist()
  }

  /** Runs what opens a page: the page is then of Nuvra's choosing, not of the person's. */
  function lead<Answer>(open: () => Answer): Answer {
    set({ leading: true })
    try {
      return open()
    } finally {
      set({ leading: false })
    }
  }

  async function navigate(call: Call, destination: unknown, request: unknown) {
    if (!call.navigationTools || typeof destination !== 'string' || typeof request !== 'string') return
    if (call.navigated.has(request)) return
    call.navigated.add(request)
    try {
      const ok = await lead(() => navigation.navigateAndWait(destination))
      if (isOn(call)) await sendVoiceControl(call.client, call.id, { type: 'result', request_id: request, ok })
    } catch (error) {
      end(call, voiceErrorText(error))
    }
  }

  async function openChat(company: unknown, id: unknown) {
    if (typeof id !== 'string' || !id) return
    set({ leading: true })
    try {
      const ref = makeRef(textOf(company), id)
      const opened = chat.getState().openConversation(ref)
      // One that isn't in the list yet is fetched first. From then on the person may go where they like.
      if (chat.getState().activeId !== ref) await opened
    } catch {
      // The chat itself says what it can't open.
    } finally {
      set({ leading: false })
    }
  }
}

function readDraft(value: unknown): VoiceDraft | null {
  if (!isRecord(value) || typeof value.draft_id !== 'string' || typeof value.body !== 'string') return null
  return { ...value, recipient: textOf(value.recipient), company: textOf(value.company) } as VoiceDraft
}
