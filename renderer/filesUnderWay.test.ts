import { expect, test } from 'vitest'
import { createStore } from 'zustand/vanilla'
import { holdForFiles } from './filesUnderWay.ts'

test('the page is held as long as any file is on its way', () => {
  const attachments = createStore(() => ({ items: [{ status: 'staged' }] }))
  const driveUploads = createStore(() => ({ items: [{ status: 'done' }] }))
  const drive = createStore<{ upload: object | null }>(() => ({ upload: null }))
  const documentInbox = createStore(() => ({ uploading: false }))
  let held = 0
  const stores = { attachments, documentInbox, drive, driveUploads } as unknown as Parameters<typeof holdForFiles>[0]
  const stop = holdForFiles(stores, () => {
    held += 1
    return () => void (held -= 1)
  })
  const after = (change: () => void) => {
    change()
    return held
  }
  expect([
    held,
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
