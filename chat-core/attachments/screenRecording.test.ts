/*
 * Runs the screen recording store against a workspace client, with a fake recorder in place of a
 * real one, and follows the clip into the attachment queue. One store goes through three rounds: a
 * recording that is stopped, one that fails, and one cut off by signing out. The rounds share the
 * queue, the notices and `done`, so each expectation also counts what earlier rounds left behind.
 */
import { expect, test } from 'vitest'
import { makeRef } from '../api/refs.ts'
import type { PickedFile } from '../api/types.ts'
import { INGRID } from '../chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { createAttachmentLinks } from './links.ts'
import { createMediaPrefsStore } from './mediaPrefs.ts'
import { createAttachmentQueue } from './queue.ts'
import type { RecordScreen } from './recording.ts'
import { createScreenRecordingStore } from './screenRecording.ts'

const office = withWorkspace()
const [first, second] = [makeRef('solbakken', '1'), makeRef('solbakken', '2')]

test('a clip waits where it was asked for, one recording at a time, and never under another account', async () => {
  const chat = await office.signIn(INGRID)
  const notices = createNoticeStore()
  const links = createAttachmentLinks(chat, { mediaPrefs: createMediaPrefsStore() })
  const attachments = createAttachmentQueue(chat, { links, notices })
  const recording = createScreenRecordingStore(chat, { attachments, notices })
  const done: string[] = []
  const record: RecordScreen = onProgress => {
    // Waits a microtask because the store compares against the recording that `record` returns,
    // which doesn't exist until this function has returned.
    queueMicrotask(() => onProgress({ seconds: 0, bytes: 0, warning: null }))
    let finish!: (clip: PickedFile | null) => void
    return {
      clip: new Promise(resolve => (finish = resolve)),
      stop: () => finish({ blob: new Blob(['x']), name: 'klipp.mp4', type: 'video/mp4', size: 1 }),
      cancel() {
        done.push('cancelled')
        finish(null)
      },
    }
  }
  const staged = () => attachments.getState().items.map(item => item.conversationId)
  const { start, stop } = recording.getState()

  // Not awaited, since `start` settles only after the clip does, and that takes the `stop` below.
  void start(first, record)
  void start(second, record)
  await eventually(() => expect(recording.getState().progress?.seconds).toBe(0))
  stop()
  await eventually(() => expect(staged()).toEqual([first]))
  expect(recording.getState().progress).toBeNull()

  await start(first, () => ({ clip: Promise.reject(new Error('no recorder')), stop() {}, cancel() {} }))
  expect([notices.getState().notices.length, staged()]).toEqual([1, [first]])

  // Signing out clears the running recording at once, so the null clip arrives too late to stage
  // anything.
  void start(second, record)
  await chat.getState().signOut()
  expect([done, recording.getState().progress, staged().includes(second)]).toEqual([['cancelled'], null, false])
})
