import { setTimeout as delay } from 'node:timers/promises'
import type { PlatformWindow } from '../platform.ts'

/** The system moves the window between two screens meanwhile. */
const LONGEST_MS = 3000

/** macOS leaves a black screen behind when a window is hidden in full screen. */
export async function leaveFullScreen(window: PlatformWindow): Promise<void> {
  if (!window.isFullScreen()) return
  const left = new Promise<void>(resolve => window.once('leave-full-screen', resolve))
  window.setFullScreen(false)
  await Promise.race([left, delay(LONGEST_MS)])
}
