import { closeSync, mkdirSync, openSync, rmSync, statSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { LOCAL } from './paths.mjs'

const SIGN_OF_LIFE = 1000
const GIVEN_UP = 10_000

/**
 * Does `work` while no other command of this repository holds the lock of that name. The holder touches the lock's file
 * every second, so one that a crash left behind is found out.
 *
 * @template T
 * @param {string} name
 * @param {() => Promise<T>} work
 * @returns {Promise<T>}
 */
export async function withLock(name, work) {
  mkdirSync(LOCAL, { recursive: true })
  const file = join(LOCAL, `${name}.lock`)
  while (!take(file)) await delay(100)
  const release = () => rmSync(file, { force: true })
  const alive = setInterval(() => utimesSync(file, new Date(), new Date()), SIGN_OF_LIFE)
  process.once('exit', release)
  try {
    return await work()
  } finally {
    clearInterval(alive)
    process.removeListener('exit', release)
    release()
  }
}

/** @param {string} file */
function take(file) {
  try {
    closeSync(openSync(file, 'wx'))
    return true
  } catch (error) {
    if (error.code !== 'EEXIST') throw error
  }
  const held = statSync(file, { throwIfNoEntry: false })
  // Whoever removes it waits before the next try, so that nobody else removes a new holder's lock.
  if (held && Date.now() - held.mtimeMs > GIVEN_UP) rmSync(file, { force: true })
  return false
}
