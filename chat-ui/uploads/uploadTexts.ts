import type { AttachmentItem } from '../../chat-core/attachments/items.ts'
import { formatFileSize } from '../../chat-core/text/fileTypes.ts'

const FAILED = 'Kunne ikke laste opp filen'

export const percentOf = ({ progress }: Pick<AttachmentItem, 'progress'>) => Math.round(progress * 100)

/** What a screen reader says of a file on its way. */
export function pendingUploadLabel(item: AttachmentItem): string {
  const name = item.kind === 'voice' ? 'Talemelding' : item.type.startsWith('image/') ? 'Bilde' : item.name
  if (item.status === 'failed') return `${name}: ikke sendt. ${item.error ?? ''}`.trim()
  if (item.isCancelling) return `${name}: sendingen avbrytes`
  return item.status === 'uploading' ? `${name} sendes, ${percentOf(item)} prosent` : `${name} venter på å sendes`
}

export function pendingUploadStatus(item: AttachmentItem): string {
  const { status, error, isCancelling, ready, size, progress } = item
  if (status === 'failed') return error || 'Ikke sendt'
  if (isCancelling) return 'Avbryter…'
  if (!ready) return 'Klargjør…'
  if (status === 'queued') return 'Venter…'
  return size ? `${formatFileSize(Math.max(1, Math.round(size * progress)))} / ${formatFileSize(size)}` : `${percentOf(item)} %`
}

export const uploadFailure = ({ error }: Pick<AttachmentItem, 'error'>) => error || FAILED

/** What the tray says of a file that the person hasn't sent. */
export function uploadStatusLabel(item: AttachmentItem): string {
  switch (item.status) {
    case 'staged':
      return 'Klar'
    case 'queued':
      return item.ready ? 'Venter…' : 'Klargjør…'
    case 'uploading':
      return `Laster opp · ${percentOf(item)} %`
    case 'done':
      return 'Sendt'
    case 'cancelled':
      return 'Avbrutt'
    case 'failed':
      return uploadFailure(item)
  }
}

/** The second line of a file that waits for the message to go with it. */
export function stagedText({ size, ready }: Pick<AttachmentItem, 'size' | 'ready'>): string {
  const known = formatFileSize(size)
  if (!known) return ready ? 'Klar' : 'Klargjør…'
  return ready ? known : `${known} · klargjør…`
}
