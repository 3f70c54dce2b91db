import type { Platform } from './platform.ts'

/** Where the built app lies; all absolute. */
export type DesktopPaths = {
  /** The folder of the page bundle, which holds `index.html`. */
  pages: string
  /** The built bridge script, `preload.cjs`. The build stamp lies beside it. */
  preload: string
  /** The folder of icons and sounds. */
  resources: string
}

/**
 * Starts the desktop process. Call it in the first turn of the program, before the platform is ready: schemes are
 * declared and the instance lock is taken here.
 */
export function startDesktop(_platform: Platform, _paths: DesktopPaths): void {
  throw new Error('Not built yet')
}
