/*
 * Toggles an emoji grid beside a text field and passes each pick on. A pick leaves the menu open,
 * so several emoji can be inserted in a row. It closes by its own button, by Escape, or by a press
 * outside. Mouse presses inside have their default prevented, which is what keeps the focus in the
 * field.
 */
import { useEffect, useRef, useState } from 'react'
import { classes, Pressable, useKeys } from '../kit/index.ts'
import styles from './emoji.module.css'
import { emojiCategories } from './emoji.ts'
import { EmojiGrid } from './EmojiGrid.tsx'

/** Opens a menu of emoji above itself, for a text field beside it. The field keeps its focus and its selection. */
export function EmojiButton({ onPick }: { onPick: (emoji: string) => void }) {
  const [isOpen, setIsOpen] = useState(false)
  const place = useRef<HTMLDivElement>(null)
  const close = () => setIsOpen(false)
  // Bound only while the menu is open, so that Escape is otherwise left to others.
  useKeys({ Escape: close }, { active: isOpen })
  useEffect(() => {
    if (!isOpen) return
    const closeOutside = (event: PointerEvent) => {
      // The opener lies inside this element too. If a press on it closed the menu here, its own
      // onPress could then open the menu again.
      if (!place.current?.contains(event.target as Node)) setIsOpen(false)
    }
    // Listens in the capture phase, so a press counts even where an element below stops it from
    // bubbling.
    document.addEventListener('pointerdown', closeOutside, true)
    return () => document.removeEventListener('pointerdown', closeOutside, true)
  }, [isOpen])
  return (
    <div ref={place} className={styles.place} onMouseDown={event => event.preventDefault()}>
      <Pressable
        className={classes(styles.opener, isOpen && styles.open)}
        aria-label={isOpen ? 'Lukk emoji' : 'Sett inn emoji'}
        aria-expanded={isOpen}
        aria-haspopup="menu"
        onPress={() => setIsOpen(!isOpen)}
      >
        ☺
      </Pressable>
      {isOpen && (
        <div className={styles.menu} role="menu" aria-label="Emoji">
          <EmojiGrid categories={emojiCategories} withRecent action="Sett inn" role="menuitem" small onPick={onPick} />
        </div>
      )}
    </div>
  )
}
