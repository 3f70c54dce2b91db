import type { Log } from '../diagnostics/diagnostics.ts'
import { messageOf } from '../errors.ts'
import type { Platform, PlatformWindow } from '../platform.ts'

export type Unsaved = ReturnType<typeof createUnsaved>

/** What the app's page has half-written and keeps nowhere. Before the page goes, the person is asked. */
export function createUnsaved({ platform, window, log }: {
  platform: Pick<Platform, 'dialog'>
  window: () => PlatformWindow | null
  log: Log
}) {
  let isUnsaved = false
  let isAsking = false

  async function ask(go: () => void): Promise<void> {
    isAsking = true
    try {
      const { response } = await platform.dialog.showMessageBox({
        parent: window(),
        type: 'question',
        message: 'Forkaste det du har skrevet?',
        detail: 'Oppføringen i hvelvet er ikke lagret.',
        buttons: ['Avbryt', 'Forkast'],
        cancelId: 0,
      })
      if (response !== 1) return
      isUnsaved = false
      go()
    } catch (error) {
      log('error', `unsaved: ${messageOf(error)}`)
    } finally {
      isAsking = false
    }
  }

  return {
    set(on: unknown): void {
      isUnsaved = on === true
    },
    /** Answers whether the page has to stay. `go` is called once the person lets it go. */
    holds(go: () => void): boolean {
      if (isUnsaved && !isAsking) void ask(go)
      return isUnsaved
    },
  }
}
