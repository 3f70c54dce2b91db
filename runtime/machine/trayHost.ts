/** The item of a program beside the clock. Linux desktops draw it, and ask for what it has over the session bus. */
import { EventEmitter } from 'node:events'
import { basename, dirname } from 'node:path'
import { Variant } from '@jellybrick/dbus-next'
import type { PlatformMenu, PlatformTray } from '../../desktop/platform.ts'
import type { SessionBus } from './sessionBus.ts'

/** A line of the item's menu. */
type Line = { id: number; type: string; label: string; enabled: boolean }

/** A menu that others draw. */
export type ForeignMenu = { readonly drawn: Line[]; choose(id: number): void }

/**
 * Takes the path of a PNG file, which the desktop gets in two parts: `/resources/icon.png` becomes
 * the folder `/resources` and the name `icon`.
 */
export type CreateTray = (icon: string) => PlatformTray

/** Null on a desktop without a place for such items. */
export async function findTrayHost(session: SessionBus): Promise<CreateTray | null> {
  const watcher = await session.find('org.kde.StatusNotifierWatcher', '/StatusNotifierWatcher')
  if (!watcher) return null
  return icon => {
    // The item is on offer before it is registered, since the desktop may ask for its properties
    // as soon as it hears of it.
    const tray = new TrayItem(icon, session)
    // Not awaited: the caller has its tray at once, and a refusal is only logged.
    watcher.call('RegisterStatusNotifierItem', 's', session.bus.name).catch(error => {
      console.error(`The desktop refused the item beside the clock: ${error.message}`)
    })
    return tray
  }
}

/**
 * The item's `Menu` property sends the desktop to this path, so the menu has to be offered at the
 * same one.
 */
const MENU_PATH = '/MenuBar'

/**
 * Offers two objects on the session bus, the item and its menu. Changes are only announced by a
 * signal; the desktop then asks, and the answer is made from the fields as they are at that
 * moment.
 */
class TrayItem extends EventEmitter<{ click: []; 'right-click': [] }> implements PlatformTray {
  #toolTip = ''
  #menu: ForeignMenu | null = null
  /**
   * Tells the desktop which state of the menu a layout belongs to: 1 at first, 2 after the first
   * `setContextMenu`.
   */
  #revision = 1
  #item: ReturnType<SessionBus['offer']>
  #menuBar: ReturnType<SessionBus['offer']>

  constructor(icon: string, session: SessionBus) {
    super()
    this.#item = session.offer('/StatusNotifierItem', 'org.kde.StatusNotifierItem', {
      properties: () => ({
        Category: text('Communications'),
        Id: text('zelto-chat'),
        Title: text('Zelto Chat'),
        Status: text('Active'),
        IconName: text(basename(icon, '.png')),
        IconThemePath: text(dirname(icon)),
        ToolTip: new Variant('(sa(iiay)ss)', ['', [], this.#toolTip, '']),
        ItemIsMenu: new Variant('b', false),
        Menu: new Variant('o', MENU_PATH),
      }),
      methods: { Activate: ['', () => void this.emit('click')] },
    })
    // `GetLayout` and `GetGroupProperties` describe the lines of the current menu. Events other
    // than `clicked` are ignored, as are clicks while there is no menu.
    this.#menuBar = session.offer(MENU_PATH, 'com.canonical.dbusmenu', {
      properties: () => ({ Version: new Variant('u', 3), Status: text('normal'), TextDirection: text('ltr') }),
      methods: {
        GetLayout: ['u(ia{sv}av)', () => [this.#revision, this.#layout()]],
        GetGroupProperties: [
          'a(ia{sv})',
          (ids: number[]) => [this.#lines.filter(({ id }) => ids.includes(id)).map(line => [line.id, describe(line)])],
        ],
        AboutToShow: ['b', () => [false]],
        Event: ['', (id: number, name: string) => void (name === 'clicked' && this.#menu?.choose(id))],
      },
    })
  }

  /**
   * The signal carries no text, so the field must be set before it goes out.
   */
  setToolTip(toolTip: string): void {
    this.#toolTip = toolTip
    this.#item.signal('NewToolTip', '')
  }

  /**
   * The menu must have `drawn` and `choose`, which the cast doesn't check. The revision rises
   * before it is sent, so a `GetLayout` that follows answers the same number. The 0 is the root:
   * the whole menu is to be read again.
   */
  setContextMenu(menu: PlatformMenu | null): void {
    this.#menu = menu as (PlatformMenu & ForeignMenu) | null
    this.#menuBar.signal('LayoutUpdated', 'ui', ++this.#revision, 0)
  }

  /**
   * Takes back both objects but leaves the connection open, since it belongs to the session and
   * others use it.
   */
  destroy(): void {
    this.#item.end()
    this.#menuBar.end()
  }

  // The rest is for macOS.
  setTitle(): void {}
  popUpContextMenu(): void {}
  setIgnoreDoubleClickEvents(): void {}

  get #lines(): Line[] {
    return this.#menu?.drawn ?? []
  }

  /**
   * The root has id 0 and holds all lines; each line has an empty list of children, so there are
   * no submenus.
   */
  #layout(): unknown[] {
    const lines = this.#lines.map(line => new Variant('(ia{sv}av)', [line.id, describe(line), []]))
    return [0, { 'children-display': text('submenu') }, lines]
  }
}

const text = (value: string) => new Variant('s', value)

/**
 * A separator goes out without label or state. In other lines `a_b` becomes `a__b`, which is drawn
 * as `a_b`.
 */
function describe({ type, label, enabled }: Line): Record<string, Variant> {
  if (type === 'separator') return { type: text('separator') }
  // A single line below would mark the key for the entry.
  return { label: text(label.replaceAll('_', '__')), enabled: new Variant('b', enabled) }
}
