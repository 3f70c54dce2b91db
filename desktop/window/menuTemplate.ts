/** The application menu. It only names commands; what they mean for the open account, the page decides. */
import type { Appearance } from '../../common/records.ts'
import type { MenuEntry } from '../platform.ts'
import { appearanceMenu } from '../settings/appearance.ts'

/** The screenshot keys of macOS, which work while another program is in front, when none has them. */
export const SCREENSHOT_SHORTCUT = 'CommandOrControl+Shift+2'
export const SCREENSHOT_CLIPBOARD_SHORTCUT = 'Control+Command+Shift+2'

export type AppMenuWorld = {
  os: NodeJS.Platform
  appearance: Appearance | undefined
  setAppearance: (appearance: Appearance) => void
  /** `enabled` is false in development runs, which would register the bare runtime. */
  login: { enabled: boolean; checked: boolean; toggle: () => void }
  menuBar: { checked: boolean; toggle: () => void }
  /** Whether the system already brings us these keys. */
  globalKeys: { screenshot: boolean; clipboard: boolean }
  updates: MenuEntry
  drive: MenuEntry
  command: (word: string) => void
  /** Development builds on Electron show how the page is made. */
  devTools: boolean
  copyScreenshot: () => void
  copyDiagnostics: () => void
  showLogFolder: () => void
}

export function appMenu(world: AppMenuWorld): MenuEntry[] {
  const { os, command, globalKeys, updates, drive } = world
  const isMac = os === 'darwin'
  return [
    { label: 'Zelto Chat', submenu: isMac ? macItems(world) : [...settingsItems(world), separator, quitItem(os)] },
    { label: 'Oppdateringer', submenu: [updates] },
    editMenu,
    {
      label: 'Samtale',
      submenu: [
        { label: 'Søk', accelerator: 'CmdOrCtrl+K', click: () => command('search') },
        { label: 'Ny melding', accelerator: 'CmdOrCtrl+N', click: () => command('new') },
        ...(isMac
          ? [
              {
                label: 'Skjermbilde',
                accelerator: SCREENSHOT_SHORTCUT,
                registerAccelerator: !globalKeys.screenshot,
                click: () => command('screenshot'),
              },
              {
                label: 'Skjermbilde til utklippstavlen',
                accelerator: SCREENSHOT_CLIPBOARD_SHORTCUT,
                registerAccelerator: !globalKeys.clipboard,
                click: world.copyScreenshot,
              },
            ]
          : []),
        separator,
        { label: 'Snakk med Nuvra', accelerator: 'Alt+CmdOrCtrl+N', click: () => command('voice') },
      ],
    },
    drive,
    viewMenu(world),
    windowMenu,
    {
      role: 'help',
      label: 'Hjelp',
      submenu: [
        { id: 'diagnostics', label: 'Kopier diagnose', click: world.copyDiagnostics },
        { id: 'logs', label: 'Vis loggmappe', click: world.showLogFolder },
      ],
    },
  ]
}

const separator: MenuEntry = { type: 'separator' }

// The system knows what an entry with a role does, and its key.

/** As each system calls it. */
export const quitItem = (os: NodeJS.Platform): MenuEntry => ({
  role: 'quit',
  label: os === 'darwin' ? 'Avslutt Zelto Chat' : 'Avslutt',
})

const editMenu: MenuEntry = {
  role: 'editMenu',
  label: 'Rediger',
  submenu: [
    { role: 'undo', label: 'Angre' },
    { role: 'redo', label: 'Gjør om' },
    { role: 'cut', label: 'Klipp ut' },
    { role: 'copy', label: 'Kopier' },
    { role: 'paste', label: 'Lim inn' },
    { role: 'selectAll', label: 'Marker alt' },
  ],
}

const viewMenu = ({ devTools }: AppMenuWorld): MenuEntry => ({
  role: 'viewMenu',
  label: 'Vis',
  submenu: [
    { role: 'reload', label: 'Last inn på nytt' },
    { role: 'resetZoom', label: 'Faktisk størrelse' },
    { role: 'zoomIn', label: 'Zoom inn' },
    { role: 'zoomOut', label: 'Zoom ut' },
    { role: 'togglefullscreen', label: 'Fullskjerm' },
    ...(devTools ? [{ role: 'toggleDevTools' as const, label: 'Utviklerverktøy' }] : []),
  ],
})

const windowMenu: MenuEntry = {
  role: 'windowMenu',
  label: 'Vindu',
  submenu: [
    { role: 'minimize', label: 'Minimer' },
    { role: 'close', label: 'Lukk' },
  ],
}

function settingsItems({ os, login, menuBar, appearance, setAppearance }: AppMenuWorld): MenuEntry[] {
  const { enabled, checked, toggle } = login
  return [
    ...(os === 'linux'
      ? []
      : [{ id: 'login', label: 'Start ved innlogging', type: 'checkbox' as const, enabled, checked, click: toggle }]),
    ...(os === 'darwin'
      ? [
          {
            id: 'menubar',
            label: 'Vis i menylinjen',
            type: 'checkbox' as const,
            checked: menuBar.checked,
            click: menuBar.toggle,
          },
        ]
      : []),
    appearanceMenu(appearance, setAppearance),
  ]
}

function macItems(world: AppMenuWorld): MenuEntry[] {
  return [
    { role: 'about', label: 'Om Zelto Chat' },
    separator,
    ...settingsItems(world),
    separator,
    { role: 'services', label: 'Tjenester' },
    separator,
    { role: 'hide', label: 'Skjul Zelto Chat' },
    { role: 'hideOthers', label: 'Skjul andre' },
    { role: 'unhide', label: 'Vis alle' },
    separator,
    quitItem(world.os),
  ]
}
