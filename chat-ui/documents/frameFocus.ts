import { useEffect, useEffectEvent, type RefObject } from 'react'

/** A page that hasn't answered until then was not pressed. */
const PATIENCE = 150
/** A page may wish for the focus when it begins or shows something new. One that goes on is after what is typed. */
const MOST_TAKES = 3
const TAKES_WITHIN = 60_000

/**
 * Keeps the focus out of a framed page of strangers until the person goes there, by a press or with Tab, or the app gives
 * it back: what is typed elsewhere isn't meant for the page. Calls `onGreedy` for one that keeps taking it.
 */
export function useGuardedFocus(frame: RefObject<HTMLIFrameElement | null>, onGreedy: () => void): void {
  const greedy = useEffectEvent(onGreedy)
  useEffect(() => guardFocus(() => frame.current, greedy), [frame])
}

function guardFocus(frameOf: () => HTMLIFrameElement | null, onGreedy: () => void): () => void {
  const ended = new AbortController()
  const listening = { capture: true, signal: ended.signal }
  /** Leads to the script of ours that runs in the page before its own. */
  let line: { page: unknown; port: MessagePort } | null = null
  let isInvited = false
  let isTabbing = false
  let usedAt = 0
  let before: Element | null = null
  let takes: number[] = []

  const isInFrame = () => frameOf() !== null && document.activeElement === frameOf()

  async function judge(port: MessagePort) {
    const pressedAgo = await askForPress(port)
    if (ended.signal.aborted || isInvited || !isInFrame()) return
    const now = performance.now()
    // Nothing was pressed or typed in the app since, so the person is in the page.
    if (pressedAgo < now - usedAt) return void (isInvited = true)
    takes = [...takes.filter(time => now - time < TAKES_WITHIN), now]
    if (takes.length >= MOST_TAKES) onGreedy()
    if (before instanceof HTMLElement) before.focus({ preventScroll: true })
    // That one may be gone or switched off.
    if (isInFrame()) frameOf()?.blur()
  }

  function beUsed({ key }: { key?: string }) {
    usedAt = performance.now()
    isTabbing = key === 'Tab'
    isInvited = false
  }

  addEventListener('message', ({ source, ports: [port] }) => {
    // Only the first one can be ours: what the page sends comes after it.
    if (!port || !source || source !== frameOf()?.contentWindow || line?.page === source) return
    const own = (line = { page: source, port })
    // The page loads itself again.
    port.addEventListener('close', () => (line = line === own ? null : line))
    port.start()
  }, listening)
  addEventListener('keydown', beUsed, listening)
  addEventListener('pointerdown', () => beUsed({}), listening)
  addEventListener('focusin', ({ target }) => {
    isTabbing = false
    // Of all ways into the page, this is heard only of the app's own.
    isInvited = target === frameOf()
    if (!isInvited) before = target as Element
  }, listening)
  addEventListener('blur', ({ target }) => {
    // The app's own way is heard of just after this.
    if (target === window) queueMicrotask(() => {
      if (isTabbing) isInvited = true
      if (line && !isInvited && isInFrame()) void judge(line.port)
    })
  }, listening)
  return () => ended.abort()
}

/** How many milliseconds ago the person last pressed in the page. */
function askForPress(port: MessagePort): Promise<number> {
  return new Promise(resolve => {
    port.addEventListener('message', ({ data }) => resolve(Number(data)), { once: true })
    port.postMessage(null)
    setTimeout(() => resolve(Infinity), PATIENCE)
  })
}
