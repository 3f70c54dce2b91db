/*
 * Draws one artifact as a card from the same props as a row in the list. The title names both the
 * card and its buttons, and presses go back to the caller with the file's id. `memo` skips the
 * drawing while the props stay the same.
 */
import { memo } from 'react'
import { isArchivedItem, productKeyOf, productLabelOf } from '../../chat-core/artifacts/browsing.ts'
import { artifactItemTitle } from '../../chat-core/artifacts/items.ts'
import { classes, Pressable, Text } from '../kit/index.ts'
import { ageOf, ArchivedBadge, joined, PinButton, sizeOf, type ArtifactRowProps } from './ArtifactRow.tsx'
import styles from './artifacts.module.css'

/** One page among the cards. */
export const ArtifactCard = memo(function ArtifactCard({
  item, pinned, today, isTabStop, onOpen, onPin,
}: ArtifactRowProps) {
  const title = artifactItemTitle(item)
  const { file, path } = item
  // The pressable cover is a sibling of the pin button, not its parent, since buttons can't be
  // nested. With `tabIndex` -1 a card is skipped by Tab but can still be focused from code.
  return (
    <div className={classes(styles.card, pinned && styles.pinnedCard)}>
      <Pressable
        className={styles.cover}
        aria-label={`Åpne ${title}`}
        tabIndex={isTabStop ? 0 : -1}
        data-artifact
        onPress={() => onOpen(file.file_id)}
      />
      <div className={styles.cardTop}>
        <Text lines={1} size="label" tone="muted">{productLabelOf(productKeyOf(item))}</Text>
        <PinButton fileId={file.file_id} title={title} pinned={pinned} onPin={onPin} />
      </div>
      <Text as="div" lines={2} weight="600">{title}</Text>
      {isArchivedItem(item) && <ArchivedBadge />}
      <Text as="div" lines={1} size="meta" tone="muted" className={styles.cardMeta}>
        {joined(path.join(' / '), sizeOf(item), ageOf(item, today))}
      </Text>
    </div>
  )
})
