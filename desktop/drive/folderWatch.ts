/**
 * Hears of everything that comes into one folder, also when that isn't there for a while: a disk may be plugged in later,
 * and a folder deleted and made anew.
 */
import { statSync, watch, type BigIntStats, type FSWatcher } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { messageOf } from '../errors.ts'
import { isCandidate, lookAtAll, type LocalFile } from './localFiles.ts'

/** A look at all that lies in the folder, and until when it lasts. */
type Look = { folder: string; done: Promise<void> }

export function createFolderWatch({ hear, log, everyMs }: {
  /** Something happened to the file of this name. */
  hear: (name: string) => void
  log: (message: string) => void
  /** How often to look whether the folder is still the same. No event tells that on every system. */
  everyMs: number
}) {
  let folder = ''
  let watcher: FSWatcher | null = null
  /** Which folder the watcher stands in, since another one may have its path by now. Null in doubt. */
  let place: string | null = null
  /** The same without its disk, which may get another number when it comes back. Null where nobody can tell. */
  let identity: string | null = null
  /** When it was last there. After its disk has gone, nothing that comes was made in its place. */
  let seenAt = 0
  /** Counts the starts and stops, since only the last one holds. */
  let turn = 0
  let timer: NodeJS.Timeout | undefined
  let complaint = ''
  /** Files that are no arrivals: they lay there before, or are dealt with. By their marks. */
  let known = new Set<string>()
  /** The same by name and size: when a disk comes back, its files may have other marks. */
  let names = new Set<string>()
  /** What `known` is about. */
  let looked: Look | null = null
  /** All that lay there at first is known. */
  let isLearnt = false

  function know(file: LocalFile): void {
    known.add(file.mark)
    names.add(nameOf(file))
  }

  /** The new one begins before the old one ends, so that nothing arrives unseen between them. */
  function replace(next: FSWatcher | null): void {
    watcher?.close()
    watcher = next
  }

  function begin(): void {
    const watched = folder
    let isOurs = false
    try {
      const found = statSync(watched, { bigint: true })
      const next = watch(watched, { persistent: false }, (_event, name) => {
        // On Linux this may be the folder's own name, and say that it has gone.
        if (name === basename(watched)) place = null
        if (name !== null) hear(name)
      })
      next.on('error', error => {
        log(`watch failed: ${error.message}`)
        if (watcher === next) replace(null)
      })
      const isSame = watcher !== null && place === placeOf(found) && looked?.folder === watched
      isOurs = (identity !== null && identity === identityOf(found)) || Number(found.birthtimeMs) >= seenAt
      replace(next)
      place = placeOf(found)
      identity = identityOf(found)
      seenAt = Date.now()
      complaint = ''
      if (isSame) return
    } catch (error) {
      replace(null)
      const text = `cannot watch ${watched}: ${messageOf(error)}`
      if (text !== complaint) log(text)
      complaint = text
      return
    }
    log(`watching ${watched}`)
    const isBack = isLearnt && looked?.folder === watched
    const look: Look = { folder: watched, done: Promise.resolve() }
    looked = look
    look.done = (isBack ? findNew(look, isOurs) : learnAll(look))
      .catch(error => log(`cannot read ${watched}: ${messageOf(error)}`))
  }

  /** What lies there already is no arrival. */
  async function learnAll(look: Look): Promise<void> {
    isLearnt = false
    known = new Set()
    names = new Set()
    await lookAtAll(look.folder, (file, isBeingWritten) => {
      // That arrives later.
      if (!isBeingWritten && looked === look) know(file)
    })
    if (looked === look) isLearnt = true
  }

  /**
   * What has come while nobody could watch. `isOurs`: it is the same folder, or one that was made in its place since.
   * Otherwise another one may have its path now, on another disk, in which nothing of what we know lies, and nothing is new.
   */
  async function findNew(look: Look, isOurs: boolean): Promise<void> {
    const others: LocalFile[] = []
    await lookAtAll(look.folder, file => {
      if (!names.has(nameOf(file))) return void others.push(file)
      know(file)
      // What the system puts into every folder is no sign.
      if (isCandidate(file.path)) isOurs = true
    })
    if (looked !== look) return
    for (const file of others) {
      if (isOurs) hear(basename(file.path))
      else know(file)
    }
  }

  function plan(): void {
    timer = setTimeout(() => void lookAgain(), everyMs)
    timer.unref()
  }

  async function lookAgain(): Promise<void> {
    const mine = turn
    const askedAt = Date.now()
    const now = await stat(folder, { bigint: true }).then(placeOf, () => null)
    const hasDisk = now !== null || (await stat(dirname(folder)).then(() => true, () => false))
    if (mine !== turn) return
    if (!hasDisk) seenAt = Infinity
    if (now === null) replace(null)
    else if (!watcher || now !== place) begin()
    else seenAt = askedAt
    plan()
  }

  return {
    isOn: () => watcher !== null,
    /** Once it is known what lay in the folder before. */
    ready: async () => looked?.done,
    know,
    isKnown(file: LocalFile): boolean {
      const isKnown = known.has(file.mark)
      // It may have another name now.
      if (isKnown) know(file)
      return isKnown
    },
    start(wanted: string): void {
      turn += 1
      clearTimeout(timer)
      folder = wanted
      begin()
      plan()
    },
    /** What comes from now on belongs to nobody. */
    stop(): void {
      turn += 1
      clearTimeout(timer)
      replace(null)
      looked = null
    },
  }
}

/** Numbers of deleted folders are given out again, so their time belongs to it. */
const placeOf = ({ dev, ino, birthtimeNs }: BigIntStats) => `${dev} ${ino} ${birthtimeNs}`

/** A disk that doesn't know when a folder was made says a round time, and may give all first folders the same number. */
const identityOf = ({ ino, birthtimeNs }: BigIntStats) =>
  birthtimeNs % 1_000_000_000n === 0n ? null : `${ino} ${birthtimeNs}`

const nameOf = ({ path, size }: LocalFile) => `${size} ${basename(path)}`
