/*
 * Runs a script under the current Node binary, gathers what it prints on both streams into one
 * string, and resolves once that string matches the ready pattern. The caller then reads the
 * output, awaits the exit or sends a signal through one handle.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { fileURLToPath } from 'node:url'

export type Program = {
  /** What it printed so far. */
  output(): string
  readonly ended: Promise<unknown>
  stop(signal?: NodeJS.Signals): Promise<void>
}

const root = fileURLToPath(new URL('../..', import.meta.url))

/** Starts one of our built programs and waits until it prints that it is ready. */
export async function startProgram(
  file: string,
  args: string[],
  env: NodeJS.ProcessEnv,
  ready?: RegExp,
): Promise<Program> {
  const child = spawn(process.execPath, ['--enable-source-maps', file, ...args], {
    cwd: root,
    env: { ...process.env, ...env },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  const ended = once(child, 'exit')
  let output = ''
  await new Promise<void>((done, fail) => {
    const read = (chunk: Buffer) => {
      output += chunk
      // Tests the whole output so far, since a line can arrive split over two chunks.
      if (ready?.test(output)) done()
    }
    child.stdout.on('data', read)
    child.stderr.on('data', read)
    // Once the promise has resolved, this rejection changes nothing, so stop can end the program
    // quietly.
    child.once('exit', code => fail(new Error(`${file} ended with ${code}:\n${output}`)))
    if (!ready) done()
  })
  return {
    output: () => output,
    ended,
    async stop(signal = 'SIGTERM') {
      child.kill(signal)
      await ended
    },
  }
}
