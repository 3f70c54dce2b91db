/*
 * Shows a dialog with a search field above the emoji grid. Typing narrows the grid by category,
 * and one pick reports the emoji and closes the dialog. The recent emoji appear only while the
 * query is blank, since they would not be narrowed by it.
 */
import { useState } from 'react'
import { EmptyText, ScrollArea, SearchField, Sheet } from '../kit/index.ts'
import styles from './emoji.module.css'
import { searchEmoji } from './emoji.ts'
import { EmojiGrid } from './EmojiGrid.tsx'

/** Every emoji, to react with. */
export function EmojiPicker({ onPick, onClose }: { onPick: (emoji: string) => void; onClose: () => void }) {
  const [query, setQuery] = useState('')
  // A blank query gives every category; one without a match gives none, and the empty text
  // appears.
  const categories = searchEmoji(query)
  return (
    <Sheet dialog role="dialog" title="Reager med" onClose={onClose}>
      <SearchField
        value={query}
        onChange={setQuery}
        placeholder="Søk: hjerte, tommel, fest…"
        aria-label="Søk etter emoji"
        autoFocus
      />
      <ScrollArea className={styles.picker} shows={query}>
        {categories.length === 0 && <EmptyText text="Ingen emoji matcher." />}
        <EmojiGrid
          categories={categories}
          withRecent={query.trim() === ''}
          action="Reager med"
          onPick={emoji => {
            onPick(emoji)
            onClose()
          }}
        />
      </ScrollArea>
    </Sheet>
  )
}
