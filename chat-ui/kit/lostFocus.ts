import { useEffect } from 'react'
import { canTakeFocus, controlOfNextRow, controlsIn, placeLeft, placesOf, type Place } from './controls.ts'

/**
 * A press can take away the very control that was pressed, or switch it off while it works. The engine then leaves the
 * focus nowhere, and a screen reader drops out of the dialog. This hands it on, once for the whole page: to what took
 * the control's place, else to the nearest heading. What a screen does by itself goes first. When what came over the
 * page goes, such as a call, the focus returns to where it was.
 *
 * Whoever was writing in what is gone comes to the heading at once: their next blank would press a button, and their words
 * would go on in another field.
 */
export function useLostFocus(): void {
  useEffect(watchLostFocus, [])
}

type Loss = {
  control: HTMLElement
  places: readonly Place[]
  /** What has come into the page since. */
  added: Element[]
  since: number
  isOff: boolean
  wasWriting: boolean
  /** Has the focus until the control can be pressed again. */
  standIn: HTMLElement | null
}

/** Until then, whoever draws has had its own say. */
const settleMs = 20
/** A button that is switched off while it works is mostly back by then. */
const patienceMs = 400

const written = 'textarea, input:not([type=checkbox], [type=radio], [type=range], [type=file]), [contenteditable=true]'

/** What stands in none of them lies over the page for a while. */
const sections = 'main, nav, section, header, aside, [role=dialog], [role=alertdialog], [role=menu]'
const keptPlaces = 8

function watchLostFocus(): () => void {
  let loss: Loss | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  /** Names of the controls that led away from what a box held: the way back ends at them. */
  const ways = new WeakMap<Element, string>()
  /** What had the focus last, the newest at the end. */
  let recent: WeakRef<HTMLElement>[] = []
  let lastKey = ''
  const observer = new MutationObserver(records => {
    note(records)
    lookIn(settleMs)
  })

  function note(records: readonly MutationRecord[]) {
    const nodes = records.flatMap(({ addedNodes }) => [...addedNodes])
    loss?.added.push(...nodes.filter(node => node instanceof Element))
  }
  function lookIn(ms: number) {
    clearTimeout(timer)
    timer = setTimeout(look, ms)
  }
  function stop() {
    loss = null
    clearTimeout(timer)
    observer.disconnect()
  }
  function remember({ target }: FocusEvent) {
    if (target instanceof HTMLElement) recent = [...recent.slice(1 - keptPlaces), new WeakRef(target)]
  }
  const whereBefore = () => recent.map(place => place.deref()).findLast(place => place && canTakeFocus(place))
  function begin({ target, relatedTarget }: FocusEvent) {
    // The engine says the same when the focus goes nowhere, and just before it takes the element away.
    if (relatedTarget || !(target instanceof HTMLElement)) return
    stop()
    // It may be on again before anybody looks.
    const isOff = target.matches(':disabled')
    // With these keys, people are done with a field.
    const wasWriting = target.matches(written) && !['Enter', 'Escape'].includes(lastKey)
    loss = { control: target, places: placesOf(target), added: [], since: performance.now(), isOff, wasWriting, standIn: null }
    observer.observe(document.body, { attributeFilter: ['disabled'], childList: true, subtree: true })
    lookIn(settleMs)
  }
  function look() {
    if (!loss) return
    const { control, places, since, standIn } = loss
    const place = placeLeft(places)
    const way = place && ways.get(place.box)
    const at = document.activeElement
    if (place && !control.isConnected) {
      // What led back to where the focus was, often "Avbryt", must not be looked for in what opens next.
      if (recent.slice(0, -1).some(one => one.deref() === at)) ways.delete(place.box)
      else ways.set(place.box, nameOf(control))
    }
    if (!place || (at !== document.body && at !== standIn)) return stop()
    if (canTakeFocus(control)) {
      // If it never was off, somebody has pressed beside it.
      if (loss.isOff) control.focus({ preventScroll: true })
      return stop()
    }
    if (control.isConnected) {
      loss.isOff = true
      const left = since + patienceMs - performance.now()
      if (left > 0) return lookIn(left)
      if (standIn) return
    }
    // A call or a notice came in between, and whoever was writing goes on there.
    const before = !loss.wasWriting && !control.isConnected && !place.box.closest(sections) && whereBefore()
    const next = before || (loss.wasWriting ? headingOf(place.box) : successor(place, loss.added, way))
    if (before || (next && nameOf(next) === way)) ways.delete(place.box)
    // Without one, it comes later.
    next?.focus({ preventScroll: true })
    if (control.isConnected) loss.standIn = next
    else if (next) stop()
  }

  const noteKey = ({ key }: KeyboardEvent) => {
    lastKey = key
  }

  document.addEventListener('keydown', noteKey, true)
  document.addEventListener('focusin', remember)
  document.addEventListener('focusout', begin)
  return () => {
    stop()
    document.removeEventListener('keydown', noteKey, true)
    document.removeEventListener('focusin', remember)
    document.removeEventListener('focusout', begin)
  }
}

function successor(place: Place, added: readonly Element[], way?: string): HTMLElement | null {
  const nextRow = controlOfNextRow(place)
  if (nextRow) return nextRow
  const { box } = place
  const controls = [...new Set(added.filter(element => box.contains(element)).flatMap(controlsIn))]
    .sort((a, b) => (a.compareDocumentPosition(b) & Node.DOCUMENT_POSITION_FOLLOWING ? -1 : 1))
  return controls.find(control => nameOf(control) === way) ?? controls.find(({ tabIndex }) => tabIndex >= 0) ?? headingOf(box)
}

/** The nearest one above or around, up to the layer's own. */
function headingOf(box: Element): HTMLElement | null {
  for (let around: Element | null = box; around && around !== document.body; around = around.parentElement) {
    const heading = [...around.querySelectorAll<HTMLElement>('h1, h2, h3, h4')].find(canTakeFocus)
    if (heading) {
      heading.tabIndex = -1
      return heading
    }
    if (around.matches('main, [role=dialog], [role=alertdialog], [role=menu]')) break
  }
  return box.closest<HTMLElement>('[tabindex]')
}

/** Without what follows a comma, which tells of a state. */
const nameOf = (control: HTMLElement) => (control.ariaLabel ?? control.textContent ?? '').split(',', 1)[0]!
