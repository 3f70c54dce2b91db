/*
 * Searches one conversation as the user types and shows the hits as a list that the keyboard can
 * walk. The typed text lives here and goes to the search hook, whose hits feed both the cursor and
 * the rows. A press on a row and a choice made with the cursor both end in `onOpen`, while Escape
 * and the back button both end in `onClose`.
 */
import { useRef, useState } from 'react'
import type { ConversationRef } from '../../chat-core/api/types.ts'
import type { SearchHit } from '../../chat-core/search/messageSearch.ts'
import {
  BackHeader, moveFocus, ScrollArea, SearchField, useFocusInside, useKeys, useListCursor,
} from '../kit/index.ts'
import { SearchStatus } from './GlobalSearchResults.tsx'
import { MessageHitRow } from './MessageHitRow.tsx'
import styles from './search.module.css'
import { useMessageSearch } from './useMessageSearch.ts'

/** Searches one conversation, in the place of its thread. */
export function ThreadSearch({ conversation, title, onOpen, onClose }: {
  conversation: ConversationRef
  title: string
  onOpen: (hit: SearchHit) => void
  onClose: () => void
}) {
  const [query, setQuery] = useState('')
  // While an answer is awaited, these can be earlier hits that still fit the text, so a row may be
  // opened before the search is done.
  const search = useMessageSearch(query, conversation)
  const field = useRef<HTMLInputElement>(null)
  const layer = useRef<HTMLDivElement>(null)
  // The cursor is an index into the same array, in the same order, as the rows below. Sorting or
  // filtering only the rows would mark one hit and open another.
  const cursor = useListCursor(field, search.hits, onOpen)
  useFocusInside(layer)
  useKeys({ Escape: onClose })
  return (
    <div
      ref={layer}
      className={styles.thread}
      role="search"
      aria-label={`Søk i ${title}`}
      tabIndex={-1}
      onKeyDown={event => layer.current && moveFocus(event, layer.current)}
    >
      <BackHeader title={`Søk i ${title}`} backLabel="Lukk søk" onBack={onClose} />
      <SearchField
        ref={field}
        className={styles.threadField}
        placeholder="Søk i meldingene"
        aria-label="Søk i meldingene"
        enterKeyHint="search"
        autoFocus
        value={query}
        onChange={setQuery}
      />
      <SearchStatus query={query} {...search} />
      <ScrollArea className={styles.threadHits} shows={query}>
        {search.hits.map((hit, index) => (
          <MessageHitRow
            key={hit.message_seq}
            hit={hit}
            query={query}
            inThread
            active={index === cursor}
            onPress={onOpen}
          />
        ))}
      </ScrollArea>
    </div>
  )
}
