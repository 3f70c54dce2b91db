/**
 * The one way to write a file whole. The target is always either the old file or the new one, even after a power cut,
 * and only its owner can read it unless `mode` says otherwise. Two writes of one file must not overlap: whoever owns the
 * file keeps them in order.
 */
import { renameSync, rmSync, writeFileSync } from 'node:fs'
import { rename, rm, writeFile } from 'node:fs/promises'

/** New, so that a leftover doesn't pass on its permissions, and on the disk before it takes the target's place. */
const OPTIONS = { mode: 0o600, flag: 'wx', flush: true }
const temporaryOf = (path: string) => `${path}.tmp`

export async function replaceFile(path: string, content: string | Uint8Array, mode = OPTIONS.mode): Promise<void> {
  const temporary = temporaryOf(path)
  await rm(temporary, { force: true })
  try {
    await writeFile(temporary, content, { ...OPTIONS, mode })
    await rename(temporary, path)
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
    renameSync(temporary, path)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}
