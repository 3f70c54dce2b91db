/*
 * Shows notifications as cards in a corner of the page and tells the caller when the person
 * clicks, takes an action or replies. The map of shown cards and the shared root change together:
 * the first card creates the root, and closing the last one removes it. `show` makes room first,
 * then builds the card, adds it and starts its timer. A card goes by a choice of the person, by
 * `close`, by its timer or to make room, but one in use is spared by the last two.
 */
import type { NotificationOptions } from '../../desktop/platform.ts'

export type NotificationView = ReturnType<typeof createNotificationView>

/** What the person did with a notification. */
export type NotificationEvent = 'click' | 'action' | 'reply'

/**
 * Shows notifications in the app's own page, for machines without a desktop that does it. Pages run this function from
 * its text, so it uses nothing outside itself.
 */
export function createNotificationView() {
  /** The newest that find room at once. */
  const mostShown = 3
  // A map keeps the order of insertion, so the oldest card comes first in `makeRoom`.
  const shown = new Map<number, HTMLElement>()
  let place: ShadowRoot | null = null

  const css = `
    :host { all: initial; display: block; position: fixed; inset: 12px 12px auto auto; z-index: 2147483646; border: 0;
      padding: 0; background: none; font: 13px/1.4 system-ui, sans-serif; color-scheme: light dark }
    section { position: relative; width: 320px; box-sizing: border-box; margin-bottom: 8px; padding: 12px; border-radius: 10px;
      border: 1px solid light-dark(#0002, #fff3); box-shadow: 0 6px 24px #0004; background: light-dark(#fff, #2a2d2e);
      color: light-dark(#1a1a1a, #eee) }
    button, input { font: inherit; color: inherit }
    .close { position: absolute; inset: 6px 6px auto auto; width: 24px; height: 24px; border: 0; border-radius: 6px;
      padding: 0; background: none; font-size: 16px; line-height: 1; opacity: .6; cursor: pointer }
    .close:hover, .close:focus-visible { opacity: 1; background: light-dark(#0001, #fff2) }
    .text { display: block; width: 100%; border: 0; padding: 0; background: none; text-align: start; cursor: pointer }
    b { margin-inline-end: 22px }
    b, span { display: block; overflow: hidden; text-overflow: ellipsis; max-height: 6em; overflow-wrap: anywhere }
    form { display: flex; gap: 6px; margin-top: 8px }
    form button, input { padding: 5px 10px; border: 1px solid light-dark(#0003, #fff4); border-radius: 6px; background: none }
    input { flex: 1; min-width: 0 }`

  function makeRoot(): ShadowRoot {
    const host = document.createElement('div')
    host.popover = 'manual'
    const root = host.attachShadow({ mode: 'open' })
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(css)
    root.adoptedStyleSheets = [sheet]
    document.documentElement.append(host)
    // A popover can be shown only once it is in the document, hence after `append`.
    host.showPopover()
    return root
  }

  // An unknown number changes nothing, so a timer may call this for a card that is already gone.
  // It tells the caller nothing.
  function close(id: number) {
    shown.get(id)?.remove()
    shown.delete(id)
    if (shown.size > 0) return
    place?.host.remove()
    place = null
  }

  // Sets plain text, so markup in a title or body appears as written.
  function make<K extends keyof HTMLElementTagNameMap>(name: K, text = ''): HTMLElementTagNameMap[K] {
    const element = document.createElement(name)
    element.textContent = text
    return element
  }

  /** The pointer has moved on these. One that came up under a resting pointer is read by nobody. */
  const pointedAt = new WeakSet<HTMLElement>()

  /** Somebody is reading it, or has begun a reply. */
  function isInUse(card: HTMLElement): boolean {
    return (pointedAt.has(card) && card.matches(':hover'))
      || card.matches(':focus-within')
      || Boolean(card.querySelector('input')?.value)
  }

  // Runs before the new card is added, and checks the size again after each removal. With three
  // cards and the oldest in use, the second goes and two remain. If all three are in use, none
  // goes and the new card is the fourth.
  function makeRoom() {
    for (const [id, card] of shown) if (shown.size >= mostShown && !isInUse(card)) close(id)
  }

  /** The standard sound of a machine that has none. */
  function ring() {
    const audio = new AudioContext()
    const [tone, volume] = [audio.createOscillator(), audio.createGain()]
    tone.frequency.value = 660
    volume.gain.setValueAtTime(0.15, 0)
    // An exponential ramp can't reach zero, so it ends at 0.001, just as the tone stops.
    volume.gain.exponentialRampToValueAtTime(0.001, 0.4)
    tone.connect(volume).connect(audio.destination)
    // Gives the audio device back; each ring makes a context of its own.
    tone.onended = () => void audio.close()
    tone.start()
    tone.stop(0.4)
  }

  return {
    close,
    show(id: number, options: NotificationOptions, tell: (event: NotificationEvent, text?: string) => void) {
      const { title, body, silent, hasReply, replyPlaceholder = '', actions = [] } = options
      makeRoom()
      const card = make('section')
      card.role = 'alert'
      // Takes the card away before telling, so whoever hears of it finds the card gone. The cross
      // calls `close` alone and reports nothing.
      const done = (event: NotificationEvent, text?: string) => {
        close(id)
        tell(event, text)
      }
      const text = make('button')
      text.className = 'text'
      text.append(make('b', title), make('span', body))
      text.onclick = () => done('click')
      const cross = make('button', '×')
      cross.className = 'close'
      cross.ariaLabel = 'Lukk varselet'
      cross.onclick = () => close(id)
      card.append(text, cross)
      const form = make('form')
      const reply = make('input')
      reply.placeholder = replyPlaceholder
      if (hasReply) form.append(reply)
      for (const action of actions) {
        const button = make('button', action.text)
        button.type = 'button'
        button.onclick = () => done('action')
        form.append(button)
      }
      // Enter in the reply field submits the form; the action buttons have the type `button` and
      // don't. A reply of spaces alone is ignored and the card stays, while any other is sent
      // untrimmed.
      form.onsubmit = event => {
        event.preventDefault()
        if (reply.value.trim()) done('reply', reply.value)
      }
      card.onpointermove = ({ movementX, movementY }) => {
        // A `pointermove` without movement doesn't count as the person pointing.
        if (movementX || movementY) pointedAt.add(card)
      }
      // What is typed here is no business of the page's own keys.
      card.onkeydown = event => event.stopPropagation()
      // Without a reply field or actions the form is empty and would only add its margin.
      if (form.children.length > 0) card.append(form)
      place ??= makeRoot()
      place.append(card)
      shown.set(id, card)
      // Looks after 10 seconds, and as long as the card is in use, again every 2 seconds.
      const leave = () => {
        if (isInUse(card)) setTimeout(leave, 2000)
        else close(id)
      }
      setTimeout(leave, 10_000)
      if (!silent) ring()
    },
  }
}
