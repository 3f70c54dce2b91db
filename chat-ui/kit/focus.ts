import { useLayoutEffect, useState, type KeyboardEvent } from 'react'

/** For each open layer, where the focus may go after it, the best place first. */
const waysBack = new WeakMap<Element, readonly Element[]>()

function wayBack(): readonly Element[] {
  const at = document.activeElement
  const around = at?.parentElement?.closest('[tabindex]')
  let layer = at
  while (layer && !waysBack.has(layer)) layer = layer.parentElement
  return [at, around, ...((layer && waysBack.get(layer)) ?? [])].filter(place => !!place)
}

/**
 * Moves the focus into a layer that opens, and back to where it was when the layer goes. What had it may be gone by then:
 * a button that only stood there while it had the focus, or the menu that led here.
 */
export function useFocusInside(content: { current: HTMLElement | null }): void {
  // Read while rendering: a field with `autoFocus` has taken the focus by the time effects run.
  const [before] = useState(wayBack)
  useLayoutEffect(() => {
    const element = content.current
    if (!element) return
    waysBack.set(element, before)
    // Where there is nothing to press, keys still have to scroll.
    if (!element.querySelector(focusable)) element.setAttribute('tabindex', '0')
    if (!element.contains(document.activeElement)) element.focus({ preventScroll: true })
    return () =>
      // Once the layer is out of the page; whoever took the focus meanwhile keeps it.
      queueMicrotask(() => {
        const lost = document.activeElement === document.body && !element.isConnected
        const place = before.find(one => one.isConnected)
        if (lost && place instanceof HTMLElement) place.focus({ preventScroll: true })
      })
  }, [before, content])
}

const focusable = [
  'a[href]',
  'button:enabled',
  'input:enabled:not([type=radio])',
  'input[type=radio]:checked',
  'select:enabled',
  'textarea:enabled',
  '[tabindex="0"]',
].join()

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
