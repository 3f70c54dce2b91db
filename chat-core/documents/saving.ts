/** Documents that the page holds, on their way to the disk. */
import { sleep, systemClock, type Clock } from '../clock.ts'
import { DocumentTooLarge, MOST_SAVED } from './loading.ts'

/** Puts what is at an object address into the folder for downloads. Rejects when it isn't there afterwards. */
export type SaveDocument = (url: string, name: string) => Promise<void>

class DocumentNotSaved extends Error {}

/** What the person reads: `text` says what was tried. */
export function notSavedText(error: unknown, text: string): string {
  if (error instanceof DocumentNotSaved) return `${text} Se om disken er full, eller om mappen for nedlastinger er låst.`
  if (!(error instanceof DocumentTooLarge)) return text
  return `${text} Filen er for stor: appen kan laste ned filer på opptil ${MOST_SAVED / 1_048_576} MB.`
}

/** The engine takes ten in a second from a page, and drops further ones without a word. */
const PAUSE_MS = 110

/**
 * `hasArrived` answers whether a document that has just left is on the disk. Left out where nobody can tell: then what has
 * left counts as saved.
 */
export function createDocumentSaver(
  { hasArrived = async () => true, clock = systemClock }: {
    hasArrived?: (url: string) => Promise<boolean>
    clock?: Clock
  } = {},
): SaveDocument {
  let turns = Promise.resolve()
  return async (url, name) => {
    const turn = turns
    turns = turn.then(() => sleep(clock, PAUSE_MS))
    await turn
    handOver(url, name)
    if (!(await hasArrived(url))) throw new DocumentNotSaved()
  }
}

function handOver(url: string, name: string): void {
  const link = document.createElement('a')
  link.href = url
  link.download = name || 'dokument'
  link.rel = 'noopener'
  document.body.append(link)
  link.click()
  link.remove()
}
