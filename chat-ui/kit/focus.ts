import { useEffect, useLayoutEffect, useRef, useState, type KeyboardEvent, type RefObject } from 'react'
import { canTakeFocus, controlOfNextRow, focusable, placeLeft, placesOf } from './controls.ts'

/** For each open layer, where the focus may go after it, the best place first. */
const waysBack = new WeakMap<Element, readonly Element[]>()

function wayBack(): readonly Element[] {
  const at = document.activeElement
  const around = at?.parentElement?.closest('[tabindex]')
  let layer = at
  while (layer && !waysBack.has(layer)) layer = layer.parentElement
  return [at, around, ...((layer && waysBack.get(layer)) ?? [])].filter(place => !!place)
}

/** Fields that were drawn anew, each with the one in its place. */
const successors = new WeakMap<Element, Element>()

/** Whoever wants to give the focus back to a field that was drawn anew gives it to the new one. */
export const succeed = (field: Element, before: Element) => void successors.set(before, field)

function asItIsNow(place: Element): Element {
  const successor = successors.get(place)
  return successor ? asItIsNow(successor) : place
}

/**
 * Moves the focus into a layer that opens, and back to where it was when the layer goes. What had it may be gone by then:
 * a button that only stood there while it had the focus, or the menu that led here.
 */
export function useFocusInside(content: { current: HTMLElement | null }): void {
  // Read while rendering: a field with `autoFocus` has taken the focus by the time effects run.
  const [before] = useState(wayBack)
  const [places] = useState(() => placesOf(document.activeElement))
  useLayoutEffect(() => {
    const element = content.current
    if (!element) return
    waysBack.set(element, before)
    // Where there is nothing to press, keys still have to scroll.
    if (!element.querySelector(focusable)) element.setAttribute('tabindex', '0')
    if (!element.contains(document.activeElement) && !isFocusHeld()) element.focus({ preventScroll: true })
    return () =>
      // Once the layer is out of the page; whoever took the focus meanwhile keeps it.
      queueMicrotask(() => {
        const lost = document.activeElement === document.body && !element.isConnected
        const asked = takeTurn()
        const left = placeLeft(places)
        const back = before.map(asItIsNow)
        const nextRow = !back[0]?.isConnected && left && controlOfNextRow(left)
        const place = asked || nextRow || back.find(one => one.isConnected)
        if (lost && place instanceof HTMLElement) place.focus({ preventScroll: true })
      })
  }, [before, places, content])
}

/** What opened behind a dialog, and would have taken the focus. */
let inTurn: HTMLElement | null = null

/** Puts the focus into what has just opened. Behind a dialog in which somebody may be writing, it comes when that goes. */
export function takeFocus(element: HTMLElement): void {
  if (element.closest('[inert]')) inTurn = element
  else element.focus({ preventScroll: true })
}

function takeTurn(): HTMLElement | null {
  const next = inTurn && (asItIsNow(inTurn) as HTMLElement)
  // Another dialog may lie below.
  if (!next || (next.isConnected && next.closest('[inert]'))) return null
  inTurn = null
  return canTakeFocus(next) ? next : null
}

/**
 * Whether somebody writes beside the page, in what carries `data-holds-focus`. What opens in the page meanwhile leaves
 * them there: the next words aren't meant for it.
 */
export const isFocusHeld = () => Boolean(document.activeElement?.closest('[data-holds-focus]'))

/**
 * A press can take away the very button that was pressed. The focus then goes to what came into the box in its place:
 * a field to write in, else the first thing to press, else the box, which needs a `tabIndex`.
 */
export function useFocusKept(box: RefObject<HTMLElement | null>): void {
  const last = useRef<Element | null>(null)
  useEffect(() => {
    const element = box.current
    if (!element) return
    const enter = ({ target }: FocusEvent) => {
      last.current = target as Element
    }
    // The engine says the same when the focus goes nowhere and when the element is being taken away.
    const leave = ({ relatedTarget }: FocusEvent) => {
      if (relatedTarget) last.current = null
    }
    element.addEventListener('focusin', enter)
    element.addEventListener('focusout', leave)
    return () => {
      element.removeEventListener('focusin', enter)
      element.removeEventListener('focusout', leave)
    }
  }, [box])
  useLayoutEffect(() => {
    const element = box.current
    if (!element || !last.current || document.activeElement !== document.body) return
    const isThere = last.current.isConnected && last.current.matches(focusable)
    last.current = null
    if (isThere) return
    const place = element.querySelector<HTMLElement>('input, textarea') ?? element.querySelector<HTMLElement>(focusable)
    ;(place ?? element).focus({ preventScroll: true })
  })
}

/** Arrows walk the rows of a menu, which carry `data-sheet-item`; Tab goes round inside the layer. */
export function moveFocus(event: KeyboardEvent, content: HTMLElement): void {
  const at = document.activeElement as HTMLElement
  const step = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0
  if (step && (at === content || at.hasAttribute('data-sheet-item'))) {
    const rows = [...content.querySelectorAll<HTMLElement>('[data-sheet-item]:enabled')]
    if (rows.length === 0) return
    const next = at === content ? (step > 0 ? 0 : -1) : (rows.indexOf(at) + step) % rows.length
    rows.at(next)?.focus()
    event.preventDefault()
  } else if (event.key === 'Tab') {
    const stops = [...content.querySelectorAll<HTMLElement>(focusable)].filter(stop => stop.tabIndex >= 0)
    const [first, last] = event.shiftKey ? [stops.at(-1), stops[0]] : [stops[0], stops.at(-1)]
    const leaving = at === last || stops.length === 0 || (at === content && event.shiftKey)
    if (!leaving) return
    first?.focus()
    event.preventDefault()
  }
}

/** Lets arrows go from row to row of a list in which Tab stops once. `rows` is the selector of a row. */
export function walkRows(event: KeyboardEvent<HTMLElement>, rows: string): void {
  const step = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0
  const at = event.target as HTMLElement
  const hasModifier = event.altKey || event.ctrlKey || event.metaKey || event.shiftKey
  if (!step || hasModifier || event.defaultPrevented || !at.matches(rows)) return
  const all = [...event.currentTarget.querySelectorAll<HTMLElement>(rows)]
  all[all.indexOf(at) + step]?.focus()
  event.preventDefault()
}
