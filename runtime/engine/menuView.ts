/*
 * Draws menus inside the page and reports what the person picks as the number of an entry, or 0
 * when the menu is dismissed. The functions share four variables: the application menu, its keys,
 * the last pointer position and `close`, which takes away the open menu. `openHere` and F10 both
 * lead to `open`, so one menu at a time is on screen. `setBar` has to come before `press`, which
 * until then finds neither a bar nor a key. `contextOf` opens nothing; it describes the spot, and
 * the menu for it comes later through `openHere`.
 */
import type { DrawnItem, MenuKey } from './menu.ts'

export type MenuView = ReturnType<typeof createMenuView>

/**
 * Draws the app's menus in its page, since the engine has none of its own to give. Pages run this function from its
 * text, so it uses nothing outside itself.
 */
export function createMenuView() {
  let bar: DrawnItem[] = []
  let keys: MenuKey[] = []
  // Does nothing until `open` puts the removal of its own menu here.
  let close = () => {}
  let pointer = { x: 0, y: 0 }
  const follow = (event: MouseEvent) => {
    pointer = { x: event.clientX, y: event.clientY }
  }
  // A menu may also answer a button of the page.
  addEventListener('pointerdown', follow, true)

  // The host covers the whole window, so a press beside the panel lands on the host and not on the
  // page below.
  const css = `
    :host { all: initial; position: fixed; inset: 0; z-index: 2147483647; border: 0; padding: 0; width: auto; height: auto;
      background: none; font: 13px/1.3 system-ui, sans-serif; color-scheme: light dark }
    .panel { position: absolute; display: flex; flex-wrap: wrap; max-width: 100vw; max-height: 100vh; overflow: auto; padding: 4px;
      border-radius: 8px; border: 1px solid light-dark(#0002, #fff3); box-shadow: 0 6px 24px #0004;
      background: light-dark(#fff, #2a2d2e); color: light-dark(#1a1a1a, #eee) }
    .column { min-width: 150px }
    .title { padding: 6px 10px 2px; font-weight: 600; opacity: .7 }
    .line { margin: 4px 8px; border-top: 1px solid light-dark(#0002, #fff3) }
    .item { display: flex; gap: 20px; justify-content: space-between; padding: 5px 10px; border-radius: 5px;
      white-space: nowrap; cursor: default }
    .item[aria-disabled=true] { opacity: .45 }
    .item.current { background: light-dark(#0001, #fff2) }
    .key { opacity: .6 }`

  // Takes an earlier menu away first, without calling that menu's `choose`.
  function open(columns: DrawnItem[][], place: { x: number; y: number }, choose: (id: number) => void) {
    close()
    const host = document.createElement('div')
    // A manual popover lies in the top layer, and the browser doesn't dismiss it by itself. The
    // handlers below do that.
    host.popover = 'manual'
    const root = host.attachShadow({ mode: 'open' })
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(css)
    root.adoptedStyleSheets = [sheet]
    const panel = make('panel', 'menu')
    for (const items of columns) {
      const column = make('column', 'group')
      column.append(...drawItems(items))
      panel.append(column)
    }
    root.append(panel)
    document.documentElement.append(host)
    host.showPopover()
    // The panel has a size only once the popover is shown, so it is placed last. In a window 1000
    // wide, a panel of 200 asked for at 900 goes to min(900, 800) = 800. The outer `max` keeps the
    // left edge visible when the panel is wider than the window.
    panel.style.left = `${Math.max(0, Math.min(place.x, innerWidth - panel.offsetWidth))}px`
    panel.style.top = `${Math.max(0, Math.min(place.y, innerHeight - panel.offsetHeight))}px`

    // Enabled entries of all columns in document order, so the arrow keys pass from the end of one
    // column to the start of the next and skip titles, lines and disabled entries.
    const items = [...panel.querySelectorAll<HTMLElement>('.item[aria-disabled=false]')]
    let current = -1
    const mark = (index: number) => {
      current = index
      items.forEach((item, at) => item.classList.toggle('current', at === index))
      items[index]?.scrollIntoView({ block: 'nearest' })
    }
    // Closes before it reports: if `choose` opened another menu, a later `close()` would remove
    // that one. Without an item it reports 0.
    const take = (item?: HTMLElement) => {
      close()
      choose(Number(item?.dataset.id ?? 0))
    }
    // The focus stays where it is: the menu may be about the text that the person has marked there.
    const press = (event: Event) => {
      event.preventDefault()
      event.stopPropagation()
      if (!event.composedPath().includes(panel)) take()
    }
    const release = (event: MouseEvent) => {
      event.preventDefault()
      event.stopPropagation()
      // A click on a title, a line or a disabled entry finds no item, and so dismisses the menu.
      take(items.find(item => event.composedPath().includes(item)))
    }
    // Off the enabled entries the index is -1, which clears the mark.
    const hover = (event: Event) => mark(items.findIndex(item => event.composedPath().includes(item)))
    const type = (event: KeyboardEvent) => {
      // Heard on the window in the capture phase, so that the focused element doesn't get keys
      // meant for the menu.
      event.preventDefault()
      event.stopImmediatePropagation()
      // Both directions wrap. With 5 entries, Down goes from -1 to 0 and from 4 to 0; Up goes from
      // -1 or 0 to 4, and from 3 to 2. Enter with nothing marked dismisses.
      if (event.key === 'ArrowDown') mark((current + 1) % items.length)
      else if (event.key === 'ArrowUp') mark((current <= 0 ? items.length : current) - 1)
      else if (event.key === 'Enter' || event.key === ' ') take(items[current])
      else if (event.key === 'Escape' || event.key === 'Tab') take()
    }
    host.addEventListener('mousedown', press)
    host.addEventListener('click', release)
    host.addEventListener('pointermove', hover)
    addEventListener('keydown', type, true)
    const leave = () => take()
    // The `blur` of an element doesn't bubble, so this hears the window itself losing the focus.
    addEventListener('blur', leave)
    // The window's listeners must go with the host, or they would go on swallowing keys. Resetting
    // `close` makes a second call harmless.
    close = () => {
      removeEventListener('keydown', type, true)
      removeEventListener('blur', leave)
      host.remove()
      close = () => {}
    }
  }

  // Submenus are laid out flat: a title, then their entries in the same column, at any depth.
  function drawItems(items: DrawnItem[]): HTMLElement[] {
    return items.flatMap(item => {
      if (item.type === 'separator') return [make('line', 'separator')]
      if (item.type === 'submenu') return [make('title', 'presentation', item.label), ...drawItems(item.items)]
      const mark = item.checked ? '✓ ' : ''
      const roles = { checkbox: 'menuitemcheckbox', radio: 'menuitemradio', normal: 'menuitem' }
      const element = make('item', roles[item.type], mark + item.label)
      // `take` reads the number back from here, and `open` picks the enabled entries by
      // `ariaDisabled`.
      element.dataset.id = String(item.id)
      element.ariaLabel = item.label
      element.ariaDisabled = String(!item.enabled)
      if (item.type !== 'normal') element.ariaChecked = String(item.checked)
      element.append(make('key', 'presentation', item.key))
      return [element]
    })
  }

  function make(name: string, role: string, text = ''): HTMLElement {
    const element = document.createElement('div')
    element.className = name
    element.role = role
    element.textContent = text
    return element
  }

  /** What lies under a right-click; null when the page has a menu of its own there. */
  function describe(event: MouseEvent) {
    // The innermost element, also inside an open shadow root, where `event.target` would name only
    // the host.
    const [target] = event.composedPath()
    if (!(target instanceof Element)) return null
    if (target instanceof HTMLIFrameElement) return describeFramed(target, event)
    const field = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement ? target : null
    // `selectionStart` is null for inputs without a text selection, such as checkboxes.
    const isText = field !== null && field.selectionStart !== null && !field.readOnly && !field.disabled
    const isEditable = isText || (target instanceof HTMLElement && target.isContentEditable)
    const marked = field
      ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
      : (getSelection()?.toString() ?? '')
    // Of a password neither text nor length leaves this function; pasting into the field stays
    // possible.
    const isSecret = field?.type === 'password'
    return {
      linkURL: target.closest<HTMLAnchorElement>('a[href]')?.href ?? '',
      selectionText: isSecret ? '' : marked,
      isEditable,
      editFlags: { canCut: isEditable && marked !== '' && !isSecret, canCopy: marked !== '' && !isSecret, canPaste: isEditable },
    }
  }

  /** A mail in its frame, where nobody writes. */
  function describeFramed(frame: HTMLIFrameElement, { clientX, clientY }: MouseEvent) {
    // Null for a frame of another origin, whose contents can't be read.
    const page = frame.contentDocument
    if (!page) return null
    const { left, top } = frame.getBoundingClientRect()
    // The frame counts from its own corner: a click at 300 in a frame that starts at 100 is at 200
    // inside.
    const link = page.elementFromPoint(clientX - left, clientY - top)?.closest<HTMLAnchorElement>('a[href], area[href]')
    const marked = page.getSelection()?.toString() ?? ''
    const editFlags = { canCut: false, canCopy: marked !== '', canPaste: false }
    return { linkURL: link?.href ?? '', selectionText: marked, isEditable: false, editFlags }
  }

  return {
    setBar(items: DrawnItem[], itsKeys: MenuKey[]) {
      bar = items
      keys = itsKeys
    },
    /** Opens a menu where the person has just clicked. */
    openHere: (items: DrawnItem[], choose: (id: number) => void) => open([items], pointer, choose),
    contextOf(event: MouseEvent) {
      // The keyboard can ask for a context menu without any `pointerdown`, so the position is
      // taken from this event too.
      follow(event)
      return describe(event)
    },
    /** Acts on a key that nothing in the page has used. Answers whether it did. */
    press(event: KeyboardEvent, choose: (id: number) => void): boolean {
      // Each top entry becomes a column of its own. Shift+F10 is left alone, as it commonly asks
      // for the context menu.
      if (event.key === 'F10' && !event.shiftKey && bar.length > 0) {
        open(bar.map(menu => [menu]), { x: 0, y: 0 }, choose)
        return true
      }
      const { ctrlKey, altKey, shiftKey } = event
      // Compares both the character and the place of the key. On a Cyrillic layout Ctrl+C has
      // another character, but its code `KeyC` still gives "c"; Shift+1 may give "!", while
      // `Digit1` gives "1".
      const pressed = [event.key.toLowerCase(), event.code.replace(/^(Key|Digit)/, '').toLowerCase()]
      const key = keys.find(
        one => pressed.includes(one.key) && one.ctrl === ctrlKey && one.alt === altKey && one.shift === shiftKey,
      )
      // A disabled entry counts as a used key too; `Menu.choose` then does nothing for it.
      if (key) choose(key.item)
      return key !== undefined
    },
  }
}
