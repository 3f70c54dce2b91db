import { useCallback, useEffect, useMemo, useRef, type RefObject } from 'react'
import { Virtualizer } from 'virtua'
import type { DriveFile, DriveFolder } from '../../chat-core/api/driveRecords.ts'
import { DriveFileRow, DriveFolderRow } from '../documents/DriveRow.tsx'
import { useStill } from '../kit/index.ts'
import { useDrive, useStores, type Stores } from '../stores.tsx'
import { useToday } from '../useToday.ts'
import styles from './drive.module.css'
import { useMore } from './useMore.ts'

type Row = { folder: DriveFolder; file?: undefined } | { file: DriveFile; folder?: undefined }

const rowHeight = 60
const firstRow = [0]
const listOfRoom = ({ drive }: Stores) => drive.getState()

/** The folders and documents of the place that `DriveStore` shows. Folders open here; further pages come by themselves. */
export function FolderRows({ scroller, startMargin, fileAction, onFile }: {
  scroller: RefObject<HTMLElement | null>
  /** The height of what stands above the rows in the scroller. */
  startMargin?: number
  /** What a press on a document does, for screen readers. */
  fileAction?: string
  onFile: (file: DriveFile) => void
}) {
  const { drive } = useStores()
  const files = useStill(useDrive(state => state.files))
  const folders = useStill(useDrive(state => state.folders))
  const rows = useMemo<Row[]>(
    () => [...folders.map(folder => ({ folder })), ...files.map(file => ({ file }))],
    [folders, files],
  )
  const today = useToday()
  const askForMore = useMore(scroller, 0.4, listOfRoom)
  const list = useRef<HTMLDivElement>(null)
  const openFolder = useCallback((folder: DriveFolder) => {
    // The row that was pressed goes. The first one of the folder takes over, so that the keys go on.
    list.current?.focus({ preventScroll: true })
    drive.getState().openFolder(folder)
  }, [drive])
  useEffect(() => {
    let frame = 0
    const takeOver = () => {
      const row = document.activeElement === list.current && list.current?.querySelector<HTMLElement>('[data-drive-row]')
      if (!row) return
      row.focus({ preventScroll: true })
      // A row can't have the focus before it has been measured.
      frame = requestAnimationFrame(takeOver)
    }
    takeOver()
    return () => cancelAnimationFrame(frame)
  }, [rows])
  return (
    <div ref={list} className={styles.rows} role="list" aria-label="Mapper og filer" tabIndex={-1}>
      <Virtualizer
        scrollRef={scroller}
        data={rows}
        itemSize={rowHeight}
        startMargin={startMargin}
        keepMounted={firstRow}
        onScroll={askForMore}
      >
        {(row, index) => (
          <div key={row.file ? row.file.file_id : row.folder.folder_id} role="listitem">
            {row.file
              ? <DriveFileRow file={row.file} action={fileAction} isTabStop={index === 0} today={today} onPress={onFile} />
              : <DriveFolderRow folder={row.folder} isTabStop={index === 0} onPress={openFolder} />}
          </div>
        )}
      </Virtualizer>
    </div>
  )
}
