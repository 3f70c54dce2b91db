/*
 * Runs one spoken or typed conversation with the assistant, with its state held in the closure of
 * createVoiceCall. Sound goes to a recogniser, and its words reach say() just as typed text does;
 * say() starts answer(), which passes the assistant's events to the client and then speaks the
 * reply. A new turn marks the one before as over, and that flag silences whatever the older one
 * still tries to send. Events reach the client only between open(), which brings the writer, and
 * end(), which takes it away.
 */
import { randomUUID } from 'node:crypto'
import { Refusal } from '../../core/answers.ts'
import type { Core } from '../../core/core.ts'
import { text, type Body } from '../../core/request.ts'
import type { Destination } from './answers.ts'

type Write = (event: Body) => void
type Draft = { id: string; company: string; conversation: string; body: string; isGone: boolean }
/** What somebody has said or written, until it is answered. */
type Turn = { isOver: boolean }

export type VoiceCall = ReturnType<typeof createVoiceCall>

const LOOK_MS = 500
/**
 * Sound is sent at most about this far ahead of the moment it should be heard.
 */
const AHEAD_MS = 500
const MOST_TIMES = 1000
/**
 * An answer waits this long for the client to say that a page has opened, then counts it as
 * failed.
 */
const NAVIGATION_MS = 8000
/**
 * The start route in voice.ts tells clients these two rates as numbers of its own, so a change
 * here must be made there too.
 */
const INPUT_RATE = 16_000
const OUTPUT_RATE = 24_000

