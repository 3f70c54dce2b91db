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

/** What standard entries do, beside those of `MenuRole`. */
export type Action = MenuRole | 'undo' | 'redo' | 'reload' | 'resetZoom' | 'zoomIn' | 'zoomOut' | 'fullScreen' | 'minimize' | 'close'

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

  constructor(entries: MenuEntry[], world: { perform: (action: Action) => void; popup: (menu: Menu) => void }) {
    this.#popup = world.popup
    this.#items = toItems(entries, world.perform)
  }

  popup(): void {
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

  /** Does what the person chose. */
  choose(id: number): void {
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
export function parseKey(accelerator: string): Omit<MenuKey, 'item'> {
  const parts = accelerator.toLowerCase().split('+')
  return {
    key: parts.at(-1)!,
    ctrl: parts.some(part => ['cmdorctrl', 'commandorcontrol', 'ctrl', 'control'].includes(part)),
    alt: parts.includes('alt'),
    shift: parts.includes('shift'),
  }
}

const STANDARD: Partial<Record<MenuRole, { label: string; items: [label: string, action: Action, key?: string][] }>> = {
  editMenu: {
    label: 'Rediger',
    items: [
      ['Angre', 'undo', 'Ctrl+Z'],
      ['Gjør om', 'redo', 'Ctrl+Shift+Z'],
      ['Klipp ut', 'cut', 'Ctrl+X'],
      ['Kopier', 'copy', 'Ctrl+C'],
      ['Lim inn', 'paste', 'Ctrl+V'],
      ['Marker alt', 'selectAll', 'Ctrl+A'],
    ],
  },
  viewMenu: {
    label: 'Vis',
    items: [
      ['Last inn på nytt', 'reload', 'Ctrl+R'],
      ['Faktisk størrelse', 'resetZoom', 'Ctrl+0'],
      ['Zoom inn', 'zoomIn', 'Ctrl++'],
      ['Zoom ut', 'zoomOut', 'Ctrl+-'],
      ['Fullskjerm', 'fullScreen', 'F11'],
    ],
  },
  windowMenu: {
    label: 'Vindu',
    items: [
      ['Minimer', 'minimize'],
      ['Lukk', 'close', 'Ctrl+W'],
    ],
  },
}

const LABELS: Partial<Record<MenuRole, string>> = { quit: 'Avslutt', help: 'Hjelp' }

function toItems(entries: MenuEntry[], perform: (action: Action) => void): Item[] {
  const siblings: Item[] = []
  for (const entry of entries) {
    const { role, submenu, accelerator = '' } = entry
    const standard = role && STANDARD[role]
    siblings.push({
      id: ++lastId,
      name: entry.id,
      type: entry.type ?? (submenu || standard ? 'submenu' : 'normal'),
      label: entry.label ?? standard?.label ?? (role && LABELS[role]) ?? '',
      enabled: entry.enabled ?? true,
      checked: entry.checked ?? false,
      key: readable(accelerator),
      accelerator: entry.registerAccelerator === false ? null : accelerator,
      // The engine acts on these keys by itself.
      items: standard
        ? toItems(
            standard.items.map(([label, action, key]) => ({
              label,
              accelerator: key,
              registerAccelerator: false,
              click: () => perform(action),
            })),
            perform,
          )
        : toItems(submenu ?? [], perform),
      siblings,
      act: entry.click ?? (role && !standard ? () => perform(role) : undefined),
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
