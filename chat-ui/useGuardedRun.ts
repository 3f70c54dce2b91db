import { useRef, useState } from 'react'
import { errorText } from '../chat-core/api/errorText.ts'
import { sameAccount } from '../chat-core/chat/accountChange.ts'
import { useStores } from './stores.tsx'

export type GuardedRun = {
  /** Something is under way: the dialog stays open, and nothing else begins. */
  busy: boolean
  /** Why the last run failed. */
  error: string
  /** What the last run has to say. */
  status: string
  /**
   * Runs one thing at a time; a second one meanwhile is ignored. `work` may answer a text for `status`, and asks
   * `isCurrent` after its waits, since another account may be open by then.
   */
  run: (work: (isCurrent: () => boolean) => Promise<string | void>) => Promise<void>
  /** Forgets what the last run had to say. */
  clear: () => void
}

/** For dialogs that change something on the server. `failed` stands in for a failure without a text of its own. */
export function useGuardedRun(failed: string): GuardedRun {
  const { chat } = useStores()
  const [state, setState] = useState(quiet)
  const isRunning = useRef(false)
  return {
    ...state,
    async run(work) {
      if (isRunning.current) return
      isRunning.current = true
      setState({ ...quiet, busy: true })
      try {
        const status = await work(sameAccount(chat.getState))
        setState({ ...quiet, status: status || '' })
      } catch (failure) {
        setState({ ...quiet, error: errorText(failure, failed) })
      } finally {
        isRunning.current = false
      }
    },
    clear: () => setState(({ busy }) => ({ ...quiet, busy })),
  }
}

const quiet = { busy: false, error: '', status: '' }
