/*
 * Checks that loading a document stops at the size cap, refuses other types, and heeds both the
 * abort signal and a change of account. A fake response makes its bytes only as they are read, and
 * records how many pieces went out and whether it was cancelled. The tests compare that record
 * with the text of the rejection, so a refusal that left the stream open would fail. The last
 * table checks the choice of preview by itself, without a request.
 */
import { expect, test } from 'vitest'
import { INGRID, JONAS, sessionOf } from '../chat/testing/client.ts'
import { withWorkspace } from '../chat/testing/office.ts'
import { loadDocumentBlob, MOST_PREVIEWED, previewKindFor } from './loading.ts'

const office = withWorkspace()

/** An answer that comes in pieces of a megabyte, and tells how many were read and whether it was let go. */
function slowAnswer(bytes: number, type: string, headers: Record<string, string> = {}, onPiece = () => {}) {
  const piece = new Uint8Array(1_048_576)
  const told = { pieces: 0, isOver: false }
  let left = bytes
  // With a `highWaterMark` of 0 the stream makes a piece only when a read waits for it. By default
  // it would make one in advance, and the rows that expect 0 pieces would count 1.
  const body = new ReadableStream({
    pull(controller) {
      if (left <= 0) return controller.close()
      told.pieces += 1
      controller.enqueue(piece.slice(0, Math.min(left, piece.length)))
      left -= piece.length
      onPiece()
    },
    cancel: () => void (told.isOver = true),
  }, { highWaterMark: 0 })
  return { told, response: new Response(body, { headers: { 'Content-Type': type, ...headers } }) }
}

// The second row reads 26 pieces: 25 full ones reach the cap exactly, which is allowed, and the
// last holds the byte too many.
test.each([
  ['a length above the cap', MOST_PREVIEWED + 1, 'image/png', { 'Content-Length': String(MOST_PREVIEWED + 1) }, 'Filen er for stor til å åpnes i appen.', 0],
  ['no length, and a byte too many', MOST_PREVIEWED + 1, 'application/pdf', {}, 'Filen er for stor til å åpnes i appen.', 26],
  ['another type than was asked for', 9, 'text/html; charset=utf-8', {}, 'Denne filtypen kan ennå ikke forhåndsvises i appen.', 0],
])('a document with %s is refused, and its connection is free', async (_, bytes, type, headers, text, pieces) => {
  const chat = await office.signIn(INGRID)
  const { told, response } = slowAnswer(bytes, type, headers)
  await expect(loadDocumentBlob(chat, async () => response)).rejects.toThrow(text)
  expect(told).toEqual({ pieces, isOver: true })
})

test('a document goes to the person who asked for it, for as long as they look', async () => {
  const chat = await office.signIn(INGRID)
  const load = (signal?: AbortSignal) => loadDocumentBlob(chat, async () => slowAnswer(5_000_000, 'application/pdf').response, { signal })
  const company = load()
  // The load is already under way here: a change of company within the same account must not
  // refuse it.
  await chat.getState().selectCompany('fjordfrakt')
  const { url, type, isSound, release } = await company
  // The fake bytes are all zeros, without the "%PDF-" of a real file, hence the false for
  // `isSound`.
  expect([url.startsWith('blob:'), type, isSound]).toEqual([true, 'application/pdf', false])
  release()

  const left = new AbortController()
  // Aborts from within the first read, so just one piece is counted before the stream is
  // cancelled.
  const closed = slowAnswer(5_000_000, 'image/png', {}, () => left.abort())
  await expect(loadDocumentBlob(chat, async () => closed.response, { signal: left.signal })).rejects.toThrow('Dokumentet ble lukket')
  expect(closed.told).toEqual({ pieces: 1, isOver: true })

  // It may fail while the other account still opens.
  const late = expect(load()).rejects.toThrow('Kontoen er endret')
  await chat.getState().adoptSession(sessionOf(JONAS))
  await late
})

// A size exactly at the cap still shows. An unknown size counts as 0, so the last row is refused
// for its type.
test.each([
  ['IMAGE/PNG', 10, 'image', null],
  ['application/pdf; x=1', MOST_PREVIEWED, 'pdf', null],
  ['application/pdf', MOST_PREVIEWED + 1, 'none', 'Filen er for stor til å vises i appen.'],
  ['image/svg+xml', 10, 'none', 'Denne filtypen kan ennå ikke forhåndsvises i appen.'],
  [undefined, null, 'none', 'Denne filtypen kan ennå ikke forhåndsvises i appen.'],
])('%s of %s bytes is shown as %s', (type, size, kind, reason) => {
  expect(previewKindFor(type, size)).toEqual({ kind, reason })
})
