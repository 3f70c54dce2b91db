import { ZeltoHttpError } from '../api/client.ts'
import { pageGate, type RateLimitGate } from '../api/rateLimit.ts'
import { sleep as sleepOn, systemClock } from '../clock.ts'
import type { NoticeStore } from './notices.ts'

export type RetryTexts = { failed: string; retrying?: string }
export type RetryOptions = {
  /** Try once more after a pause. */
  retry?: boolean
  /** Whether a second try still makes sense. One that doesn't is left out, and nothing more is told of the first. */
  isWanted?: () => boolean
  retryDelayMs?: number
  sleep?: (ms: number) => Promise<void>
  gate?: RateLimitGate
}

/**
 * Runs something that the person started, and tells of a failure under the notice's key. Answers whether it worked in
 * the end and never rejects. A refused login stays silent: the session is being repaired then.
 */
export async function runWithRetryToast(
  store: NoticeStore,
  key: string,
  texts: RetryTexts,
  action: () => Promise<unknown>,
  { retry = false, isWanted = () => true, retryDelayMs = 1500, sleep = ms => sleepOn(systemClock, ms), gate = pageGate }: RetryOptions = {},
): Promise<boolean> {
  const notices = store.getState()
  const attempt = async (): Promise<'done' | 'refused' | 'failed'> => {
    try {
      await action()
      return 'done'
    } catch (error) {
      return error instanceof ZeltoHttpError && error.isAuth ? 'refused' : 'failed'
    }
  }

  let outcome = await attempt()
  if (outcome === 'refused' || (outcome === 'failed' && !isWanted())) return false
  if (outcome === 'failed' && retry) {
    notices.show({ key, text: texts.retrying ?? texts.failed, tone: 'info', retrying: true })
    await sleep(Math.max(retryDelayMs, gate.rateLimitRemaining()))
    if (!isWanted()) {
      notices.dismiss(key)
      return false
    }
    outcome = await attempt()
  }
  if (outcome === 'failed') notices.show({ key, text: texts.failed, tone: 'error', retrying: false })
  else notices.dismiss(key)
  return outcome === 'done'
}
