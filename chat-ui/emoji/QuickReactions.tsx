/*
 * Draws a row with one button for each of the fixed quick reactions, and a plus button at the end
 * if the caller passes onMore. It only reports presses; closing a surrounding sheet is left to the
 * caller.
 */
import { use } from 'react'
import { classes, compactSheetContext, MenuEntry, Pressable } from '../kit/index.ts'
import styles from './emoji.module.css'
import { quickReactionEmoji } from './emoji.ts'

/** The reactions that one press gives. */
export function QuickReactions({ onPick, onMore }: { onPick: (emoji: string) => void; onMore?: () => void }) {
  // Taken from context, so the enclosing sheet decides the compact style without a prop.
  const compact = use(compactSheetContext)
  return (
    <div className={classes(styles.quick, compact && styles.compact)}>
      {quickReactionEmoji.map(emoji => (
        <MenuEntry key={emoji}>
          <Pressable
            className={styles.emoji}
            aria-label={`Reager med ${emoji}`}
            data-sheet-item
            onPress={() => onPick(emoji)}
          >
            {emoji}
          </Pressable>
        </MenuEntry>
      ))}
      {onMore && (
        <MenuEntry>
          <Pressable className={styles.more} aria-label="Flere reaksjoner" data-sheet-item onPress={onMore}>
            +
          </Pressable>
        </MenuEntry>
      )}
    </div>
  )
}
