import type { DriveFile } from '../../chat-core/api/driveRecords.ts'
import { fileTypeLabel } from '../../chat-core/text/fileTypes.ts'
import { fileKindOf } from '../../common/fileKinds.ts'
import styles from './documents.module.css'

/** What kind of file it is, as a coloured square. */
export function FileTypeBadge({ file, size = 22 }: { file: Pick<DriveFile, 'mime_type' | 'filename'>; size?: number }) {
  const { tone, short } = fileKindOf(file.mime_type, file.filename)
  const isLong = short.length > 3
  const fontSize = size >= 40 ? (isLong ? 11 : 13) : isLong ? 7 : 8.5
  return (
    <svg
      className={styles.badge}
      width={size}
      height={size}
      role="img"
      aria-label={fileTypeLabel(file.mime_type, file.filename)}
      style={{ background: `var(--fileTone-${tone})` }}
    >
      <text x="50%" y="50%" fontSize={fontSize}>{short}</text>
    </svg>
  )
}
