import { onAccountChange } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { systemClock, type Clock } from '../clock.ts'
import { askAgain, type Again } from '../flights.ts'
import type { DriveStore } from './state.ts'

/**
 * Finds out whether the account has Files, and doesn't give up while the server is out of reach or refuses: menus, tabs
 * and buttons wait for the answer.
 */
export function probeDrive(
  { chat, drive }: { chat: ChatStore; drive: DriveStore },
  { clock = systemClock }: { clock?: Clock } = {},
): void {
  let stop = () => {}

  async function ask(): Promise<Again> {
    if (!chat.getState().client.gate.isRateLimited()) await drive.getState().probe()
    const { refused, supported } = drive.getState()
    if (supported !== null) return 'never'
    return refused ? 'later' : 'soon'
  }

  const begin = () => {
    stop()
    if (chat.getState().status === 'ready') stop = askAgain(ask, clock)
  }
  onAccountChange(chat, begin)
  chat.subscribe(({ status }, before) => {
    if (status !== before.status) begin()
  })
  begin()
}
