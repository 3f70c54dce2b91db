/** Changes that the person makes in Files. One runs at a time; another one is refused, not queued. */
import type { ApiClient } from '../api/client.ts'
import { driveErrorText } from '../api/driveErrors.ts'
import type { ChatStore } from '../chat/state.ts'
import { sameAccount } from '../chat/accountChange.ts'
import type { DriveStore } from './state.ts'

type Stores = { chat: ChatStore; drive: DriveStore }

/** Answers how to give the claim back, or null while another change runs. */
export function claimBusy({ chat, drive }: Stores): (() => void) | null {
  if (drive.getState().busy) return null
  const isCurrent = sameAccount(chat.getState)
  drive.setState({ busy: true, actionError: null })
  return () => {
    // The next account has its own changes.
    if (isCurrent()) drive.setState({ busy: false })
  }
}

export type Change<Answer> = {
  /** What the person reads when the failure has no text of its own. */
  failed: string
  send: (client: ApiClient) => Promise<Answer>
  /** Puts the answer into the stores. Left out when another account is open by then. */
  apply: (answer: Answer) => void
  /** Like `apply`, for a failure. */
  onFailure?: (error: unknown) => void
}

/** Answers whether the server made the change. */
export async function runChange<Answer>(
  stores: Stores,
  { failed, send, apply, onFailure }: Change<Answer>,
): Promise<boolean> {
  const { chat, drive } = stores
  const release = claimBusy(stores)
  if (!release) return false
  const isCurrent = sameAccount(chat.getState)
  try {
    const answer = await send(chat.getState().client)
    release()
    if (isCurrent()) apply(answer)
    return true
  } catch (error) {
    release()
    if (isCurrent()) {
      drive.setState({ actionError: driveErrorText(error, failed) })
      onFailure?.(error)
    }
    return false
  }
}
