import type { MenuEntry } from '../platform.ts'

/** The menu of Files. `send` brings a command word to the page. */
export const driveMenu = (send: (word: string) => void): MenuEntry => ({
  label: 'Zelto Drive',
  submenu: [
    { label: 'Åpne Drive', accelerator: 'CmdOrCtrl+Shift+D', click: () => send('drive') },
    { type: 'separator' },
    { label: 'Ny mappe…', accelerator: 'CmdOrCtrl+Shift+N', click: () => send('drive:folder') },
    { label: 'Last opp fil…', accelerator: 'CmdOrCtrl+Shift+U', click: () => send('drive:upload') },
  ],
})
