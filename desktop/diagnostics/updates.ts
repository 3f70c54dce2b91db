/** What the app knows of its own updates: for the diagnostics summary and the page's "about". */
import { redact } from './redaction.ts'
import type { UpdateInfo, UpdateState } from '../../common/records.ts'

/** The events of the update engine that the state is read from. */
export type UpdateEngine = {
  getFeedURL?(): string | null | undefined
  on?(event: string, listener: (value?: unknown) => void): unknown
}

/** Offers the check that the menu runs, without its dialogs. */
export type UpdateController = { checkQuietly?(): Promise<unknown> }

/** Answers one record that changes in place as the engine checks for updates. */
export function watchUpdater(engine?: UpdateEngine | null, now = Date.now): UpdateState {
  const state: UpdateState = {}
  if (!engine?.on) return state
  const channel = /\/updates\/(stable|signed-preview|preview)\//.exec(feedAddress(engine))?.[1]
  if (channel) state.channel = channel
  engine.on('checking-for-update', () => {
    state.lastCheck = new Date(now()).toISOString()
    delete state.lastResult
  })
  engine.on('update-available', found => {
    const version = (found as { version?: string } | undefined)?.version ?? ''
    state.lastResult = `ny versjon ${version}`.trim()
  })
  engine.on('update-not-available', () => {
    state.lastResult = 'nyeste versjon'
  })
  engine.on('error', failure => {
    state.lastResult = `feil: ${redact((failure as Error | undefined)?.message ?? failure)}`.slice(0, 200)
  })
  return state
}

export async function answerUpdates(
  args: unknown[],
  context: { controller: UpdateController | null; state: UpdateState; packaged: boolean },
): Promise<UpdateInfo> {
  if (args.includes(true)) await context.controller?.checkQuietly?.()
  return { packaged: context.packaged, ...context.state }
}

function feedAddress(engine: UpdateEngine): string {
  try {
    return engine.getFeedURL?.() ?? ''
  } catch {
    return ''
  }
}
