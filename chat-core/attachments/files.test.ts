/*
 * Checks how files are prepared before sending: pictures are scaled, pasted files collected, and
 * recordings named and measured against a size budget. Node has no canvas, so the picture tests
 * put stubs in its place that log each drawing step.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { PickedFile } from '../api/types.ts'
import { prepareImage } from './images.ts'
import {
  preferredRecordingType,
  recordingBudget,
  recordingBudgetBytes,
  recordingFileName,
  recordingTimeLeft,
} from './recording.ts'
import { filesFromTransfer } from './transfer.ts'

// The stubs are globals, and `prepareImage` looks for them at each call, so one left behind would
// change later tests.
afterEach(() => vi.unstubAllGlobals())

/** A page whose pictures all have this size, and whose JPEGs have so many bytes. */
function stubCanvas(picture: { width: number; height: number }, jpegBytes: number) {
  const drawn: string[] = []
  vi.stubGlobal('createImageBitmap', async () => ({ ...picture, close: () => drawn.push('closed') }))
  vi.stubGlobal('OffscreenCanvas', class {
    getContext = () => ({
      fillRect: () => drawn.push('white'),
      drawImage: (...[, , , width, height]: number[]) => drawn.push(`${width}x${height}`),
    })
    /**
     * The blob's size is set by the test, which decides whether the JPEG counts as smaller than
     * the original.
     */
    convertToBlob = async ({ type }: { type: string }) => new Blob([new Uint8Array(jpegBytes)], { type })
  })
  return drawn
}

const photo = (name: string, type: string, size: number, more: Partial<PickedFile> = {}): PickedFile =>
  ({ blob: new Blob(['x']), name, type, size, ...more })

test('a large picture becomes a smaller JPEG on white', async () => {
  // The longest edge goes from 4000 to 2048, a scale of 0.512, so 3000 becomes 1536.
  const drawn = stubCanvas({ width: 4000, height: 3000 }, 900_000)
  expect(await prepareImage(photo('Ferie.2026.png', 'image/png', 2_000_000)))
    .toMatchObject({ name: 'Ferie.2026.jpg', type: 'image/jpeg', size: 900_000, width: 2048, height: 1536 })
  // White has to come before the picture, or it would cover it; the bitmap is closed last, in a
  // `finally`.
  expect(drawn).toEqual(['white', '2048x1536', 'closed'])
})

test.each([
  ['an animation', photo('a.gif', 'image/gif', 3_000_000, { width: 3000 })],
  ['a small picture', photo('a.png', 'image/png', 1_400_000)],
  ['a picture that would grow', photo('a.jpg', 'image/jpeg', 1_600_000)],
  ['a phone\'s format', photo('a.heic', 'image/heic', 3_000_000)],
])('%s goes as it is, with its measures', async (_, file) => {
  // GIF and HEIC aren't scalable types, 1,400,000 bytes is under the limit, and the last JPEG
  // would grow from 1,600,000 to 1,700,000 bytes.
  stubCanvas({ width: 1000, height: 900 }, 1_700_000)
  expect(await prepareImage(file)).toEqual({ ...file, width: 1000, height: 900 })
})

test('a paste gives each of its files once, with a name', () => {
  const picture = new File(['x'], '', { type: 'image/png' })
  const item = (file: File | null) => ({ kind: file ? 'file' : 'string', getAsFile: () => file })
  const transfer = {
    files: [] as unknown as FileList,
    items: [item(null), item(picture), item(picture), item(new File([], 'tom.txt'))] as unknown as DataTransferItemList,
  }
  expect(filesFromTransfer(transfer)).toEqual([{ blob: picture, name: 'vedlegg.png', type: 'image/png', size: 1 }])
  const files = [new File(['x'], 'notat', { type: '' })] as unknown as FileList
  // When `files` has something, the items beside it add nothing to the result.
  expect(filesFromTransfer({ ...transfer, files })).toMatchObject([{ name: 'notat', type: 'application/octet-stream' }])
})

test('a recording ends before it is too large to send', () => {
  expect(preferredRecordingType(type => type.includes('webm'))).toBe('video/webm;codecs=vp9,opus')
  expect(preferredRecordingType(() => { throw new Error('unsupported') })).toBeNull()
  // Months count from zero in `Date`, so 2 is March.
  expect(recordingFileName('video/mp4', new Date(2026, 2, 7, 9, 5))).toBe('skjermopptak-2026-03-07-0905.mp4')
  expect(recordingBudget(recordingBudgetBytes)).toMatchObject({ spent: 1, full: true })
  // 10,000,000 bytes in 100 seconds is 100,000 a second, so 151 more seconds add about 15 MB. Two
  // seconds, or no bytes, give no estimate.
  expect([[10_000_000, 100], [1_000_000, 100], [1_000_000, 2], [0, 9]].map(([bytes, s]) => recordingTimeLeft(bytes!, s!)))
    .toEqual([151, 200, null, null])
})
