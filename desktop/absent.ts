/**
 * Parts of the desktop process that are still to be built, each as an object that answers "not offered". Whoever builds
 * one creates it in `main.ts` and deletes it here; the calls are in place already.
 */
import type { SavedAccount } from '../common/records.ts'
import type { WebContents } from './platform.ts'

export type AbsentControllers = ReturnType<typeof createAbsentControllers>

export function createAbsentControllers() {
  return {
    /** Links into the app, held until the page listens. */
    deepLinks: { detach() {} },
    /** Tools for outside agents, and the pages that artifacts are shown in. */
    artifacts: {
      install: async () => {},
      reset() {},
      clearStaged() {},
      close() {},
      connectKiro(): never {
        throw new Error('Logg inn i Zelto Chat først.')
      },
    },
    /** The partner portal's view in the chat window. */
    portal: {
      async end() {},
      async forget(_account: SavedAccount) {},
      close() {},
      resume() {},
      /** Tells a mounted portal panel that the account behind it is another one. */
      accountChanged() {},
    },
    /** The desk's meeting page in a window of its own. */
    meeting: { close() {}, keepOnlyFor(_accounts: SavedAccount[]) {} },
    /** The app's own meeting room. */
    room: {
      open: (_seat: unknown) => false,
      close(_reason?: string) {},
      handoff: () => null,
      owns: (_contents: WebContents | null) => false,
    },
    /** Delivered notifications; without an account, all of them. */
    notifications: { forget(_account?: SavedAccount) {} },
    drive: {
      sync: async (): Promise<{ add: string[]; remove: string[] }> => ({ add: [], remove: [] }),
      menu: () => ({ finder: null }),
      opened: async (_path: string) => ({ unsupported: true }),
      teardown() {},
    },
    linkedFolder: { status: () => ({ folder: null, watching: false, queue: [] }), reset() {}, stop() {} },
    vault: { lock(_moment: 'blur' | 'lock-screen' | 'suspend') {} },
    screenshots: { sweep() {}, stop() {} },
    /** While a tray item exists, closing the chat window hides it. */
    tray: { shown: () => false },
    spellCheck: { languages: [] as string[] },
    updates: { controller: null, state: {} },
  }
}

/** The artifact tools on standard input and output. */
export async function runAdapter(): Promise<void> {
  throw new Error('There is no tool adapter in this build')
}
