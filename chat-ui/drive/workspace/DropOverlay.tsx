import { Icon } from '../../icons/index.ts'
import { classes, Text } from '../../kit/index.ts'
import styles from './overlays.module.css'

/** Tells where files of the machine would land, or why they don't. */
export function DropOverlay({ isDragging, refused, target }: {
  isDragging: boolean
  refused: string | null
  target: string
}) {
  return (
    <div role="status" className={isDragging || refused ? styles.drop : undefined}>
      {(isDragging || refused) && (
        <div className={classes(styles.dropFrame, refused && styles.refused)}>
          <Icon name={refused ? 'close' : 'download'} size={34} />
          <Text as="p" weight="600">{refused ?? 'Slipp for å laste opp'}</Text>
          {!refused && <Text as="p" size="secondary" tone="muted">i {target}</Text>}
        </div>
      )}
    </div>
  )
}
