/*
 * Turns captions on and off for a meeting and writes them while people speak. A request sets a
 * timer, after which the transcriber enters the media room; from then on each 'spoke' event may
 * start a sentence. Its presence in that room is the switch that the rest of the code asks about,
 * and the end of the meeting removes it.
 */
import { randomUUID } from 'node:crypto'
import { Refusal } from '../../core/answers.ts'
import type { App, Core } from '../../core/core.ts'
import { readBody } from '../../core/request.ts'
import { requireLive, roomOf, ROOMS, TRANSCRIBER } from './rooms.ts'

/** The bakery has bought it; the haulier hasn't. */
const COMPANIES = ['solbakken']
const WAY_MS = 2_000
const WORD_MS = 250
const BREATH_MS = 1_500

/** Somebody who writes down what is said, as captions. What they understand is `core.transcriber`'s matter. */
export function transcriptRoutes(app: App, core: Core) {
  const { events, media } = core
  const onTheirWay = new Map<string, ReturnType<typeof setTimeout>>()
  const isThere = (code: string) => media.people(code).some(({ identity }) => identity === TRANSCRIBER.identity)

  const callIn = (code: string) => {
    // Asking twice neither brings a second transcriber nor starts the wait again.
    if (isThere(code) || onTheirWay.has(code)) return
    const timer = setTimeout(() => {
      onTheirWay.delete(code)
      media.enter({ room: code, ...TRANSCRIBER })
    }, WAY_MS)
    timer.unref()
    onTheirWay.set(code, timer)
  }
  const sendAway = (code: string) => {
    // Does nothing when no timer is set, so this can be called whether the transcriber is coming,
    // there or absent.
    clearTimeout(onTheirWay.get(code))
    onTheirWay.delete(code)
    media.remove(code, TRANSCRIBER.identity)
  }

  app.post(`${ROOMS}/:code/transcript`, async c => {
    const room = roomOf(c, core)
    requireLive(room)
    if (!COMPANIES.includes(room.company)) {
      throw new Refusal(403, 'Teksting er ikke slått på for dette selskapet.')
    }
    const { on } = await readBody(c)
    // Anything but a plain `true` turns captions off.
    if (on !== true) {
      sendAway(room.join_code)
      return c.json({ transcript: { policy: 'off', state: null } })
    }
    callIn(room.join_code)
    // Normally 'requested' until the two seconds have passed.
    return c.json({ transcript: { policy: 'live', state: isThere(room.join_code) ? null : 'requested' } })
  })

  /** One sentence of each person at a time. */
  const busy = new Set<string>()
  const writeDown = async (code: string, speaker: string) => {
    const key = `${code} ${speaker}`
    // Events that come while the same person's sentence is being written are dropped, not queued.
    if (busy.has(key) || !isThere(code)) return
    busy.add(key)
    try {
      // All versions of a sentence share this id.
      const id = randomUUID()
      for await (const heard of core.transcriber({ code, speaker })) {
        // Sent away in mid-sentence, the transcriber stops before the next caption, and `finally`
        // frees the speaker.
        if (!isThere(code)) return
        media.caption(code, speaker, { id, ...heard })
        // The speaker is still busy during the pause after the final version.
        await wait(heard.final ? BREATH_MS : WORD_MS)
      }
    } finally {
      busy.delete(key)
    }
  }
  media.listen(event => {
    if (event.kind === 'spoke') writeDown(event.room, event.identity).catch(console.error)
  })
  events.listen(signal => {
    if (signal.kind === 'meeting-ended') sendAway(signal.code)
  })
}

const wait = (milliseconds: number) =>
  new Promise<void>(resolve => {
    setTimeout(resolve, milliseconds).unref()
  })
