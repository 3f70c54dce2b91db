import { spawn, type ChildProcess, type SpawnOptions } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'

/** Starts a program that ends with this process, however this process ends: the kernel sees to it. */
export function startCompanion(program: string, args: string[], options: SpawnOptions): ChildProcess {
  return spawn('setpriv', ['--pdeathsig', 'TERM', '--', program, ...args], options)
}

/** The line that a program writes to its file descriptor 3 as soon as it can be used. */
export function readyLine(companion: ChildProcess, program: string): Promise<string> {
  return new Promise((resolve, reject) => {
    companion.once('error', reject)
    companion.once('exit', () => reject(new Error(`${program} is not installed, or does not start`)))
    const output = companion.stdio[3] as Readable
    let text = ''
    output.on('data', chunk => {
      text += chunk
      if (text.includes('\n')) resolve(text.trim())
    })
  })
}

export function hasEnded(companion: ChildProcess): boolean {
  return companion.pid === undefined || companion.exitCode !== null || companion.signalCode !== null
}

export async function endCompanion(companion: ChildProcess): Promise<void> {
  if (hasEnded(companion)) return
  companion.kill()
  await once(companion, 'exit')
}
