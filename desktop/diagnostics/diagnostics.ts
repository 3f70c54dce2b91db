/** The desktop process's log, and the summary that a person copies into an error report. */
import { appendFileSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs'
import { join, sep } from 'node:path'
import { redact } from './redaction.ts'
import type { UpdateState } from '../../common/records.ts'

export const LOG_NAME = 'zelto-chat.log'
const LOG_MAX_BYTES = 2 * 1024 * 1024
/** Generations, the current file among them. */
const LOG_KEEP = 3

export type Log = (level: string, message: unknown) => string

export type Logger = {
  readonly path: string
  readonly dir: string
  /** Writes one redacted line and answers it. Never fails: a log that can't be written must not stop the app. */
  log: Log
  /** The same for a page's console, which repeats itself; null when the line was held back. */
  renderer(level: string, message: unknown): string | null
  /** The newest lines of the current file, oldest first. */
  tail(count?: number): string[]
}

export function createLogger(options: {
  dir: string
  maxBytes?: number
  keep?: number
  now?: () => number
  echo?: (line: string) => void
}): Logger {
  const { dir, maxBytes = LOG_MAX_BYTES, keep = LOG_KEEP, now = Date.now, echo } = options
  const generation = (n: number) => join(dir, n === 0 ? LOG_NAME : LOG_NAME.replace('.log', `.${n}.log`))
  const path = generation(0)
  const consoleFilter = createRendererConsoleFilter({ now })

  function rotate() {
    rmSync(generation(keep - 1), { force: true })
    for (let n = keep - 2; n >= 0; n--) {
      if (existsSync(generation(n))) renameSync(generation(n), generation(n + 1))
    }
  }

  function append(line: string) {
    mkdirSync(dir, { recursive: true, mode: 0o700 })
    const size = statSync(path, { throwIfNoEntry: false })?.size ?? 0
    if (size > 0 && size + Buffer.byteLength(line) > maxBytes) rotate()
    // Synchronous, so that the line of a fatal error is on disk before the process ends.
    appendFileSync(path, line, { mode: 0o600 })
  }

  const log: Log = (level, message) => {
    const text = redact(message).replace(/\r?\n/g, ' ⏎ ')
    const line = `${new Date(now()).toISOString()} ${level.padEnd(7)} ${text}\n`
    try {
      append(line)
    } catch {
      // A full or write-protected disk loses the line and nothing else.
    }
    echo?.(line.slice(0, -1))
    return line
  }

  return {
    path,
    dir,
    log,
    renderer(level, message) {
      const text = consoleFilter(level, message)
      return text === null ? null : log(level, text)
    },
    tail(count = 50) {
      try {
        const lines = readFileSync(path, 'utf8').split('\n').filter(Boolean)
        return lines.slice(Math.max(lines.length - count, 0))
      } catch {
        return []
      }
    },
  }
}

const DROPPED_NOTICE = 'was preloaded using link preload but not used'
const REPEAT_MARKS = [10, 100, 1_000, 10_000]

/**
 * Answers what to write of a page's console line, or null. A line that comes again within a minute is only counted,
 * and written once more at its 10th, 100th, 1,000th and 10,000th time.
 */
export function createRendererConsoleFilter({ windowMs = 60_000, now = Date.now, remember = 200 } = {}) {
  /** In the order in which each line's run began. */
  const runs = new Map<string, { count: number; last: number }>()
  return (level: string, message: unknown): string | null => {
    const text = message == null ? '' : String(message)
    if (text.includes(DROPPED_NOTICE)) return null
    const key = `${level}\0${text}`
    const run = runs.get(key)
    if (run && now() - run.last < windowMs) {
      run.count++
      run.last = now()
      return REPEAT_MARKS.includes(run.count) ? `${text} — gjentatt ${run.count} ganger` : null
    }
    runs.delete(key)
    runs.set(key, { count: 1, last: now() })
    const [oldest] = runs.keys()
    if (runs.size > remember && oldest !== undefined) runs.delete(oldest)
    return text
  }
}

export type DiagnosticsFacts = {
  version: string
  packaged: boolean
  build?: string
  /** Names and versions of the runtime, its browser engine and its script runtime. */
  runtime: string[]
  platform: string
  release: string
  arch: string
  environments?: string[]
  accountCount?: number
  updates?: UpdateState
  logPath: string
  /** The person's home folder, which often holds their name: the summary shows it as `~`. */
  home: string
}

export function diagnosticsSummary(facts: DiagnosticsFacts, lines: string[]): string {
  const { channel = 'ukjent', lastCheck = 'aldri', lastResult } = facts.updates ?? {}
  const summary = [
    `Zelto Chat ${facts.version}${facts.packaged ? '' : ' (utviklingsbygg)'}`,
    `Bygg: ${facts.build || 'ukjent'}`,
    facts.runtime.join(' · '),
    `${facts.platform} ${facts.release} ${facts.arch}`,
    `Miljø: ${facts.environments?.join(', ') || 'ingen'}`,
    `Kontoer: ${facts.accountCount ?? 0}`,
    `Oppdateringskanal: ${channel} · sist sjekket: ${lastCheck}${lastResult ? ` (${lastResult})` : ''}`,
    `Logg: ${facts.logPath}`,
    `--- siste ${lines.length} logglinjer ---`,
    ...lines,
  ].join('\n')
  return redact(summary.replaceAll(facts.home + sep, `~${sep}`))
}
