import { createStore } from 'zustand/vanilla'
import {
  openVoiceLive, openVoiceUplink, postVoiceAudio, sendVoiceControl, startVoiceCall, stopVoiceCall, type VoicePayload,
} from '../../api/voice.ts'
import { onAccountChange } from '../../chat/accountChange.ts'
import type { ChatStore } from '../../chat/state.ts'
import { systemClock, type Clock } from '../../clock.ts'
import { SingleFlight } from '../../flights.ts'
import type { NoticeStore } from '../../notices/notices.ts'
import type { AssistantContext } from '../context.ts'
import { hasText } from '../messages.ts'
import type { AssistantNavigation } from '../navigation.ts'
import type { AssistantStore } from '../state.ts'
import { createDrafts } from './drafts.ts'
import { createLiveEvents } from './events.ts'
import { isCalling, type Call, type VoiceAudioEngine, type VoiceState, type VoiceStore } from './state.ts'
import { voiceErrorText, voiceTexts } from './words.ts'

type VoiceWorld = { assistant: AssistantStore; navigation: AssistantNavigation; notices: NoticeStore; clock?: Clock }

const silence = {
  open: false,
  minimized: false,
  phase: 'idle',
  status: '',
  level: 0,
  lines: [],
  draft: null,
  sending: false,
  sent: null,
  error: null,
  leading: false,
} satisfies Partial<VoiceState>

