/**
 * Parts of the desktop process that are still to be built, each as an object that answers "not offered". Whoever builds
 * one creates it in `main.ts` and deletes it here; the calls are in place already.
 */
import type { SavedAccount } from '../common/records.ts'

export type AbsentControllers = ReturnType<typeof createAbsentControllers>

export function createAbsentControllers() {
  return {
    /** The desk's meeting page in a window of its own. */
    meeting: { close() {}, keepOnlyFor(_accounts: SavedAccount[]) {} },
    drive: {
      sync: async (): Promise<{ add: string[]; remove: string[] }> => ({ add: [], remove: [] }),
      opened: async (_path: string) => ({ unsupported: true }),
      teardown() {},
    },
    linkedFolder: { status: () => ({ folder: null, watching: false, queue: [] }), reset() {}, stop() {} },
  }
}
