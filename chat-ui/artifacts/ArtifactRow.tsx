import { memo } from 'react'
import { isArchivedItem } from '../../chat-core/artifacts/browsing.ts'
import { artifactItemTime, artifactItemTitle } from '../../chat-core/artifacts/items.ts'
import type { LibraryItem } from '../../chat-core/artifacts/library/walk.ts'
import { formatListTime } from '../../chat-core/text/dates.ts'
import { formatFileSize } from '../../chat-core/text/fileTypes.ts'
import { Icon } from '../icons/index.ts'
import { classes, IconButton, IconTile, PillButton, Pressable, Text } from '../kit/index.ts'
import { renderProbe } from '../renderProbe.ts'
import styles from './artifacts.module.css'

export type ArtifactRowProps = {
  item: LibraryItem
  pinned: boolean
  /** Any time of the day from which its age is told. */
  today: Date
  isTabStop: boolean
  onOpen: (fileId: string) => void
  onPin: (fileId: string) => void
}

/** One page in the list. */
export const ArtifactRow = memo(function ArtifactRow({
  item, showRoom, pinned, today, isTabStop, onOpen, onPin, onShare,
}: ArtifactRowProps & { showRoom: boolean; onShare: (item: LibraryItem) => void }) {
  renderProbe('ArtifactRow')
  const title = artifactItemTitle(item)
  const { file, path, space } = item
  return (
    <div className={styles.row}>
      <Pressable
        className={styles.open}
        aria-label={`Åpne ${title}`}
        tabIndex={isTabStop ? 0 : -1}
        data-artifact
        onPress={() => onOpen(file.file_id)}
      >
        <IconTile icon="artifact" size={40} />
        <span className={styles.words}>
          <span className={styles.title}>
            {isArchivedItem(item) && <ArchivedBadge />}
            <Text lines={1} weight="500">{title}</Text>
          </span>
          <Text as="div" lines={1} size="meta" tone="muted">
            {joined(showRoom && space.name, ...path, sizeOf(item), ageOf(item, today))}
          </Text>
        </span>
        <Icon name="chevron-right" size={16} />
      </Pressable>
      <PinButton fileId={file.file_id} title={title} pinned={pinned} onPin={onPin} />
      <PillButton label="Del" accessibilityLabel={`Del ${title}`} onPress={() => onShare(item)} />
    </div>
  )
})

export const joined = (...parts: (string | false)[]) => parts.filter(Boolean).join(' · ')
export const sizeOf = ({ file }: LibraryItem) => formatFileSize(file.byte_size)
export const ageOf = (item: LibraryItem, today: Date) => {
  const time = artifactItemTime(item)
  return time ? formatListTime(time, today) : ''
}

export function PinButton({ fileId, title, pinned, onPin }: Pick<ArtifactRowProps, 'onPin' | 'pinned'> & {
  fileId: string
  title: string
}) {
  return (
    <IconButton
      icon={pinned ? 'star-filled' : 'star'}
      label={`${pinned ? 'Løsne' : 'Fest'} ${title}`}
      selected={pinned}
      className={classes(styles.pin, pinned && styles.pinned)}
      data-pin={fileId}
      onPress={() => onPin(fileId)}
    />
  )
}

export const ArchivedBadge = () => <span className={styles.archived} role="img" aria-label="Arkivert side">Arkivert</span>
