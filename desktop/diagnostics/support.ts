/** What a person sends along with the report of an error: a summary that names nobody, and the log. */
import { mkdirSync } from 'node:fs'
import { release } from 'node:os'
import type { UpdateState } from '../../common/records.ts'
import type { AccountsState } from '../accounts/state.ts'
import { messageOf } from '../errors.ts'
import type { Platform } from '../platform.ts'
import { diagnosticsSummary, type Logger } from './diagnostics.ts'

export type Support = ReturnType<typeof createSupport>

/**
 * `accounts` and `updates` are kept as objects and read at each call, so a summary shows their
 * state at that moment.
 */
export function createSupport(options: {
  platform: Pick<Platform, 'app' | 'clipboard' | 'os' | 'shell' | 'versions'>
  logger: Logger
  /** The build, in words. */
  build: string
  accounts: AccountsState
  updates: UpdateState
}) {
  const { platform, logger, build, accounts, updates } = options
  const { app, clipboard, os, shell, versions } = platform
  const { log } = logger
  return {
    async copyDiagnostics(): Promise<string> {
      // Without a session the upstream stands in, so an environment is still named while the count
      // of accounts is shown as 0.
      const baseUrls = accounts.session?.accounts.map(account => account.baseUrl) ?? [accounts.upstream]
      const facts = {
        version: app.getVersion(),
        packaged: app.isPackaged,
        build,
        runtime: [versions.runtime, versions.engine, versions.script],
        platform: os,
        release: release(),
        arch: process.arch,
        environments: [...new Set(baseUrls.map(baseUrl => new URL(baseUrl).host))],
        accountCount: accounts.session?.accounts.length,
        updates,
        logPath: logger.path,
        home: app.getPath('home'),
      }
      // The tail is read before the line below is logged, so a summary doesn't hold the note of
      // its own copying.
      const summary = diagnosticsSummary(facts, logger.tail(50))
      await clipboard.writeText(summary)
      // Reached only once the clipboard has the text; a failed write rejects to the caller
      // instead.
      log('info', 'diagnostics copied to the clipboard')
      return summary
    },

    showLogFolder(): void {
      try {
        // The folder may not exist before a first line is written. The mode matches the one the
        // logger uses.
        mkdirSync(logger.dir, { recursive: true, mode: 0o700 })
      } catch {
        // Opening it tells.
      }
      // Not awaited, so both outcomes are handled here: a problem answered as text and a rejection
      // each become a warning.
      shell.openPath(logger.dir).then(
        problem => problem && log('warning', `log folder: ${problem}`),
        error => log('warning', `log folder: ${messageOf(error)}`),
      )
    },
  }
}
