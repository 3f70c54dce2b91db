import { expect, test } from 'vitest'
import type { AttachmentItem } from '../../chat-core/attachments/items.ts'
import { pendingUploadLabel, pendingUploadStatus, stagedText, uploadStatusLabel } from './uploadTexts.ts'

const file: AttachmentItem = {
  id: 'u', conversationId: 'a:b', name: 'plan.pdf', type: 'application/pdf', size: 2_000_000,
  status: 'queued', progress: 0, ready: true,
}

test.each<[Partial<AttachmentItem>, string, string, string]>([
  [{}, 'plan.pdf venter på å sendes', 'Venter…', 'Venter…'],
  [{ ready: false, type: 'image/png' }, 'Bilde venter på å sendes', 'Klargjør…', 'Klargjør…'],
  [{ status: 'uploading', progress: 0.4, kind: 'voice' }, 'Talemelding sendes, 40 prosent', '781 kB / 1.9 MB',
    'Laster opp · 40 %'],
  [{ status: 'uploading', progress: 0.4, size: undefined }, 'plan.pdf sendes, 40 prosent', '40 %', 'Laster opp · 40 %'],
  [{ status: 'failed', error: 'Filen er tom' }, 'plan.pdf: ikke sendt. Filen er tom', 'Filen er tom', 'Filen er tom'],
  [{ status: 'failed' }, 'plan.pdf: ikke sendt.', 'Ikke sendt', 'Kunne ikke laste opp filen'],
])('%o says "%s", "%s" and "%s"', (changes, label, inList, inTray) => {
  const item = { ...file, ...changes }
  expect([pendingUploadLabel(item), pendingUploadStatus(item), uploadStatusLabel(item)]).toEqual([label, inList, inTray])
})

test.each([
  [3_500_000, false, '3.3 MB · klargjør…'],
  [3_500_000, true, '3.3 MB'],
  [undefined, false, 'Klargjør…'],
  [undefined, true, 'Klar'],
])('a waiting file of %s bytes, ready: %s', (size, ready, text) => expect(stagedText({ size, ready })).toBe(text))