/** One call. It ends with its live stream. */
export function createVoiceCall(core: Core, { me, company, maxSeconds }: { me: string; company: string; maxSeconds: number }) {
  const startedAt = core.clock.now()
  const mayNavigate = core.voiceTrial.abilities.navigation_tools
  // Drafts stay here when they are replaced or discarded and are only marked isGone, which makes
  // sendDraft refuse them.
  const drafts = new Map<string, Draft>()
  // From the id of a navigation request to the function that ends the wait for it.
  const requests = new Map<string, (ok: boolean) => void>()
  let write: Write | null = null
  let finish: () => void = () => {}
  let isOver = false
  let isUplinkHere = false
  let context: Body | undefined
  let destinations: Destination[] = []
  let history: { role: string; text: string }[] = []
  let turn: Turn | null = null

  /** Whoever speaks or writes while an answer comes has heard enough of it. */
  function interrupt() {
    if (!turn || turn.isOver) return
    turn.isOver = true
    // Written directly, because the turn's own tell has been mute since isOver was set. The client
    // gets turn_complete for an interrupted turn as well.
    write?.({ type: 'interrupted' })
    write?.({ type: 'turn_complete' })
  }

  const hear = core.speech.hear(INPUT_RATE, {
    began: interrupt,
    said(words, remark) {
      if (remark) write?.({ type: 'notice', text: remark })
      say(words)
    },
  })

  function say(words: string) {
    // Blank words stop here, before interrupt(), so they don't cut off an answer.
    if (!write || !words.trim()) return
    interrupt()
    // Each turn has its own object. An older answer() still holds its own and sees that it is
    // over, even when `turn` already points to the next one.
    const mine = { isOver: false }
    turn = mine
    answer(words, mine).catch((error: unknown) => {
      if (mine.isOver || isOver) return
      console.error(error)
      write?.({ type: 'error' })
    })
  }

  async function answer(words: string, mine: Turn) {
    const tell: Write = event => {
      if (!mine.isOver) write?.(event)
    }
    // As they would come from a recogniser.
    for (const piece of piecesOf(words)) tell({ type: 'transcript', role: 'user', text: piece })
    tell({ type: 'status', text: 'Tenker …' })
    // The assistant gets the question twice: as prompt, and as the last line of history.
    history.push({ role: 'user', text: words })
    let reply = ''
    for await (const event of core.assistant({ prompt: words, me, company, call: true, context, destinations, history })) {
      // A turn cut off here leaves its question in history without an answer. Once the reply is
      // being spoken, the whole text is already there.
      if (mine.isOver) return
      if (event.event === 'token') reply += text(event.text)
      else if (event.event === 'draft') tell({ type: 'draft', draft: keepDraft(event) })
      else if (event.event === 'draft_discarded') {
        for (const draft of drafts.values()) draft.isGone = true
        tell({ type: 'draft_discarded' })
      } else if (event.event === 'open_chat') {
        const { company: owner, conversation_id } = event
        tell({ type: 'action', action: 'open_chat', company: owner, conversation_id })
      } else if (event.event === 'navigate' && !(await navigate(tell, text(event.destination_id)))) {
        // A refusal or a timeout replaces the text gathered so far, and the assistant's remaining
        // events are not read.
        reply = 'Jeg fikk ikke åpnet siden.'
        break
      }
    }
    history.push({ role: 'assistant', text: reply })
    await speak(reply, mine, tell)
    tell({ type: 'turn_complete' })
    // Must come after turn_complete, which tell would otherwise swallow. From here on interrupt()
    // finds nothing to cut.
    mine.isOver = true
  }

  /** The words appear as they are said. The sound is ahead, so that a busy moment on the way leaves no gap. */
  async function speak(reply: string, mine: Turn, tell: Write) {
    const begun = Date.now()
    let sentMs = 0
    for (const piece of piecesOf(reply)) {
      tell({ type: 'transcript', role: 'assistant', text: piece })
      for await (const pcm of core.speech.speak(piece, OUTPUT_RATE)) {
        if (mine.isOver || isOver) return
        tell({ type: 'audio', pcm: pcm.toString('base64') })
        // A sample takes two bytes, so 48,000 bytes are 24,000 samples, or 1000 ms.
        sentMs += (pcm.length / 2 / OUTPUT_RATE) * 1000
        // With 2000 ms of sound sent 1200 ms after the start, the wait is 2000 - 500 - 1200 = 300
        // ms.
        const wait = begun + sentMs - AHEAD_MS - Date.now()
        if (wait > 0) await new Promise(resolve => setTimeout(resolve, wait))
      }
    }
  }

  function keepDraft({ body, company: owner, conversation_id, recipient }: Body) {
    // A newer draft takes the place of those before.
    for (const draft of drafts.values()) draft.isGone = true
    const draft = { id: randomUUID(), company: text(owner), conversation: text(conversation_id), body: text(body), isGone: false }
    drafts.set(draft.id, draft)
    // The client sees `direct` as the company of a direct conversation, while the stored draft
    // keeps the company that the assistant gave, which sendDraft posts to.
    const isDirect = core.conversations.find(draft.conversation)?.kind === 'direct'
    return { draft_id: draft.id, version: 1, body, recipient, company: isDirect ? 'direct' : owner }
  }

  // Resolves with what settle() reports, or with false when the time is up; it doesn't reject. The
  // resolver is stored before the client is told, so that a quick answer finds it.
  function navigate(tell: Write, destination: string): Promise<boolean> {
    const request = randomUUID()
    return new Promise(resolve => {
      const timer = setTimeout(resolve, NAVIGATION_MS, false)
      timer.unref()
      requests.set(request, ok => {
        clearTimeout(timer)
        resolve(ok)
      })
      tell({ type: 'navigate', request_id: request, destination_id: destination })
    })
  }

  function end(reason?: string) {
    if (isOver) return
    isOver = true
    if (turn) turn.isOver = true
    // The reason has to be written before the writer is dropped. The cleanup from open() calls
    // end() again, and the test at the top makes that harmless.
    if (reason) write?.({ type: 'ended', reason })
    write = null
    finish()
  }

  return {
    me,
    startedAt,
    isOver: () => isOver,
    isOpen: () => write !== null,
    end,
    say,

    open(next: Write, close: () => void, { context: page, history: said }: { context?: Body; history: unknown }) {
      write = next
      context = page
      history = Array.isArray(said) ? said.map((line: Body) => ({ role: text(line?.role), text: text(line?.text) })) : []
      const timer = setInterval(() => {
        // The time counts from the creation of the call, not from the opening of the stream, and
        // is looked at every LOOK_MS.
        if (core.clock.now() - startedAt >= maxSeconds * 1000) end('time_limit')
      }, LOOK_MS)
      timer.unref()
      const stopListening = core.events.listen(({ kind }) => {
        if (kind === 'closing') end('closing')
      })
      // Set by the cleanup before it calls end(), so that finish() doesn't close a stream that has
      // already closed.
      let isClosed = false
      finish = () => {
        if (!isClosed) close()
      }
      if (isUplinkHere) next({ type: 'transport_ready' })
      next({ type: 'ready' })
      return () => {
        isClosed = true
        clearInterval(timer)
        stopListening()
        end()
      }
    },

    /** The uplink may come before the live stream. */
    acknowledge() {
      isUplinkHere = true
      write?.({ type: 'transport_ready' })
    },
    hear(pcm: string) {
      const { heardAt } = core.voiceTrial
      // The list lies on core and is shared by all calls. push returns the new length, so entry
      // 1001 drives out the oldest.
      if (heardAt.push(Date.now()) > MOST_TIMES) heardAt.shift()
      // This is the recogniser above, not this method: a method written this way has no binding of
      // its own name in its body.
      hear(Buffer.from(pcm, 'base64'))
    },
    setContext(page: Body, pages: Destination[]) {
      context = page
      if (mayNavigate) destinations = pages
    },
    settle(request: string, ok: boolean) {
      requests.get(request)?.(ok)
      requests.delete(request)
    },

    /** The same draft again is the same message, also when somebody didn't hear of the first time. */
    sendDraft(id: string, version: unknown, body: string) {
      const draft = drafts.get(id)
      // There is no test of isOver, so a draft can be sent after the call has ended. The body must
      // match the draft exactly.
      if (!draft || draft.isGone || version !== 1 || body !== draft.body) {
        throw new Refusal(409, 'Utkastet er ikke det nyeste.')
      }
      core.messages.post(me, draft.company, draft.conversation, { body, clientToken: `voice-${id}-${version}` })
    },
  }
}

/**
 * Cuts where a space is followed by a word, and keeps the space with the word before: `Hei du der`
 * gives `Hei `, `du ` and `der`. Joined again, the pieces are the same text.
 */
const piecesOf = (words: string) => words.split(/(?<=\s)(?=\S)/)
