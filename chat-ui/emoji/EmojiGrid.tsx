import { useState, type KeyboardEvent } from 'react'
import { classes, Pressable } from '../kit/index.ts'
import styles from './emoji.module.css'
import { recentEmoji, rememberEmoji, type EmojiCategory } from './emoji.ts'

type EmojiGridProps = {
  categories: readonly EmojiCategory[]
  /** Puts the emoji that were picked last on top. */
  withRecent: boolean
  /** What a press does with the emoji that stands behind it. */
  action: 'Reager med' | 'Sett inn'
  role?: 'menuitem'
  small?: boolean
  onPick: (emoji: string) => void
}

export function EmojiGrid({ categories, withRecent, action, role, small, onPick }: EmojiGridProps) {
  // As it was when the grid opened: what is pressed several times in a row stays under the pointer.
  const [lastPicked] = useState(recentEmoji)
  const recent = withRecent && lastPicked.length > 0 ? [{ label: 'Nylig brukt', emoji: lastPicked }] : []
  const sections = [...recent, ...categories]
  return (
    <div className={classes(small && styles.small)} onKeyDown={walk}>
      {sections.map(({ label, emoji }, section) => (
        // A menu owns groups of items, and no headings.
        <section key={label} aria-label={label} role={role && 'group'}>
          <h3 className={styles.heading} aria-hidden={role && true}>{label}</h3>
          <div className={styles.grid}>
            {emoji.map((one, index) => (
              <Pressable
                key={one}
                role={role}
                className={styles.emoji}
                aria-label={`${action} ${one}`}
                tabIndex={section === 0 && index === 0 ? 0 : -1}
                data-emoji
                onPress={() => {
                  rememberEmoji(one)
                  onPick(one)
                }}
              >
                {one}
              </Pressable>
            ))}
          </div>
        </section>
      ))}
    </div>
  )
}

/** Tab reaches the first emoji, arrows go on from there. */
function walk(event: KeyboardEvent<HTMLElement>): void {
  const all = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-emoji]')]
  const at = document.activeElement as HTMLElement
  const index = all.indexOf(at)
  const step = { ArrowRight: 1, ArrowLeft: -1, ArrowDown: 1, ArrowUp: -1 }[event.key]
  if (!step || index < 0) return
  event.preventDefault()
  let next = all[index + step]
  if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
    // The nearest one in the next line.
    const { offsetLeft, offsetTop } = at
    const line = all.slice(step > 0 ? index : 0, step > 0 ? undefined : index).filter(one => one.offsetTop !== offsetTop)
    const top = (step > 0 ? line[0] : line.at(-1))?.offsetTop
    next = line.filter(one => one.offsetTop === top).findLast(one => one.offsetLeft <= offsetLeft)
  }
  next?.focus()
}
