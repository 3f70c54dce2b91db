import type { PlatformEvent } from '../../desktop/platform.ts'

/** An event that its listeners can prevent, with `details` beside. */
export function preventable<T extends object>(details: T): PlatformEvent & T {
  let defaultPrevented = false
  return {
    ...details,
    preventDefault: () => void (defaultPrevented = true),
    get defaultPrevented() {
      return defaultPrevented
    },
  }
}
