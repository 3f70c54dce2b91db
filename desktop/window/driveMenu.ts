import type { MenuEntry } from '../platform.ts'

export type DriveMenuItems = {
  /** Missing where there is no Drive in Finder. */
  finder?: () => void
  folders: () => void
}

/** The menu of Files. `send` brings a command word to the page. */
export const driveMenu = (send: (word: string) => void, { finder, folders }: DriveMenuItems): MenuEntry => ({
  label: 'Zelto Drive',
  submenu: [
    { label: 'Åpne Drive', accelerator: 'CmdOrCtrl+Shift+D', click: () => send('drive') },
    { type: 'separator' },
    { label: 'Ny mappe…', accelerator: 'CmdOrCtrl+Shift+N', click: () => send('drive:folder') },
    { label: 'Last opp fil…', accelerator: 'CmdOrCtrl+Shift+U', click: () => send('drive:upload') },
    { type: 'separator' },
    ...(finder ? [{ label: 'Vis i Finder', click: finder }] : []),
    { label: 'Koblede mapper…', click: folders },
  ],
})
