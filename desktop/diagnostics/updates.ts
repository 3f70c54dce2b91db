/** Looks for newer versions, and tells the menu, the page's "about" and the diagnostics summary what came of it. */
import type { UpdateInfo, UpdateState } from '../../common/records.ts'
import { messageOf } from '../errors.ts'
import type { MenuEntry, Platform, Updater } from '../platform.ts'
import type { Log } from './diagnostics.ts'
import { redact } from './redaction.ts'

/** The events of the update engine that the state is read from. */
export type UpdateEngine = {
  getFeedURL?(): string | null | undefined
  on?(event: string, listener: (value?: unknown) => void): unknown
}

/** Offers the check that the menu runs, without its dialogs. */
export type UpdateController = { checkQuietly?(): Promise<unknown> }

export type Updates = { controller: UpdateController | null; state: UpdateState; menuItem: MenuEntry }

const MENU_LABEL = 'Se etter oppdateringer'
const LONGEST_CHECK_MS = 60_000

/** Without a feed or an engine nothing is looked for, and the menu's entry can't be pressed. */
export function createUpdates({ platform, feed, log }: {
  platform: Pick<Platform, 'app' | 'dialog' | 'updater'>
  feed: string
  log: Log
}): Updates {
  const { app, dialog, updater } = platform
  const none: Updates = { controller: null, state: {}, menuItem: { label: MENU_LABEL, enabled: false } }
  if (!updater || !feed || !app.isPackaged) return none
  try {
    updater.setFeedURL({ url: feed })
  } catch (error) {
    log('warning', `updater: ${messageOf(error)}`)
    return none
  }
  const state = watchUpdater(updater)
  let checking: Promise<void> | null = null
  const checkQuietly = () => (checking ??= check(updater, state).finally(() => (checking = null)))

  async function checkAndTell(): Promise<void> {
    await checkQuietly()
    const { lastResult = 'fikk ikke svar' } = state
    await dialog.showMessageBox({
      message: lastResult[0]!.toUpperCase() + lastResult.slice(1),
      detail: lastResult.startsWith(FOUND) ? 'Den lastes ned nå, og er i bruk når du starter appen neste gang.' : '',
    })
  }
  return { controller: { checkQuietly }, state, menuItem: { label: MENU_LABEL, click: () => void checkAndTell() } }
}

/** Ends when the engine has said what came of it, or never will. The engine then fetches a newer version by itself. */
function check(updater: Updater, state: UpdateState): Promise<void> {
  return new Promise(resolve => {
    const ends = ['update-available', 'update-not-available', 'error'] as const
    const finish = () => {
      clearTimeout(timer)
      for (const event of ends) updater.removeListener(event, finish)
      resolve()
    }
    const timer = setTimeout(finish, LONGEST_CHECK_MS)
    for (const event of ends) updater.on(event, finish)
    try {
      updater.checkForUpdates()
    } catch (error) {
      state.lastResult = failed(error)
      finish()
    }
  })
}

const FOUND = 'ny versjon'
const failed = (error: unknown) => `feil: ${redact((error as Error | undefined)?.message ?? error)}`.slice(0, 200)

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
    state.lastResult = `${FOUND} ${version}`.trim()
  })
  engine.on('update-not-available', () => {
    state.lastResult = 'nyeste versjon'
  })
  engine.on('error', failure => {
    state.lastResult = failed(failure)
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
