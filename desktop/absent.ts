/**
 * Parts of the desktop process that are still to be built, each as an object that answers "not offered". Whoever builds
 * one creates it in `main.ts` and deletes it here; the calls are in place already.
 */

export type AbsentControllers = ReturnType<typeof createAbsentControllers>

export function createAbsentControllers() {
  return {
    drive: {
      sync: async (): Promise<{ add: string[]; remove: string[] }> => ({ add: [], remove: [] }),
      opened: async (_path: string) => ({ unsupported: true }),
      teardown() {},
    },
    linkedFolder: { status: () => ({ folder: null, watching: false, queue: [] }), reset() {}, stop() {} },
  }
}
