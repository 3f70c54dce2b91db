import { expect, test } from 'vitest'
import { createStore } from 'zustand/vanilla'
import { holdForFiles, holdForRecording } from './filesUnderWay.ts'

function countHolds() {
  let held = 0
  return {
    hold() {
      held += 1
      return () => void (held -= 1)
    },
    after(change: () => void) {
      change()
      return held
    },
  }
}

test('the page is held as long as any file is on its way', () => {
  const attachments = createStore(() => ({ items: [{ status: 'staged' }] }))
  const driveUploads = createStore(() => ({ items: [{ status: 'done' }] }))
  const drive = createStore<{ upload: object | null }>(() => ({ upload: null }))
  const documentInbox = createStore(() => ({ uploading: false }))
  const stores = { attachments, documentInbox, drive, driveUploads } as unknown as Parameters<typeof holdForFiles>[0]
  const { after, hold } = countHolds()
  const stop = holdForFiles(stores, hold)
  expect([
    after(() => {}),
    after(() => attachments.setState({ items: [{ status: 'uploading' }, { status: 'queued' }] })),
    after(() => driveUploads.setState({ items: [{ status: 'queued' }] })),
    after(() => attachments.setState({ items: [{ status: 'done' }, { status: 'failed' }] })),
    after(() => driveUploads.setState({ items: [] })),
    after(() => drive.setState({ upload: {} })),
    after(() => drive.setState({ upload: null })),
    after(() => documentInbox.setState({ uploading: true })),
    after(stop),
  ]).toEqual([0, 1, 1, 1, 0, 1, 0, 1, 0])
})

test('the page is held for a recording of the screen until that is sent or thrown away', () => {
  const attachments = createStore(() => ({ items: [{ kind: 'image', status: 'staged' }] }))
  const screenRecording = createStore<{ progress: object | null }>(() => ({ progress: null }))
  const stores = { attachments, screenRecording } as unknown as Parameters<typeof holdForRecording>[0]
  const { after, hold } = countHolds()
  const stop = holdForRecording(stores, hold)
  const clip = (status: string) => () => attachments.setState({ items: [{ kind: 'screen', status }] })
  expect([
    after(() => {}),
    after(() => screenRecording.setState({ progress: {} })),
    after(clip('staged')),
    after(() => screenRecording.setState({ progress: null })),
    // Then it is one of the files on their way.
    after(clip('uploading')),
    after(clip('failed')),
    after(() => attachments.setState({ items: [] })),
    after(clip('staged')),
    after(stop),
  ]).toEqual([0, 1, 1, 1, 0, 1, 0, 1, 0])
})
