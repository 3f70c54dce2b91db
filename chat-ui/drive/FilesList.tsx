/*
 * Draws the files column: the header, then the rows or, in an empty place, a word on why nothing
 * is there. Header and rows share one scroller, so the measured height of the header goes to
 * FolderRows as the margin where its virtualized rows begin. NoRows picks its message from the
 * flags of the drive store, and ListError shows the failure of the list beneath rows or in their
 * place.
 */
import { useCallback, useRef } from 'react'
import { useStore } from 'zustand'
import type { DriveFile } from '../../chat-core/api/driveRecords.ts'
import { hasDriveFilters } from '../../chat-core/drive/sorting.ts'
import { EmptyText, ErrorLine, PrimaryPillButton, ScrollArea, Text, useHeight, walkRows } from '../kit/index.ts'
import { useDrive, useStores } from '../stores.tsx'
import styles from './drive.module.css'
import { FilesHeader } from './FilesHeader.tsx'
import type { FilesDialog } from './FilesScreen.tsx'
import { useListedPlace } from './listedPlace.ts'
import { FolderRows } from './FolderRows.tsx'

/** Rooms, folders and documents in one column. */
export function FilesList({ onDialog }: { onDialog: (dialog: FilesDialog) => void }) {
  const { drive } = useStores()
  const isEmpty = useDrive(state => state.files.length + state.folders.length === 0)
  const scroller = useRef<HTMLDivElement>(null)
  const header = useRef<HTMLDivElement>(null)
  const headerHeight = useHeight(header)
  // Keeps its identity between renders, because it is handed down to the rows.
  const openFile = useCallback((file: DriveFile) => void drive.getState().openFile(file.file_id), [drive])
  return (
    <ScrollArea
      ref={scroller}
      className={styles.scroller}
      shows={useListedPlace()}
      onKeyDown={event => walkRows(event, '[data-drive-row]')}
    >
      <div ref={header}><FilesHeader onDialog={onDialog} /></div>
      {isEmpty && <NoRows />}
      <FolderRows scroller={scroller} startMargin={headerHeight} onFile={openFile} />
      {!isEmpty && <ListError />}
    </ScrollArea>
  )
}

/**
 * The retry reloads the list and leaves the rooms alone.
 */
function ListError() {
  const { drive } = useStores()
  const error = useDrive(state => state.error)
  return <ErrorLine inset text={error} onRetry={() => void drive.getState().refresh()} />
}

function NoRows() {
  const { drive, driveSort } = useStores()
  const isFiltered = useStore(driveSort, state => hasDriveFilters(state.filters))
  // An empty array counts only once the rooms have been loaded; before that it says nothing about
  // how many there are.
  const hasNoRooms = useDrive(state => state.spacesLoaded && state.spaces.length === 0)
  const hasFailed = useDrive(state => state.spacesError !== null)
  // Reloading a list that was loaded before doesn't count: with loading and loaded both true, only
  // loadingSpaces can make this true, so the text for an empty place stays.
  const isLoading = useDrive(state => (state.loading && !state.loaded) || state.loadingSpaces)
  const busy = useDrive(state => state.busy)
  const error = useDrive(state => state.error)
  const text = useDrive(state => {
    // Nobody shall take a room for empty, or their documents for gone.
    if (isFiltered) return 'Ingen filer eller mapper passer søket.'
    if (state.trashed) return 'Papirkurven er tom.'
    return state.query.trim()
      ? 'Ingen filer eller mapper passer søket.'
      : 'Rommet er tomt. Last opp en fil for å komme i gang.'
  })
  if (hasNoRooms && !isLoading) {
    // Somebody whose rooms didn't come may have ten of them.
    if (hasFailed) return null
    return (
      <div className={styles.first}>
        <Text as="h2" size="sectionTitle">Du har ingen rom i Filer ennå</Text>
        <Text as="p" size="secondary" tone="muted">
          Et personlig rom er ditt eget. Det følger deg mellom firmaene, og firmaet eier ikke det som ligger der.
        </Text>
        <PrimaryPillButton
          label="Opprett personlig rom"
          busy={busy}
          onPress={() => void drive.getState().createSpace({ name: 'Personlig', kind: 'personal' })}
        />
      </div>
    )
  }
  // With the rooms failed too, a second failure line would say nothing new: the retry in
  // RoomsError reloads rooms and list together.
  if (error && hasFailed) return null
  // On a retry of a first load that failed, isLoading is true and hides the old error.
  return error && !isLoading ? <ListError /> : <EmptyText text={text} loading={isLoading} />
}
