import { hasActiveUploads } from '../chat-core/drive/uploadQueue.ts'
import type { Stores } from '../chat-ui/stores.tsx'

type Senders = Pick<Stores, 'attachments' | 'documentInbox' | 'drive' | 'driveUploads'>

/** Files that were sent and haven't arrived live as long as the page. Holds it meanwhile; answers how to stop. */
export function holdForFiles({ attachments, documentInbox, drive, driveUploads }: Senders, hold: () => () => void): () => void {
  let letGo: (() => void) | null = null
  function follow(): void {
    const isSending = attachments.getState().items.some(({ status }) => status === 'queued' || status === 'uploading')
      || hasActiveUploads(driveUploads.getState().items)
      || drive.getState().upload !== null
      || documentInbox.getState().uploading
    if (isSending) letGo ??= hold()
    else end()
  }
  function end(): void {
    letGo?.()
    letGo = null
  }
  const stops = [attachments, documentInbox, drive, driveUploads].map(store => store.subscribe(follow))
  return () => {
    stops.forEach(stop => stop())
    end()
  }
}
