/*
 * Draws one version with its number, filename and a muted line of details. The caller decides
 * whether it can be pressed: with `onPress` the content sits in a button that tells whether it is
 * on, without it in a plain element. `current` and `shown` are independent: with v3 current and v1
 * in the preview, v3 has the pill and v1 the pressed look.
 */
import type { DriveVersion } from '../../chat-core/api/driveRecords.ts'
import { formatDayAndClock } from '../../chat-core/text/dates.ts'
import { formatFileSize } from '../../chat-core/text/fileTypes.ts'
import { classes, Pressable, StatusPill, Text } from '../kit/index.ts'
import { useToday } from '../useToday.ts'
import styles from './document.module.css'

/** One version in the list of a document; with `onPress` it can be looked at. */
export function DocumentVersionRow({ version, current, shown, onPress }: {
  version: DriveVersion
  current: boolean
  shown: boolean
  onPress?: () => void
}) {
  const today = useToday()
  const { version_no: number, filename, created_by, created_at, byte_size } = version
  const about = [created_by, formatDayAndClock(created_at, today), formatFileSize(byte_size)].filter(Boolean).join(' · ')
  const content = (
    <>
      <span className={styles.words}>
        <Text as="div" size="secondary" weight="500" lines={1}>v{number} · {filename}</Text>
        <Text as="div" size="meta" tone="muted">{about}</Text>
      </span>
      {current && <StatusPill label="Gjeldende" tone="accent" />}
    </>
  )
  // Nothing to press means nothing to stop at with Tab either, and `shown` goes unmarked.
  if (!onPress) return <div className={styles.version}>{content}</div>
  return (
    <Pressable
      className={classes(styles.version, shown && styles.shown)}
      aria-label={`Vis v${number} av ${filename}`}
      aria-pressed={shown}
      onPress={onPress}
    >
      {content}
    </Pressable>
  )
}
