import type { NotificationOptions } from '../../desktop/platform.ts'

export type NotificationView = ReturnType<typeof createNotificationView>

/** What the person did with a notification. */
export type NotificationEvent = 'click' | 'action' | 'reply'

/**
 * Shows notifications in the app's own page, for machines without a desktop that does it. Pages run this function from
 * its text, so it uses nothing outside itself.
 */
export function createNotificationView() {
  const shown = new Map<number, HTMLElement>()
  let place: ShadowRoot | null = null

  const css = `
    :host { all: initial; display: block; position: fixed; inset: 12px 12px auto auto; z-index: 2147483646; border: 0;
      padding: 0; background: none; font: 13px/1.4 system-ui, sans-serif; color-scheme: light dark }
    section { width: 320px; box-sizing: border-box; margin-bottom: 8px; padding: 12px; border-radius: 10px;
      border: 1px solid light-dark(#0002, #fff3); box-shadow: 0 6px 24px #0004; background: light-dark(#fff, #2a2d2e);
      color: light-dark(#1a1a1a, #eee) }
    button, input { font: inherit; color: inherit }
    .text { display: block; width: 100%; border: 0; padding: 0; background: none; text-align: start; cursor: pointer }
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
    host.showPopover()
    return root
  }

  function close(id: number) {
    shown.get(id)?.remove()
    shown.delete(id)
    if (shown.size > 0) return
    place?.host.remove()
    place = null
  }

  function make<K extends keyof HTMLElementTagNameMap>(name: K, text = ''): HTMLElementTagNameMap[K] {
    const element = document.createElement(name)
    element.textContent = text
    return element
  }

  return {
    close,
    show(id: number, options: NotificationOptions, tell: (event: NotificationEvent, text?: string) => void) {
      const { title, body, hasReply, replyPlaceholder = '', actions = [] } = options
      const card = make('section')
      card.role = 'alert'
      const done = (event: NotificationEvent, text?: string) => {
        close(id)
        tell(event, text)
      }
      const text = make('button')
      text.className = 'text'
      text.append(make('b', title), make('span', body))
      text.onclick = () => done('click')
      card.append(text)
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
      form.onsubmit = event => {
        event.preventDefault()
        if (reply.value.trim()) done('reply', reply.value)
      }
      // What is typed here is no business of the page's own keys.
      card.onkeydown = event => event.stopPropagation()
      if (form.children.length > 0) card.append(form)
      place ??= makeRoot()
      place.append(card)
      shown.set(id, card)
      const leave = () => {
        if (card.matches(':hover, :focus-within')) setTimeout(leave, 2000)
        else close(id)
      }
      setTimeout(leave, 10_000)
    },
  }
}
