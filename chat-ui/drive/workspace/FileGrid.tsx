import { memo, useLayoutEffect, useMemo, useRef, useState, type ReactNode, type Ref, type RefObject } from 'react'
import { useStore } from 'zustand'
import { Virtualizer, type VirtualizerHandle } from 'virtua'
import type { DriveFile, DriveFolder } from '../../../chat-core/api/driveRecords.ts'
import { driveFileName, isE2eeDriveItem } from '../../../chat-core/drive/files.ts'
import { isSelected } from '../../../chat-core/drive/selection.ts'
import { formatDayLabel } from '../../../chat-core/text/dates.ts'
import { Icon } from '../../icons/index.ts'
import { classes, ErrorLine, Pressable, rightClickProps, ScrollArea, Text } from '../../kit/index.ts'
import { renderProbe } from '../../renderProbe.ts'
import { useStores } from '../../stores.tsx'
import { useToday } from '../../useToday.ts'
import { useListedPlace } from '../listedPlace.ts'
import { useMore } from '../useMore.ts'
import { FileThumb } from './FileThumb.tsx'
import { useFocusInList, useKeptRows, useListRows, useReveal, type ListHandle, type ListRow } from './listRows.ts'
import { RenameField } from './RenameField.tsx'
import styles from './tiles.module.css'
import { useShownList } from './shownList.ts'
import { useFilePress } from './useFilePress.ts'
import { FilePress } from './FilePress.tsx'

const tileWidth = 148
const lineHeight = 216

/** The documents and folders as pictures. */
export function FileGrid({ ref, empty }: { ref: Ref<ListHandle>; empty: ReactNode }) {
  const rows = useListRows()
  const error = useShownList(list => list.error)
  const { tabStop, kept } = useKeptRows(rows)
  const today = useToday()
  const scroller = useRef<HTMLDivElement>(null)
  const list = useRef<VirtualizerHandle>(null)
  const perLine = useTilesPerLine(scroller)
  const lines = useMemo(() => linesOf(rows, perLine), [rows, perLine])
  const askForMore = useMore(scroller, 0.5)
  useFocusInList(scroller)
  useReveal(ref, scroller, rows, place =>
    list.current?.scrollToIndex(Math.floor(place / perLine), { align: 'nearest' }))
  return (
    <ScrollArea ref={scroller} className={styles.grid} shows={useListedPlace()}>
      {rows.length === 0 && empty}
      <div role="list" aria-label="Mapper og filer">
        <Virtualizer
          ref={list}
          scrollRef={scroller}
          data={lines}
          itemSize={lineHeight}
          bufferSize={lineHeight}
          keepMounted={kept.map(place => Math.floor(place / perLine))}
          onScroll={askForMore}
        >
          {line => (
            <div key={line[0]!.id} className={styles.line} style={{ height: lineHeight }}>
              {line.map(row => (
                <div key={row.id} role="listitem" className={styles.place}>
                  {row.file
                    ? <FileTile file={row.file} isTabStop={row.id === tabStop} today={today} />
                    : <FolderTile folder={row.folder} />}
                </div>
              ))}
            </div>
          )}
        </Virtualizer>
      </div>
      {rows.length > 0 && <ErrorLine inset text={error} />}
    </ScrollArea>
  )
}

function linesOf(rows: readonly ListRow[], perLine: number): ListRow[][] {
  return Array.from({ length: Math.ceil(rows.length / perLine) }, (_, line) =>
    rows.slice(line * perLine, (line + 1) * perLine))
}

function useTilesPerLine(scroller: RefObject<HTMLElement | null>): number {
  const [count, setCount] = useState(1)
  useLayoutEffect(() => {
    const element = scroller.current
    if (!element) return
    const measure = () => setCount(Math.max(1, Math.floor((element.clientWidth - 24) / tileWidth)))
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [scroller])
  return count
}

const FileTile = memo(function FileTile({ file, isTabStop, today }: { file: DriveFile; isTabStop: boolean; today: Date }) {
  renderProbe('FileTile')
  const { file_id: fileId, favorite } = file
  const { driveSelection } = useStores()
  const selected = useStore(driveSelection, state => isSelected(state, fileId))
  const renaming = useStore(driveSelection, state => (state.renaming?.id === fileId ? state.renaming : null))
  const press = useFilePress(fileId)
  const name = driveFileName(file)
  return (
    <div
      className={classes(styles.tile, selected && styles.selected)}
      data-file={fileId}
      {...rightClickProps(press.openMenu)}
    >
      <FilePress className={styles.press} {...{ name, selected, isTabStop, press }} />
      <span className={styles.picture}>
        <FileThumb file={file} size={132} radius={8} />
        {favorite && <span className={styles.star}><Icon name="star-filled" size={14} /></span>}
      </span>
      {renaming
        ? <RenameField row={renaming} name={name} />
        : <Text as="div" lines={2} size="secondary" className={styles.name}>{name}</Text>}
      <Text as="div" size="meta" tone="muted" lines={1}>{formatDayLabel(file.updated_at, today)}</Text>
    </div>
  )
})

const FolderTile = memo(function FolderTile({ folder }: { folder: DriveFolder }) {
  const { driveSelection, driveWorkspace } = useStores()
  const { folder_id: folderId, name } = folder
  const renaming = useStore(driveSelection, state => (state.renaming?.id === folderId ? state.renaming : null))
  const { runFolderVerb, show } = driveWorkspace.getState()
  const isLocked = isE2eeDriveItem(folder)
  return (
    <div className={styles.tile} {...rightClickProps(at => show({ kind: 'folderMenu', at, folder }))}>
      <Pressable
        className={styles.press}
        aria-label={`${isLocked ? 'Låst mappe' : 'Åpne mappen'} ${name}`}
        onPress={() => void runFolderVerb('open', folder)}
      />
      <span className={classes(styles.picture, styles.folder)}><Icon name={isLocked ? 'lock' : 'folder'} size={40} /></span>
      {renaming
        ? <RenameField row={renaming} name={name} />
        : <Text as="div" lines={2} size="secondary" weight="600" className={styles.name}>{name}</Text>}
    </div>
  )
})
