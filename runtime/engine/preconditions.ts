import { readFileSync, readlinkSync, realpathSync, rmSync } from 'node:fs'
import { createServer } from 'node:net'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

/**
 * Waits until no engine runs on `profile`. After a crash of the app its engine takes a moment to end, and would take
 * the next one's window with it.
 */
export async function previousEngineEnded(profile: string): Promise<void> {
  for (let patience = 100; ; patience--) {
    const id = lockingProcess(profile)
    if (id === null) return
    if (patience === 0) {
      throw new Error(`A Chromium from an earlier run still uses ${profile}. End process ${id}, then start again.`)
    }
    await delay(50)
  }
}

/** The engine marks its profile with a link to "<host>-<process>", and leaves the mark behind when it is killed. */
function lockingProcess(profile: string): number | null {
  const mark = join(profile, 'SingletonLock')
  try {
    const [, host, id] = /^(.*)-(\d+)$/.exec(readlinkSync(mark)) ?? []
    if (host === hostname() && isEngineOn(profile, Number(id))) return Number(id)
    // The profile has moved here from another machine, or the engine was killed. Its mark would stop the next one for
    // good where the number is another program's by now.
    rmSync(mark, { force: true })
  } catch {
    // There is no mark.
  }
  return null
}

/** After a restart of the machine, the number in a mark can belong to anything. */
function isEngineOn(profile: string, id: number): boolean {
  try {
    const [, folder] = /\0--user-data-dir=([^\0]+)/.exec(readFileSync(`/proc/${id}/cmdline`, 'utf8')) ?? []
    return folder !== undefined && realpathSync(folder) === realpathSync(profile)
  } catch {
    return false
  }
}

/** The engine says nothing when it can't have its debugging port, and whoever drives it would reach another one. */
export async function debuggingPortIsFree(port: string): Promise<void> {
  if (!/^\d+$/.test(port) || Number(port) > 65_535) {
    throw new Error('--remote-debugging-port takes a number from 0 to 65535.')
  }
  return new Promise((resolve, reject) => {
    const probe = createServer()
    probe.once('error', () => reject(new Error(`Port ${port} is taken. Choose another for --remote-debugging-port.`)))
    probe.listen(Number(port), '127.0.0.1', () => probe.close(() => resolve()))
  })
}
