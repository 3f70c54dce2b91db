import { onAccountChange } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { systemClock, type Clock } from '../clock.ts'
import type { DriveStore } from './state.ts'

const FIRST_PAUSE_MS = 5000
const LONGEST_PAUSE_MS = 15_000

/**
 * Finds out whether the account has Files, and doesn't give up while the server is out of reach: menus, tabs and buttons
 * wait for the answer.
 */
export function probeDrive(
  { chat, drive }: { chat: ChatStore; drive: DriveStore },
  { clock = systemClock }: { clock?: Clock } = {},
): void {
  let timer: unknown

  async function ask(adoption: number, pause: number): Promise<void> {
    const isWanted = () => chat.getState().adoption === adoption && isUnknown(drive)
    if (isWanted() && !chat.getState().client.gate.isRateLimited()) await drive.getState().probe()
    if (isWanted()) timer = clock.setTimeout(() => void ask(adoption, Math.min(pause * 2, LONGEST_PAUSE_MS)), pause)
  }

  const begin = () => {
    clock.clearTimeout(timer)
    const { adoption, status } = chat.getState()
    if (status === 'ready') void ask(adoption, FIRST_PAUSE_MS)
  }
  onAccountChange(chat, begin)
  chat.subscribe(({ status }, before) => {
    if (status !== before.status) begin()
  })
  begin()
}

const isUnknown = (drive: DriveStore) => drive.getState().supported === null && !drive.getState().refused
