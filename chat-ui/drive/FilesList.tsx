import { useCallback, useLayoutEffect, useMemo, useRef, useState, type RefObject } from 'react'
import { Virtualizer } from 'virtua'
import type { DriveFile, DriveFolder } from '../../chat-core/api/driveRecords.ts'
import { DriveFileRow, DriveFolderRow } from '../documents/DriveRow.tsx'
import { EmptyText, ErrorLine, PillButton, PrimaryPillButton, ScrollArea, Text, walkRows } from '../kit/index.ts'
import { useDrive, useStores } from '../stores.tsx'
import { useToday } from '../useToday.ts'
import styles from './drive.module.css'
import { FilesHeader } from './FilesHeader.tsx'
import type { FilesDialog } from './FilesScreen.tsx'
import { useMore } from './useMore.ts'

type Row = { folder: DriveFolder; file?: undefined } | { file: DriveFile; folder?: undefined }

const rowHeight = 60

/** Rooms, folders and documents in one column. */
export function FilesList({ onDialog }: { onDialog: (dialog: FilesDialog) => void }) {
  const { drive } = useStores()
  const files = useDrive(state => state.files)
  const folders = useDrive(state => state.folders)
  const rows = useMemo<Row[]>(
    () => [...folders.map(folder => ({ folder })), ...files.map(file => ({ file }))],
    [folders, files],
  )
  const today = useToday()
  const scroller = useRef<HTMLDivElement>(null)
  const header = useRef<HTMLDivElement>(null)
  const headerHeight = useHeight(header)
  const askForMore = useMore(scroller, 0.4)
  const openFolder = useCallback((folder: DriveFolder) => drive.getState().openFolder(folder), [drive])
  const openFile = useCallback((file: DriveFile) => void drive.getState().openFile(file.file_id), [drive])
  return (
    <ScrollArea ref={scroller} className={styles.scroller} onKeyDown={event => walkRows(event, '[data-drive-row]')}>
      <div ref={header}><FilesHeader onDialog={onDialog} /></div>
      {rows.length === 0 && <NoRows />}
      <div role="list" aria-label="Mapper og filer">
        <Virtualizer
          scrollRef={scroller}
          data={rows}
          itemSize={rowHeight}
          startMargin={headerHeight}
          keepMounted={firstRow}
          onScroll={askForMore}
        >
          {(row, index) => (
            <div key={row.file ? row.file.file_id : row.folder.folder_id} role="listitem">
              {row.file
                ? <DriveFileRow file={row.file} isTabStop={index === 0} today={today} onPress={openFile} />
                : <DriveFolderRow folder={row.folder} isTabStop={index === 0} onPress={openFolder} />}
            </div>
          )}
        </Virtualizer>
      </div>
      {rows.length > 0 && <ListError />}
    </ScrollArea>
  )
}

const firstRow = [0]

function ListError() {
  const { drive } = useStores()
  const error = useDrive(state => state.error)
  return error && (
    <div className={styles.problem}>
      <ErrorLine text={error} />
      <PillButton icon="refresh" label="Prøv igjen" onPress={() => void drive.getState().refresh()} />
    </div>
  )
}

function NoRows() {
  const { drive } = useStores()
  const hasNoRooms = useDrive(state => state.spacesLoaded && state.spaces.length === 0)
  const hasFailed = useDrive(state => state.spacesError !== null)
  const isLoading = useDrive(state => (state.loading && !state.loaded) || state.loadingSpaces)
  const busy = useDrive(state => state.busy)
  const error = useDrive(state => state.error)
  const text = useDrive(state => {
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
  return error && !isLoading ? <ListError /> : <EmptyText text={text} loading={isLoading} />
}

function useHeight(element: RefObject<HTMLElement | null>): number {
  const [height, setHeight] = useState(0)
  useLayoutEffect(() => {
    const measured = element.current
    if (!measured) return
    const observer = new ResizeObserver(() => setHeight(measured.offsetHeight))
    observer.observe(measured)
    return () => observer.disconnect()
  }, [element])
  return height
}
