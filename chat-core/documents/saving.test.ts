/*
 * Checks that the saver spaces out its downloads so that none is dropped, and that a document
 * which fails to arrive is reported. A fake page counts clicks by the same fake clock that the
 * pauses run on, so the whole batch passes without real waiting. Both error texts are checked at
 * the end.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DocumentTooLarge } from './loading.ts'
import { createDocumentSaver, notSavedText } from './saving.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** Takes ten downloads in a second from a page, and drops the others without a word. */
function stubEngine(disk: Set<string>) {
  let burst = { began: -Infinity, count: 0 }
  const createElement = () => ({
    href: '',
    download: '',
    remove() {},
    click() {
      // At 110 ms apart, ten clicks fall at 0 to 990 ms, and the eleventh at 1100 opens a new
      // burst. At 100 ms it would come at 1000, still inside, and be lost.
      if (Date.now() - burst.began > 1000) burst = { began: Date.now(), count: 0 }
      burst.count += 1
      if (burst.count <= 10) disk.add(`${this.href} ${this.download}`)
    },
  })
  vi.stubGlobal('document', { body: { append() {} }, createElement })
}

test('many documents all get to the disk, and one that doesn\'t is told', async () => {
  const disk = new Set<string>()
  stubEngine(disk)
  const save = createDocumentSaver({ hasArrived: async url => url !== 'blob:7' })
  // Number 0 has no name, to check the fallback "dokument".
  const saving = Promise.allSettled(Array.from({ length: 25 }, (_, number) => save(`blob:${number}`, number ? 'a.pdf' : '')))
  await vi.runAllTimersAsync()
  const results = await saving
  expect([disk.size, disk.has('blob:0 dokument'), disk.has('blob:24 a.pdf')]).toEqual([25, true, true])
  const [failure, ...others] = results.filter(result => result.status === 'rejected')
  expect(others).toEqual([])
  expect(notSavedText(failure!.reason, 'Kunne ikke laste ned a.pdf.'))
    .toBe('Kunne ikke laste ned a.pdf. Se om disken er full, eller om mappen for nedlastinger er låst.')
  expect(notSavedText(new DocumentTooLarge(), 'Kunne ikke laste ned a.pdf.'))
    .toBe('Kunne ikke laste ned a.pdf. Filen er for stor: appen kan laste ned filer på opptil 100 MB.')
})
