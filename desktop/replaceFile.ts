/**
 * The one way to write a file whole. The target is always either the old file or the new one, even after a power cut,
 * and only its owner can read it unless `mode` says otherwise. Two writes of one file must not overlap: whoever owns the
 * file keeps them in order.
 */
import { renameSync, rmSync, writeFileSync } from 'node:fs'
import { rename, rm, writeFile } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'

/** New, so that a leftover doesn't pass on its permissions, and on the disk before it takes the target's place. */
const OPTIONS = { mode: 0o600, flag: 'wx', flush: true }
const temporaryOf = (path: string) => `${path}.tmp`

/** Windows' virus scanners hold a new file for a moment, and it can't be renamed meanwhile. */
const PAUSES_MS = [20, 50, 130, 300, 500]
const isHeld = (error: unknown) => ['EACCES', 'EBUSY', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? '')

export async function replaceFile(path: string, content: string | Uint8Array, mode = OPTIONS.mode): Promise<void> {
  const temporary = temporaryOf(path)
  await rm(temporary, { force: true })
  try {
    await writeFile(temporary, content, { ...OPTIONS, mode })
    await onceLetGo(() => rename(temporary, path))
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
}

/** For something small that has to be there when the app ends in the next moment. Everything waits meanwhile. */
export function replaceFileSync(path: string, content: string | Uint8Array): void {
  const temporary = temporaryOf(path)
  rmSync(temporary, { force: true })
  try {
    writeFileSync(temporary, content, OPTIONS)
    onceLetGoSync(() => renameSync(temporary, path))
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

/** Tries again for a second while another program holds the file. */
export async function onceLetGo(act: () => Promise<void>): Promise<void> {
  for (const pause of PAUSES_MS) {
    try {
      return await act()
    } catch (error) {
      if (!isHeld(error)) throw error
      await delay(pause)
    }
  }
  return act()
}

export function onceLetGoSync(act: () => void): void {
  for (const pause of PAUSES_MS) {
    try {
      return act()
    } catch (error) {
      if (!isHeld(error)) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause)
    }
  }
  act()
}
