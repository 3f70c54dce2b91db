import { inboxUploads } from '../../chat-core/documents/inboxStore.ts'
import { inboxFileTypes } from '../../chat-core/documents/uploading.ts'
import { ErrorLine, PillButton, Text } from '../kit/index.ts'
import { usePickFiles } from '../pickFiles.ts'
import { useInbox, useStores } from '../stores.tsx'
import { useReadHere } from '../useToldHere.ts'
import { CopyAddressButton } from './CopyAddressButton.tsx'
import styles from './inbox.module.css'

export const uploadHint = 'PDF eller bilde (JPG, PNG, WebP)'

/** Lets the person choose files for the company that is on the screen now. */
export function usePickAndUpload(): () => void {
  const { documentInbox } = useStores()
  const pickFiles = usePickFiles()
  return async () => {
    const { company, upload } = documentInbox.getState()
    const files = await pickFiles(inboxFileTypes)
    if (files.length > 0) await upload(files, company || undefined)
  }
}

export function UploadBar() {
  const isUploading = useInbox(state => state.uploading)
  const pickAndUpload = usePickAndUpload()
  return (
    <div>
      <div className={styles.upload}>
        <PillButton
          icon="attach"
          label={isUploading ? 'Laster opp …' : 'Last opp'}
          disabled={isUploading}
          onPress={pickAndUpload}
        />
        <CopyAddressButton />
        <Text size="meta" tone="muted">{uploadHint}</Text>
      </div>
      <UploadResult />
    </div>
  )
}

/** How far a batch has come, and what didn't arrive. */
export function UploadResult() {
  const { documentInbox } = useStores()
  const isUploading = useInbox(state => state.uploading)
  const message = useInbox(state => state.uploadMessage)
  const error = useInbox(state => state.uploadError)
  const failed = useInbox(state => state.failedUploads)
  // An open document lies over it.
  useReadHere(inboxUploads(useInbox(state => state.company)).place, useInbox(state => state.openId === null))
  return (
    <>
      <div role="status">{message && <Text as="p" size="secondary" tone="muted" className={styles.uploadText}>{message}</Text>}</div>
      <ErrorLine
        text={error}
        busy={isUploading}
        onRetry={failed.length > 0 ? () => void documentInbox.getState().upload(failed) : undefined}
      />
    </>
  )
}
