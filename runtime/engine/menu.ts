import type { MenuEntry, MenuRole, PlatformMenu } from '../../desktop/platform.ts'

/** An entry as a page draws it. */
export type DrawnItem = {
  id: number
  type: 'normal' | 'separator' | 'submenu' | 'checkbox' | 'radio'
  label: string
  enabled: boolean
  checked: boolean
  /** The key as people read it. */
  key: string
  items: DrawnItem[]
}

/** A key that a page reports when nothing in it has used the key. */
export type MenuKey = { item: number; key: string; ctrl: boolean; alt: boolean; shift: boolean }

type Item = Omit<DrawnItem, 'items'> & {
  name: string | undefined
  accelerator: string | null
  items: Item[]
  siblings: Item[]
  act: (() => void) | undefined
}

let lastId = 0

/** A menu of the app. Pages draw it; what its entries do happens here. */
export class Menu implements PlatformMenu {
  #items: Item[]
  #popup: (menu: Menu) => void
  #closed: (() => void) | undefined

  constructor(entries: MenuEntry[], world: { perform: (role: MenuRole) => void; popup: (menu: Menu) => void }) {
    this.#popup = world.popup
    this.#items = toItems(entries, world.perform)
  }

  popup({ callback }: Parameters<PlatformMenu['popup']>[0] = {}): void {
    this.#closed = callback
    this.#popup(this)
  }

  getMenuItemById(name: string): { checked: boolean } | null {
    const item = this.#find(item => item.name === name)
    if (!item) return null
    return {
      get checked() {
        return item.checked
      },
      set checked(on) {
        check(item, on)
      },
    }
  }

  /** Does what the person chose; no entry has the number 0. */
  choose(id: number): void {
    this.#act(id)
    this.#closed?.()
    this.#closed = undefined
  }

  #act(id: number): void {
    const item = this.#find(item => item.id === id)
    if (!item?.enabled) return
    if (item.type === 'checkbox' || item.type === 'radio') check(item, item.type === 'radio' || !item.checked)
    item.act?.()
  }

  get drawn(): DrawnItem[] {
    return this.#items.map(draw)
  }

  get keys(): MenuKey[] {
    return all(this.#items).flatMap(({ id, accelerator }) => (accelerator ? [{ item: id, ...parseKey(accelerator) }] : []))
  }

  #find(matches: (item: Item) => boolean): Item | undefined {
    return all(this.#items).find(matches)
  }
}

/** For example "CmdOrCtrl+Shift+D", as this system reads it. */
function parseKey(accelerator: string): Omit<MenuKey, 'item'> {
  const parts = accelerator.toLowerCase().split('+')
  return {
    key: parts.at(-1)!,
    ctrl: parts.some(part => ['cmdorctrl', 'commandorcontrol', 'ctrl', 'control'].includes(part)),
    alt: parts.includes('alt'),
    shift: parts.includes('shift'),
  }
}

/** The keys of standard entries, on which the engine acts by itself. */
const KEYS: Partial<Record<MenuRole, string>> = {
  undo: 'Ctrl+Z',
  redo: 'Ctrl+Shift+Z',
  cut: 'Ctrl+X',
  copy: 'Ctrl+C',
  paste: 'Ctrl+V',
  selectAll: 'Ctrl+A',
  reload: 'Ctrl+R',
  resetZoom: 'Ctrl+0',
  zoomIn: 'Ctrl++',
  zoomOut: 'Ctrl+-',
  togglefullscreen: 'F11',
  close: 'Ctrl+W',
}

function toItems(entries: MenuEntry[], perform: (role: MenuRole) => void): Item[] {
  const siblings: Item[] = []
  for (const entry of entries) {
    const { role, submenu } = entry
    // The engine would load a page again without asking what is half-written there.
    const { accelerator = role === 'reload' ? KEYS.reload! : '' } = entry
    siblings.push({
      id: ++lastId,
      name: entry.id,
      type: entry.type ?? (submenu ? 'submenu' : 'normal'),
      label: entry.label ?? '',
      enabled: entry.enabled ?? true,
      checked: entry.checked ?? false,
      key: readable(accelerator || (role && KEYS[role]) || ''),
      accelerator: entry.registerAccelerator === false ? null : accelerator,
      items: toItems(submenu ?? [], perform),
      siblings,
      act: entry.click ?? (role && !submenu ? () => perform(role) : undefined),
    })
  }
  return siblings
}

const readable = (accelerator: string) => accelerator.replace(/CmdOrCtrl|CommandOrControl/i, 'Ctrl')

function check(item: Item, on: boolean): void {
  if (item.type === 'radio') item.siblings.forEach(other => (other.checked = false))
  item.checked = on
}

function all(items: Item[]): Item[] {
  return items.flatMap(item => [item, ...all(item.items)])
}

function draw({ id, type, label, enabled, checked, key, items }: Item): DrawnItem {
  return { id, type, label, enabled, checked, key, items: items.map(draw) }
}
