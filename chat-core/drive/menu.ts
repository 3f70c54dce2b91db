import type { DesktopCommand } from '../shell/shell.ts'

export type DriveMenuAction = 'open' | 'folder' | 'upload'

/** The words that the desktop's menu "Zelto Drive" sends. */
const actions: Readonly<Record<string, DriveMenuAction>> = {
  'drive': 'open',
  'drive:folder': 'folder',
  'drive:upload': 'upload',
}

export const driveMenuCommand = (name: string): DriveMenuAction | null =>
  Object.hasOwn(actions, name) ? actions[name]! : null

export type DriveMenu = {
  /** What a command asks for: once, also when the screen that acts on it comes after it, or comes anew. */
  take(command: DesktopCommand | null): DriveMenuAction | null
}

export function createDriveMenu(): DriveMenu {
  let handled = 0
  return {
    take(command) {
      if (!command || command.sequence === handled) return null
      handled = command.sequence
      return driveMenuCommand(command.name)
    },
  }
}