/** Calls with Nuvra. What is said in one goes into the open conversation with her. */
export function createVoiceStore(
  chat: ChatStore,
  { assistant, navigation, notices, clock = systemClock }: VoiceWorld,
): VoiceStore {
  let audio: VoiceAudioEngine | null = null
  let call: Call | null = null
  /** The one in which the newest draft was written, also when it is over. */
  let draftCall: Call | null = null
  /** The server allows one call at a time, so the next one waits until this is done. */
  let ending: Promise<unknown> = Promise.resolve()

  const store = createStore<VoiceState>()((set, get, api) => {
    const { forget, ...drafts } = createDrafts(api, chat, notices, () => draftCall)
    return {
      ...silence,
      ...drafts,
      supported: false,
      start,
      stop,
      sendText,
      contextChanged,
      setAudio(next) {
        audio = next
        set({ supported: next !== null })
      },
      openPanel: () => set({ open: true, minimized: false }),
      minimize() {
        stop()
        set({ open: true, minimized: true })
      },
      closePanel() {
        stop()
        set({ open: false })
      },
      reset({ keepsDraft = false } = {}) {
        // What is half said belongs nowhere else.
        if (get().lines.length > 0) set({ lines: [] })
        stop()
        const { draft, sending } = get()
        if (keepsDraft) return set({ ...silence, draft, sending })
        forget()
        draftCall = null
        set(silence)
      },
    }
  })
  const { getState: get, setState: set } = store
  const isOn = (mine: Call) => call === mine
  const onDraft = (mine: Call) => void (draftCall = mine)
  const take = createLiveEvents(store, { assistant, audio: () => audio, chat, clock, end, isOn, navigation, onDraft })
  assistant.getState().joinCall({
    take(text) {
      if (sendText(text)) return true
      // A written answer and a spoken one at once would be too much.
      stop()
      return false
    },
    leave() {
      if (call) stop()
    },
  })
  onAccountChange(chat, () => get().reset())
  return store

  async function start(): Promise<void> {
    const { active, context, startNew, streaming } = assistant.getState()
    const { client, company: home, session } = chat.getState()
    if (!audio || isCalling(get()) || streaming || !session) return
    const company = context.client || home
    if (!company) return set({ error: voiceTexts.noCompany })
    if (active?.readOnly) return set({ error: voiceTexts.readOnly })
    if (!active) startNew()
    const mine: Call = {
      client: client.forCompany(company),
      company,
      conversation: assistant.getState().active!.id,
      id: '',
      liveControls: false,
      navigationTools: false,
      uplink: null,
      live: new AbortController(),
      timer: null,
      navigated: new Set(),
      contexts: Promise.resolve(),
      isLineOpen: false,
      followedLine: '',
      unheard: '',
      beforeDraft: new Set(),
    }
    call = mine
    // A draft waits for its answer, which the person may be about to give.
    const { draft, sending } = get()
    set({ ...silence, open: true, phase: 'connecting', status: 'Kobler til …', draft, sending })
    try {
      await connect(mine, audio)
    } catch (error) {
      end(mine, voiceErrorText(error))
    }
  }

  /** Every wait may see the end of the call. */
  async function connect(mine: Call, engine: VoiceAudioEngine): Promise<void> {
    await ending
    await historyIsHere()
    if (!isOn(mine)) return
    // The assistant's store says why.
    if (assistant.getState().history === 'failed') return end(mine)

    const starting = startVoiceCall(mine.client, mine.company).then(async answer => {
      if (isOn(mine)) mine.id = answer.callId
      else await stopVoiceCall(mine.client, answer.callId)
      return answer
    })
    ending = starting.catch(ignore)
    const { assistantContext, inputRate, liveControls, maxSeconds, navigationTools, outputRate, streamingUplink } =
      await starting
    if (!isOn(mine)) return
    if (!assistantContext) return end(mine, voiceTexts.tooOld)
    Object.assign(mine, { liveControls, navigationTools })

    if (streamingUplink) mine.uplink = openVoiceUplink(mine.client, mine.id, () => end(mine, voiceTexts.broken), clock)
    const takeEvent = (event: Parameters<typeof take>[1]) => {
      if (isOn(mine)) take(mine, event)
    }
    openVoiceLive(mine.client, mine.id, takeEvent, mine.live.signal, payload()).then(
      () => end(mine),
      (error: unknown) => end(mine, voiceErrorText(error)),
    )
    if (liveControls) await tellContext(mine)
    const isStreamed = (await mine.uplink?.ready) ?? false
    if (!isOn(mine)) return
    if (!isStreamed) {
      mine.uplink?.close()
      mine.uplink = null
    }
    // The server hears what comes in the order in which it comes. What has to wait goes as one piece, so that it doesn't lag.
    const posts = new SingleFlight()
    let waiting = ''
    const post = (pcm: string) => {
      waiting += atob(pcm)
      posts.run('', async () => {
        const sound = btoa(waiting)
        waiting = ''
        if (isOn(mine)) await postVoiceAudio(mine.client, mine.id, sound)
      }).catch(() => end(mine, voiceTexts.audioFailed))
    }
    await engine.start({
      inputRate,
      outputRate,
      chunkMs: isStreamed ? 40 : 500,
      onChunk(pcm) {
        if (!isOn(mine)) return
        if (mine.uplink) mine.uplink.push(pcm)
        else post(pcm)
      },
      onLevel(level) {
        if (isOn(mine)) set({ level })
      },
    })
    if (isOn(mine)) mine.timer = clock.setTimeout(() => end(mine, voiceTexts.over), (maxSeconds + 5) * 1000)
  }

  /** What is said can only be added to what is there. */
  function historyIsHere(): Promise<void> {
    return new Promise(done => {
      const isComing = () => assistant.getState().history === 'coming'
      if (!isComing()) return done()
      const stopLooking = assistant.subscribe(() => {
        if (isComing()) return
        stopLooking()
        done()
      })
    })
  }

  function payload(): VoicePayload {
    const { active, context } = assistant.getState()
    const history = (active?.messages ?? []).filter(hasText).slice(-12)
    return { page_context: pageContextOf(context), history: history.map(({ role, text }) => ({ role, text: cut(text) })) }
  }

  function tellContext(mine: Call): Promise<void> {
    const page_context = pageContextOf(assistant.getState().context)
    const destinations = navigation.navigationDestinations().map(({ id, label }) => ({ id, label }))
    mine.contexts = mine.contexts.then(async () => {
      if (isOn(mine)) await sendVoiceControl(mine.client, mine.id, { type: 'context', page_context, destinations })
    })
    return mine.contexts
  }

  function contextChanged(context: AssistantContext): void {
    const mine = call
    if (!mine) return assistant.getState().setContext(context)
    if (mine.id && mine.liveControls) {
      assistant.getState().setContext(context)
      tellContext(mine).catch((error: unknown) => end(mine, voiceErrorText(error)))
      return
    }
    // Such a server, or one that hasn't answered yet, learns of the page at the start alone.
    stop()
    assistant.getState().setContext(context)
    void start()
  }

  function sendText(text: string): boolean {
    const mine = call
    if (!mine?.id || !mine.liveControls) return false
    set({ phase: 'thinking', status: 'Tenker …' })
    mine.unheard = joined(mine.unheard, text)
    sendVoiceControl(mine.client, mine.id, { type: 'text', text })
      .catch((error: unknown) => end(mine, voiceErrorText(error)))
    return true
  }

  function end(mine: Call, text?: string): void {
    if (isOn(mine)) stop(text)
  }

  function stop(text?: string): void {
    const mine = call
    call = null
    if (mine) {
      audio?.stop()
      mine.uplink?.close()
      mine.live.abort()
      clock.clearTimeout(mine.timer)
      if (mine.id) ending = stopVoiceCall(mine.client, mine.id).catch(ignore)
      // Else nobody would ever see these words again.
      const { active, draft, setDraft } = assistant.getState()
      if (mine.unheard && active?.id === mine.conversation) setDraft(joined(mine.unheard, draft))
    }
    const { lines } = get()
    if (lines.length > 0) {
      assistant.getState().appendVoice(lines)
      void assistant.getState().persist()
    }
    set({
      phase: text ? 'error' : 'idle',
      error: text ?? null,
      status: '',
      level: 0,
      lines: [],
    })
  }
}

/** The server ends forgotten calls by itself. */
const ignore = () => undefined

const joined = (...texts: string[]) => texts.filter(Boolean).join('\n')

const cut = (text: string) => text.slice(0, 1000)

function pageContextOf(context: AssistantContext): Record<string, string> {
  const { client, companyLabel, description, objectId, objectType, path, summary, title } = context
  const entries = Object.entries({ client, path, title, description, summary, objectId, objectType, companyLabel })
  return Object.fromEntries(entries.flatMap(([name, value]) => (typeof value === 'string' ? [[name, cut(value)]] : [])))
}
