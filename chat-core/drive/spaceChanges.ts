import { getSpaceChanges } from '../api/drive.ts'
import { isAbsentError } from '../api/driveErrors.ts'
import { sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { systemClock, type Clock } from '../clock.ts'
import { setSupport, type DriveSupportStore } from './support.ts'

const POLL_MS = 15_000
/** How often a server that can't tell is asked whether it has learnt it. */
const RECHECK_MS = 300_000

/**
 * Calls back whenever something in the room has changed, also by the person's own hand. Answers how to stop; another
 * account ends it too.
 */
export function watchSpaceChanges(
  { chat, driveSupport }: { chat: ChatStore; driveSupport: DriveSupportStore },
  spaceId: string,
  onChange: () => void,
  { clock = systemClock, pollMs = POLL_MS, recheckMs = RECHECK_MS }: { clock?: Clock; pollMs?: number; recheckMs?: number } = {},
): () => void {
  const isSameAccount = sameAccount(chat.getState)
  let isStopped = false
  let timer: unknown
  let known: string | null = null

  const isOver = () => isStopped || !isSameAccount()

  async function look(): Promise<void> {
    if (isOver()) return
    const { client } = chat.getState()
    let pause = pollMs
    if (!client.gate.isRateLimited()) {
      try {
        const cursor = await getSpaceChanges(client, spaceId)
        if (isOver()) return
        setSupport(driveSupport, 'changes', true)
        const isNews = known !== null && cursor !== known
        known = cursor
        if (isNews) onChange()
      } catch (error) {
        if (isOver()) return
        // Whatever else went wrong, the next look comes soon.
        if (isAbsentError(error)) {
          setSupport(driveSupport, 'changes', false)
          pause = recheckMs
        }
      }
    }
    if (!isStopped) timer = clock.setTimeout(() => void look(), pause)
  }
  void look()

  return () => {
    isStopped = true
    clock.clearTimeout(timer)
  }
}
