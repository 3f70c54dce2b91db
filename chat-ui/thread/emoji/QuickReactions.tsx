import { use } from 'react'
import { classes, compactSheetContext, Pressable } from '../../kit/index.ts'
import styles from './emoji.module.css'
import { quickReactionEmoji } from './emoji.ts'

/** The reactions that one press gives. */
export function QuickReactions({ onPick, onMore }: { onPick: (emoji: string) => void; onMore?: () => void }) {
  const compact = use(compactSheetContext)
  return (
    <div className={classes(styles.quick, compact && styles.compact)}>
      {quickReactionEmoji.map(emoji => (
        <Pressable
          key={emoji}
          className={styles.emoji}
          aria-label={`Reager med ${emoji}`}
          data-sheet-item
          onPress={() => onPick(emoji)}
        >
          {emoji}
        </Pressable>
      ))}
      {onMore && (
        <Pressable className={styles.more} aria-label="Flere reaksjoner" data-sheet-item onPress={onMore}>
          +
        </Pressable>
      )}
    </div>
  )
}
