/*
 * Draws the files and folders as a virtualized list, with headings that sort it. Rows come from
 * useListRows and go into a Virtualizer, which mounts those near the view plus the ones named by
 * useKeptRows. Scrolling drives two kinds of loading: more rows while it moves, and where the
 * visible documents were shared once it stops. The parent reaches the list through a ListHandle
 * ref, which useReveal fills. The headings share no props with the table; both read the stores.
 */
import { useCallback, useEffect, useRef, type ReactNode, type Ref } from 'react'
import { useStore } from 'zustand'
import { Virtualizer, type VirtualizerHandle } from 'virtua'
import { shownList } from '../../../chat-core/drive/workspace.ts'
import { ErrorLine, Pressable, ScrollArea } from '../../kit/index.ts'
import { useStores } from '../../stores.tsx'
import { useToday } from '../../useToday.ts'
import { useListedPlace } from '../listedPlace.ts'
import { useMore } from '../useMore.ts'
import { FileRow } from './FileRow.tsx'
import { FolderRow } from './FolderRow.tsx'
import { useFocusInList, useKeptRows, useListRows, useReveal, type ListHandle } from './listRows.ts'
import styles from './rows.module.css'
import { useShownList, useView } from './shownList.ts'
import type { RunFileVerb } from './useFileVerb.ts'

/**
 * Given to the Virtualizer as the size of rows it has not measured yet.
 */
const rowHeight = 44

/** The documents and folders one under another. */
export function FileTable({ ref, runVerb, empty }: { ref: Ref<ListHandle>; runVerb: RunFileVerb; empty: ReactNode }) {
  const rows = useListRows()
  // Shown below the rows only when there are some. With an empty list, the node passed as empty
  // has to tell of the error itself.
  const error = useShownList(list => list.error)
  const { tabStop, kept } = useKeptRows(rows)
  const today = useToday()
  const scroller = useRef<HTMLDivElement>(null)
  const list = useRef<VirtualizerHandle>(null)
  const askForMore = useMore(scroller, 0.35)
  const askWhereShared = useSharedIn(list)
  useFocusInList(scroller)
  // The place is an index into rows. Going through the Virtualizer also reaches a row that isn't
  // mounted and so has no element to scroll to; 'nearest' moves the list no further than needed.
  useReveal(ref, scroller, rows, place => list.current?.scrollToIndex(place, { align: 'nearest' }))
  // New rows can arrive without any scrolling, so onScrollEnd alone would miss the first load. The
  // callback keeps its identity through useCallback; otherwise this would run on every render.
  useEffect(askWhereShared, [askWhereShared, rows])
  return (
    <ScrollArea ref={scroller} className={styles.list} shows={useListedPlace()}>
      {rows.length === 0 && empty}
      <div role="list" aria-label="Mapper og filer">
        <Virtualizer
          ref={list}
          scrollRef={scroller}
          data={rows}
          itemSize={rowHeight}
          bufferSize={400}
          keepMounted={kept}
          onScroll={askForMore}
          onScrollEnd={askWhereShared}
        >
          {row => (
            <div key={row.id} role="listitem">
              {row.file
                ? <FileRow file={row.file} isTabStop={row.id === tabStop} today={today} runVerb={runVerb} />
                : <FolderRow folder={row.folder} />}
            </div>
          )}
        </Virtualizer>
      </div>
      {rows.length > 0 && <ErrorLine inset text={error} />}
    </ScrollArea>
  )
}

/** Asks where the documents in view were shared, once the list stands still. */
function useSharedIn(list: { current: VirtualizerHandle | null }): () => void {
  const stores = useStores()
  return useCallback(() => {
    const view = list.current
    if (!view) return
    const { files, folders } = shownList(stores)
    // The Virtualizer counts folders and files together, with folders first, so their number is
    // taken off to get an index into files. With 3 folders, row 5 is file 2; row 1 would give -2,
    // which is raised to 0.
    const first = Math.max(0, view.findItemIndex(view.scrollOffset) - folders.length)
    const last = view.findItemIndex(view.scrollOffset + view.viewportSize) - folders.length
    // The end of slice is exclusive, hence the 1 added: first 2 and last 9 ask for eight files.
    void stores.driveViews.getState().loadSharedInMany(files.slice(first, last + 1).map(file => file.file_id))
  }, [stores, list])
}

// A column more also needs its cell in `FileRow` and `FolderRow`, and its width in both grids of `rows.module.css`.
const columns = [
  { label: 'Navn', sort: 'name', className: undefined },
  { label: 'Delt i', sort: null, className: styles.sharedIn },
  { label: 'Endret', sort: 'updated_at', className: styles.date },
  { label: 'Størrelse', sort: 'byte_size', className: styles.size },
] as const

/** In a room the list can be sorted by its headings. */
export function FileTableHead() {
  const { driveSort } = useStores()
  const isSortable = useView() === null
  const { sort: by, dir } = useStore(driveSort)
  return (
    <div className={styles.heading}>
      <span /><span />
      {columns.map(({ label, sort, className }) => {
        // A heading with sort null has nothing to sort by and stays plain text.
        const isSorted = isSortable && sort !== null && sort === by
        const arrow = isSorted ? (dir === 'asc' ? ' ↑' : ' ↓') : ''
        // The aria-label replaces the button's text for screen readers, arrow included, so the
        // direction is put in words there too.
        const order = isSorted ? (dir === 'asc' ? ', stigende' : ', fallende') : ''
        return (
          <span key={label} className={className}>
            {isSortable && sort ? (
              <Pressable
                className={styles.sort}
                aria-label={`Sorter etter ${label.toLowerCase()}${order}`}
                aria-pressed={isSorted}
                data-each-press
                onPress={() => driveSort.getState().sortBy(sort)}
              >
                {label}{arrow}
              </Pressable>
            ) : label}
          </span>
        )
      })}
    </div>
  )
}
