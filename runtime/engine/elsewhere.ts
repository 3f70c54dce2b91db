import { EventEmitter } from 'node:events'
import type { Platform } from '../../desktop/platform.ts'

/** What only other systems have, or Electron alone can reach: none of it is offered here. */
export const elsewhere: Pick<Platform, 'globalShortcut' | 'powerMonitor' | 'ShareMenu' | 'systemPreferences' | 'updater'> = {
  globalShortcut: { register: () => false, unregisterAll() {} },
  updater: null,
  powerMonitor: new EventEmitter(),
  ShareMenu: class {
    popup(): void {}
  },
  systemPreferences: {
    canPromptTouchID: () => false,
    promptTouchID: () => Promise.reject(new Error('This machine has no Touch ID')),
    getMediaAccessStatus: () => 'granted',
  },
}
