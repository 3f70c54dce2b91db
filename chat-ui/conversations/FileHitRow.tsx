/*
 * Draws one found document as a pressable row with its type, name, room and day of last change,
 * and gives the file back to the caller when pressed.
 */
import type { DriveFile } from '../../chat-core/api/driveRecords.ts'
import { driveFileName } from '../../chat-core/drive/files.ts'
import { formatDayLabel } from '../../chat-core/text/dates.ts'
import { FileTypeBadge } from '../documents/FileTypeBadge.tsx'
import { classes, Pressable, Text, useCursorRow } from '../kit/index.ts'
import { useDrive } from '../stores.tsx'
import { useToday } from '../useToday.ts'
import styles from './search.module.css'

/** A document that a search has found. */
export function FileHitRow({ file, active, onPress }: {
  file: DriveFile
  /**
   * Whether the caller's list cursor stands on this row; it sets the highlight and is passed on to
   * the cursor hook.
   */
  active: boolean
  onPress: (file: DriveFile) => void
}) {
  const today = useToday()
  const row = useCursorRow(active)
  // Undefined when the file's space isn't among the loaded ones. The line below then leaves out
  // both the room and its separator and shows the day alone.
  const room = useDrive(state => state.spaces.find(space => space.space_id === file.space_id)?.name)
  const name = driveFileName(file)
  return (
    <Pressable
      ref={row}
      className={classes(styles.hit, styles.file, active && styles.active)}
      aria-label={`Åpne ${name} i Filer`}
      onPress={() => onPress(file)}
    >
      <FileTypeBadge file={file} size={28} />
      <span className={styles.words}>
        <Text as="div" lines={1} weight="600" size="secondary">{name}</Text>
        <Text as="div" lines={1} size="meta" tone="muted">
          {[room, formatDayLabel(file.updated_at, today)].filter(Boolean).join(' · ')}
        </Text>
      </span>
    </Pressable>
  )
}
