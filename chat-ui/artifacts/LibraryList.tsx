/*
 * Shows the library as rows or cards in one scroll area, with the header inside it. Items from the
 * store go through `filterLibraryItems` with the search text and the preferences, are cut into
 * lines of `columns` items, and reach the `Virtualizer`, which mounts the lines near the visible
 * part. The search text lives here because both the header and the filter need it. Opening,
 * pinning and sharing go back to the artifacts store, and `NoPages` explains an empty result.
 */
import { useCallback, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { Virtualizer } from 'virtua'
import { cardColumns, filterLibraryItems } from '../../chat-core/artifacts/browsing.ts'
import type { LibraryItem } from '../../chat-core/artifacts/library/walk.ts'
import { libraryErrorPlacement, selectedFolder } from '../../chat-core/artifacts/state.ts'
import { EmptyText, ErrorLine, ScrollArea, useHeight, useStill, useWindowSize, walkRows } from '../kit/index.ts'
import { useArtifacts, useStores } from '../stores.tsx'
import { useToday } from '../useToday.ts'
import { ArtifactCard } from './ArtifactCard.tsx'
import { ArtifactRow } from './ArtifactRow.tsx'
import styles from './artifacts.module.css'
import { LibraryHeader } from './LibraryHeader.tsx'

/**
 * Both heights are hints in pixels for lines that have not been measured yet. If the row or card
 * styling changes, these should follow, or the scroll position may jump as real sizes come in.
 */
const rowHeight = 64
const cardHeight = 136
/**
 * The first line holds the list's tab stop, so it stays mounted even when scrolled far away;
 * otherwise Tab could not enter the list from there. Being a constant, the array is the same on
 * each render.
 */
const firstLine = [0]

/** Every page that the person can reach. What stands above it scrolls away with it. */
export function LibraryList() {
  const { artifacts } = useStores()
  const [query, setQuery] = useState('')
  const items = useStill(useArtifacts(state => state.items))
  const hasSeveralRooms = useArtifacts(state => state.sources.length > 1)
  const { archived, pinned, product, view } = useArtifacts(state => state.preferences)
  // Undefined when no folder is selected, which leaves the folder out of the filter's criteria.
  const folderId = useArtifacts(selectedFolder)?.folder.folder_id
  const shown = useMemo(
    () => filterLibraryItems(items, { query, product, folderId, pinned, archived }),
    [items, query, product, folderId, pinned, archived],
  )
  // Together with the view this forms the `Virtualizer` key. A switch of view or number of columns
  // mounts it anew, so sizes measured for the old layout are not carried over to lines with other
  // content.
  const columns = cardColumns(view, useWindowSize().width)
  const lines = useMemo(() => inLines(shown, columns), [shown, columns])

  const scroller = useRef<HTMLDivElement>(null)
  const header = useRef<HTMLDivElement>(null)
  // The header scrolls in the same area, above the lines. Its height goes in as `startMargin`;
  // without it the `Virtualizer` would reckon line positions from the top of the scroll area and
  // mount the wrong ones.
  const headerHeight = useHeight(header)
  const today = useToday()
  const open = useCallback((fileId: string) => void artifacts.getState().open(fileId), [artifacts])
  // `flushSync` makes React put the new order into the DOM before the next statement looks for the
  // star. A later lookup could find the old element, and focus would be lost when that one is
  // removed. The id is escaped because it stands inside a selector, and a star that is not mounted
  // is passed over.
  const pin = useCallback((fileId: string) => {
    flushSync(() => artifacts.getState().togglePin(fileId))
    // A card that goes to another line is drawn anew there.
    const star = scroller.current?.querySelector<HTMLElement>(`[data-pin="${CSS.escape(fileId)}"]`)
    star?.focus({ preventScroll: true })
  }, [artifacts])
  const share = useCallback((item: LibraryItem) => artifacts.getState().share(item), [artifacts])
  const isPinned = (item: LibraryItem) => pinned.includes(item.file.file_id)
  // The tab stop falls on one item: `index + place` is 0 only for the first card of the first
  // line, as neither number is negative. A line's key is its first item's id, which exists because
  // `inLines` makes no empty lines.
  return (
    <ScrollArea ref={scroller} className={styles.scroller} onKeyDown={event => walkRows(event, '[data-artifact]')}>
      <div ref={header}><LibraryHeader query={query} onQuery={setQuery} onOpen={open} /></div>
      {shown.length === 0 && <NoPages query={query} />}
      <div role="list" aria-label="Artifacts" className={view === 'cards' ? styles.cards : undefined}>
        <Virtualizer
          key={`${view} ${columns}`}
          scrollRef={scroller}
          data={lines}
          itemSize={view === 'cards' ? cardHeight : rowHeight}
          startMargin={headerHeight}
          keepMounted={firstLine}
        >
          {(line, index) => (
            <div
              key={line[0]!.file.file_id}
              className={view === 'cards' ? styles.line : undefined}
              style={{ gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` }}
            >
              {line.map((item, place) => (
                <div key={item.file.file_id} role="listitem">
                  {view === 'cards' ? (
                    <ArtifactCard
                      item={item}
                      pinned={isPinned(item)}
                      today={today}
                      isTabStop={index + place === 0}
                      onOpen={open}
                      onPin={pin}
                    />
                  ) : (
                    <ArtifactRow
                      item={item}
                      showRoom={hasSeveralRooms}
                      pinned={isPinned(item)}
                      today={today}
                      isTabStop={index === 0}
                      onOpen={open}
                      onPin={pin}
                      onShare={share}
                    />
                  )}
                </div>
              ))}
            </div>
          )}
        </Virtualizer>
      </div>
    </ScrollArea>
  )
}

function NoPages({ query }: { query: string }) {
  const { artifacts } = useStores()
  // True during the first load only; a later refresh of an already loaded library does not present
  // the empty text as loading.
  const isLoading = useArtifacts(state => state.loading && !state.loaded)
  const error = useArtifacts(state => libraryErrorPlacement(state).empty)
  // The first matching reason wins: no rooms, then a search text, then a product, then an empty
  // folder. With both "plan" typed and a product chosen, the person reads that «plan» had no hits.
  // The selector returns a string, so store changes that leave the text the same cause no redraw.
  const text = useArtifacts(state => {
    if (state.sources.length === 0) {
      return 'Ingen rom har en mappe som heter «Artifacts» ennå. Opprett én, legg HTML-sidene der, så vises de her.'
    }
    if (query.trim()) {
      return `Ingen treff på «${query.trim()}». Søket leser titler, mapper, rom og produkt — ikke teksten inne i sidene.`
    }
    return state.preferences.product
      ? 'Ingen sider under dette produktet. Velg «Alle» for hele biblioteket.'
      : 'Ingen sider i denne mappen ennå. Beskriv siden du vil ha under «Lag med AI», eller skriv en selv.'
  })
  if (error) return <ErrorLine inset text={error} onRetry={() => void artifacts.getState().refresh()} />
  return <EmptyText text={text} loading={isLoading} />
}

/**
 * Rounds up so the last line may be short: 7 items in 3 columns give ceil(7 / 3) = 3 lines,
 * holding 3, 3 and 1. No items give no lines. `columns` must be at least 1.
 */
const inLines = (items: readonly LibraryItem[], columns: number): LibraryItem[][] =>
  Array.from({ length: Math.ceil(items.length / columns) }, (_, line) => items.slice(line * columns, (line + 1) * columns))
