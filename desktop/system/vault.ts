/** What the team vault uses of the machine. When to lock, and what, it decides in the page. */
import type { BridgeEvents } from '../../common/bridge.ts'
import type { Platform, PlatformWindow } from '../platform.ts'

export type Vault = ReturnType<typeof createVault>

export function createVault(options: {
  platform: Pick<Platform, 'os' | 'systemPreferences' | 'clipboard'>
  window: () => PlatformWindow | null
  send: (event: 'zelto:vault:lock', moment: BridgeEvents['zelto:vault:lock']) => void
}) {
  const { platform, window, send } = options
  const { os, systemPreferences, clipboard } = platform
  const canUnlock = () => os === 'darwin' && systemPreferences.canPromptTouchID()
  return {
    canUnlock,
    /** The page learns whether it was the person, and nothing more. */
    async unlock(): Promise<boolean> {
      // Asked again, since the person may have removed their finger meanwhile.
      if (!canUnlock()) return false
      return systemPreferences.promptTouchID('åpne Team Vault').then(
        () => true,
        () => false,
      )
    },
    /** Leaves alone what the person has copied since. */
    async clearClipboard(text: unknown): Promise<boolean> {
      if (typeof text !== 'string' || text === '') return false
      return persistently(async () => {
        if (withPlainBreaks(await clipboard.readText()) !== withPlainBreaks(text)) return false
        await clipboard.clear()
        return true
      })
    },
    protect(on: unknown): void {
      window()?.setContentProtection(Boolean(on))
    },
    lock: (moment: BridgeEvents['zelto:vault:lock']) => send('zelto:vault:lock', moment),
  }
}

/** Windows ends the lines of whatever is copied in its own way. */
const withPlainBreaks = (text: string) => text.replaceAll('\r\n', '\n')

/**
 * A page asks for the clearing when it ends, too, and some engines reach the clipboard through a page alone: the next
 * one may be there in a moment.
 */
async function persistently<Answer>(work: () => Promise<Answer>): Promise<Answer> {
  for (let tries = 1; ; tries++) {
    try {
      return await work()
    } catch (error) {
      if (tries === 5) throw error
      await new Promise(done => setTimeout(done, 500))
    }
  }
}
