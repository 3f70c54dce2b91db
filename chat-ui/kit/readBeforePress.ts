import { useState } from 'react'

/** Time to see what has come under the pointer. */
const READ_MS = 1000
/** What comes so soon after a wheel, key or press was brought by it. */
const BROUGHT_MS = 400
/** The longest pause within one scroll. */
const GLIDE_MS = 100
/** A hand that rests moves less, in pixels. */
const TREMBLE = 8

type Place = { x: number; y: number }

/**
 * Lets nobody pay, book or answer a customer by a click that was meant for something else. What does that carries
 * `data-costly`, and takes no click for a second after the page itself has put it under the pointer, as when a message
 * arrives and the thread scrolls. What the person brought there by wheel, key or press counts at once, and keys always do.
 *
 * What opens by itself has `useShownAt()` as the value of `data-costly`: then a click has to wait wherever the pointer
 * comes from. A call that comes in has `unasked`: somebody who moves there means it, but no press has brought it, however
 * short a time ago that was. And a view that loads what somebody may have opened has `data-awaited` until it is there, so
 * that what comes then counts as theirs.
 *
 * Call it after `pressOnce`, and before anything else in the window listens.
 */
export function readBeforePress(): void {
  let pointer: Place | undefined
  let under: { thing: EventTarget | null; isAwaited: boolean; isBrought: boolean } | undefined
  /** Where and when the page itself last put something under the pointer, and what. */
  let came: (Place & { at: number; thing: EventTarget | null }) | undefined
  /** What costs, and the hand has gone to. It may move away and come back, as when an error shows above it. */
  let chosen: Element | null = null
  /** When the person last did what may bring something else there. */
  let pressedAt = -Infinity
  let keyAt = -Infinity
  let isUnread = false

  function see(target: EventTarget | null, at: number, isLed: boolean): void {
    const thing = thingOf(target)
    const isAwaited = target instanceof Element && target.closest('[data-awaited]') !== null
    if (!pointer) return
    // The hand may have gone on to this from beside what came.
    if (isLed && came && came.thing !== thing && distance(came, pointer) >= TREMBLE) came = undefined
    if (under?.thing === thing && under.isAwaited === isAwaited) return
    const isAsked = at - Math.max(pressedAt, keyAt) < BROUGHT_MS || Boolean(under?.isAwaited && under.isBrought)
    const isBrought = isLed || (isAsked && costlyOf(thing)?.dataset.costly !== 'unasked')
    under = { thing, isAwaited, isBrought }
    if (!isLed) came = isBrought ? undefined : { ...pointer, at, thing }
    if (!came) chosen = costlyOf(thing)
  }

  function follow(event: PointerEvent): void {
    const before = pointer
    const costly = costlyOf(event.target)
    pointer = { x: event.clientX, y: event.clientY }
    // It may have come before the hand moved on.
    const wasThere = before && costly && costly !== under?.thing
      && costly === costlyOf(document.elementFromPoint(before.x, before.y))
    see(event.target, event.timeStamp, !before || (distance(before, pointer) > 0 && !wasThere))
    // A finger rests nowhere.
    if (event.pointerType === 'touch') pointer = came = undefined
  }
  for (const type of ['pointerover', 'pointermove', 'pointerdown'] as const) addEventListener(type, follow, true)

  // The engine tells what has come under a resting pointer only once something was scrolled.
  let looking: ReturnType<typeof setInterval> | undefined
  let stillAt = 0
  function look(): void {
    if (pointer) see(document.elementFromPoint(pointer.x, pointer.y), performance.now(), false)
    if (performance.now() < stillAt) return
    clearInterval(looking)
    looking = undefined
  }
  new MutationObserver(() => {
    // What slides or fades in has come to rest by then.
    stillAt = performance.now() + 500
    looking ??= setInterval(look, 100)
  }).observe(document, { subtree: true, childList: true, characterData: true, attributes: true })

  addEventListener('wheel', event => {
    pressedAt = event.timeStamp
  }, { capture: true, passive: true })
  addEventListener('scroll', event => {
    // A scroll glides on for a while.
    if (event.timeStamp - Math.max(pressedAt, keyAt) < GLIDE_MS) pressedAt = event.timeStamp
  }, { capture: true, passive: true })
  addEventListener('keydown', event => {
    // Who pays one thing has not asked for the next.
    const pays = costlyOf(event.target) && (event.key === 'Enter' || event.key === ' ')
    if (!pays) keyAt = event.timeStamp
  }, true)
  addEventListener('input', () => {
    // Letters bring nothing.
    keyAt = -Infinity
  }, true)

  addEventListener('mousedown', event => {
    const costly = costlyOf(event.target)
    const isYoung = (at = NaN) => event.timeStamp - at < READ_MS
    isUnread = costly !== null
      && (isYoung(parseFloat(costly.dataset.costly!)) || (costly !== chosen && isYoung(came?.at)))
    // It would take the focus from where somebody writes.
    if (isUnread) refuse(event)
    else if (costly) chosen = costly
    else pressedAt = event.timeStamp
  }, true)
  addEventListener('click', event => {
    // A key counts no clicks.
    if (isUnread && event.detail > 0) refuse(event)
  }, true)
}

/** When this was first shown: for what opens by itself. */
export function useShownAt(): number {
  const [shownAt] = useState(() => performance.now())
  return shownAt
}

const costlyOf = (target: EventTarget | null) =>
  target instanceof Element ? target.closest<HTMLElement>('[data-costly]') : null
/** A button's words may change while it stays the same. */
const thingOf = (target: EventTarget | null) => costlyOf(target) ?? target

const distance = (from: Place, to: Place) => Math.hypot(to.x - from.x, to.y - from.y)

function refuse(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}
