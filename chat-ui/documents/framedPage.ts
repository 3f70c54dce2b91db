import { useEffect, useEffectEvent, useRef, type RefObject } from 'react'

/** A page that hasn't answered until then was not pressed. */
const PATIENCE = 150
/** A page may wish for the focus when it begins or shows something new. One that goes on is after what is typed. */
const MOST_TAKES = 3
const TAKES_WITHIN = { whileUsed: 60_000, else: 5000 }
/** Whoever pressed or typed something in the app this lately is busy there. */
const BUSY = 2000

/** Leads to the script of ours that runs in the page before the page's own. */
type Line = { page: unknown; port: MessagePort }
type FramedPageEvents = {
  /** The page keeps taking the focus. */
  onGreedy: () => void
  /** The person has pressed a link to another artifact. */
  onLink: (url: string) => void
}

/**
 * Watches over a framed page of strangers. The focus stays out of it until the person goes there, by a press or with Tab,
 * or the app gives it back: what is typed elsewhere isn't meant for the page. Answers a test whether a page is there at
 * all; it knows once the frame has loaded.
 *
 * Our script says `secret` each time that the page loads. Whatever else the page says or goes on to has no say here.
 */
export function useFramedPage(
  frame: RefObject<HTMLIFrameElement | null>,
  secret: string | undefined,
  events: FramedPageEvents,
): () => boolean {
  const line = useRef<Line | null>(null)
  const onGreedy = useEffectEvent(events.onGreedy)
  const onLink = useEffectEvent(events.onLink)
  const isOurs = useEffectEvent((said: unknown) => secret !== undefined && said === secret)
  useEffect(() => {
    const ended = new AbortController()
    listenToPage(frame, line, isOurs, onLink, ended.signal)
    guardFocus(frame, line, onGreedy, ended.signal)
    return () => ended.abort()
  }, [frame])
  return () => line.current !== null && line.current.page === frame.current?.contentWindow
}

type Frame = RefObject<HTMLIFrameElement | null>
type Lines = RefObject<Line | null>

function listenToPage(
  frame: Frame,
  line: Lines,
  isOurs: (said: unknown) => boolean,
  onLink: (url: string) => void,
  signal: AbortSignal,
): void {
  addEventListener('message', ({ source, data: said, ports: [port] }) => {
    if (!port || !source || source !== frame.current?.contentWindow || !isOurs(said)) return
    line.current?.port.close()
    line.current = { page: source, port }
    port.addEventListener('message', ({ data }) => {
      if (typeof data === 'string') onLink(data)
    }, { signal })
    port.start()
  }, { signal })
}

function guardFocus(frame: Frame, line: Lines, onGreedy: () => void, signal: AbortSignal): void {
  const listening = { capture: true, signal }
  let isInvited = false
  let isTabbing = false
  let usedAt = 0
  let before: Element | null = null
  let takes: number[] = []

  const isInFrame = () => frame.current !== null && document.activeElement === frame.current

  async function judge() {
    // Nobody answers when the page has gone on to something that we didn't serve.
    const pressedAgo = line.current ? await askForPress(line.current.port) : Infinity
    if (signal.aborted || isInvited || !isInFrame()) return
    const now = performance.now()
    // Nothing was pressed or typed in the app since, so the person is in the page.
    if (pressedAgo < now - usedAt) return void (isInvited = true)
    takes = [...takes.slice(1 - MOST_TAKES), now]
    const within = now - usedAt < BUSY ? TAKES_WITHIN.whileUsed : TAKES_WITHIN.else
    if (takes.length === MOST_TAKES && now - takes[0]! < within) onGreedy()
    if (before instanceof HTMLElement) before.focus({ preventScroll: true })
    // That one may be gone or switched off.
    if (isInFrame()) frame.current?.blur()
  }

  function beUsed({ key }: { key?: string }) {
    usedAt = performance.now()
    isTabbing = key === 'Tab'
    isInvited = false
  }

  addEventListener('keydown', beUsed, listening)
  addEventListener('pointerdown', () => beUsed({}), listening)
  addEventListener('focusin', ({ target }) => {
    isTabbing = false
    // Of all ways into the page, this is heard only of the app's own.
    isInvited = target === frame.current
    if (!isInvited) before = target as Element
  }, listening)
  addEventListener('blur', ({ target }) => {
    // The app's own way is heard of just after this.
    if (target === window) queueMicrotask(() => {
      if (isTabbing) isInvited = true
      if (line.current && !isInvited && isInFrame()) void judge()
    })
  }, listening)
}

/** How many milliseconds ago the person last pressed in the page. */
function askForPress(port: MessagePort): Promise<number> {
  return new Promise(resolve => {
    const answered = ({ data }: MessageEvent<unknown>) => {
      if (typeof data === 'number') done(data)
    }
    const done = (ago: number) => {
      port.removeEventListener('message', answered)
      resolve(ago)
    }
    port.addEventListener('message', answered)
    port.postMessage(null)
    setTimeout(() => done(Infinity), PATIENCE)
  })
}
