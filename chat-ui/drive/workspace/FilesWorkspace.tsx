/*
 * Lays out the file manager and connects its parts: the sidebar, the listing or a first-room
 * prompt, the inspector when there is room, and the overlays. One runVerb is made at the top and
 * handed down, while the rest of the state is read from the stores. The listing shows either one
 * room or a view across rooms; useView() being null means a room, and that decides about drops,
 * retries and live updates. Keys reach whichever layout is mounted through a shared ListHandle
 * ref.
 */
import { useEffect, useRef } from 'react'
import { useStore } from 'zustand'
import type { PickedFile } from '../../../chat-core/api/types.ts'
import { hasDriveFilters } from '../../../chat-core/drive/sorting.ts'
import { watchSpaceChanges } from '../../../chat-core/drive/spaceChanges.ts'
import { currentFolderId, selectedSpace } from '../../../chat-core/drive/state.ts'
import { mayHaveThumbnail } from '../../../chat-core/drive/thumbnails.ts'
import { EmptyText, ErrorLine, PrimaryPillButton, Text } from '../../kit/index.ts'
import { useDrive, useStores } from '../../stores.tsx'
import type { FilesDialog } from '../FilesScreen.tsx'
import { RoomsError } from '../RoomsError.tsx'
import { DropOverlay } from './DropOverlay.tsx'
import { emptyListText } from './emptyListText.ts'
import { FileGrid } from './FileGrid.tsx'
import { FilesNoticeToast } from './FilesNoticeToast.tsx'
import { FileTable, FileTableHead } from './FileTable.tsx'
import { Inspector } from './Inspector.tsx'
import type { ListHandle } from './listRows.ts'
import { SelectionBar } from './SelectionBar.tsx'
import { useSelectedFiles, useShownList, useView } from './shownList.ts'
import { Sidebar } from './Sidebar.tsx'
import { useFileDrop } from './useFileDrop.ts'
import { useFileVerb, type RunFileVerb } from './useFileVerb.ts'
import { useWorkspaceKeys } from './useWorkspaceKeys.ts'
import styles from './workspace.module.css'
import { WorkspaceHeader } from './WorkspaceHeader.tsx'
import { WorkspaceOverlays } from './WorkspaceOverlays.tsx'

type FilesWorkspaceProps = {
  /** There is room for the inspector. */
  inspector: boolean
  onDialog: (dialog: FilesDialog) => void
}

/** Files as a file manager: places, a list with keys and the pointer, and what is known of the selection. */
export function FilesWorkspace({ inspector, onDialog }: FilesWorkspaceProps) {
  const runVerb = useFileVerb()
  // Only the number of rooms matters here, so a change inside a room doesn't render the whole
  // workspace again.
  const hasRooms = useDrive(state => state.spaces.length > 0)
  useRoomNews()
  useViewEnd()
  return (
    <div className={styles.workspace}>
      <Sidebar onDialog={onDialog} />
      <div className={styles.main}>{hasRooms ? <Listing runVerb={runVerb} onDialog={onDialog} /> : <NoRooms />}</div>
      {inspector && <Inspector runVerb={runVerb} />}
      <WorkspaceOverlays runVerb={runVerb} />
    </div>
  )
}

function Listing({ runVerb, onDialog }: { runVerb: RunFileVerb; onDialog: (dialog: FilesDialog) => void }) {
  const { drive, driveUploads, driveWorkspace } = useStores()
  // FileTable and FileGrid take the same ref, so the keys work without knowing which of them is
  // mounted.
  const list = useRef<ListHandle>(null)
  useWorkspaceKeys(list, runVerb)

  const hasPictures = useShownList(({ files }) => files.some(mayHaveThumbnail))
  const chosenLayout = useStore(driveWorkspace, state => state.layout)
  // Without a file that may have a picture the list is used whatever was chosen. The choice itself
  // stays in the store, so a grid comes back when such files do. The header then gets null as its
  // layout.
  const layout = hasPictures ? chosenLayout : 'list'

  const isInRoom = useView() === null
  const hasOverlay = useStore(driveWorkspace, state => state.overlay !== null)
  // A dropped file needs one definite place to go: a chosen room, outside the trash, not a view
  // across rooms, and with no overlay open.
  const takesFiles = useDrive(state => state.spaceId !== null && !state.trashed) && isInRoom && !hasOverlay
  // The name told while dragging: the innermost folder of the path, else the room, else a general
  // word. In Budget under Finance it is "Budget".
  const target = useDrive(state => state.path.at(-1)?.name ?? selectedSpace(state)?.name ?? 'rommet')
  const upload = (files: PickedFile[]) => {
    // Read when the files arrive and not at render, so they go to the folder open at that moment.
    // With no room chosen nothing is uploaded.
    const { spaceId, path } = drive.getState()
    if (spaceId) driveUploads.getState().add(files, { spaceId, folderId: currentFolderId({ path }) })
  }
  const { area, isDragging, refused } = useFileDrop({ accepts: takesFiles, onFiles: upload })

  const empty = <EmptyList />
  return (
    <div className={styles.listing} {...area}>
      <WorkspaceHeader layout={hasPictures ? layout : null} onUpload={upload} onDialog={onDialog} />
      <RoomsError />
      <Above isList={layout === 'list'} runVerb={runVerb} />
      {layout === 'list'
        ? <FileTable ref={list} runVerb={runVerb} empty={empty} />
        : <FileGrid ref={list} empty={empty} />}
      <DropOverlay isDragging={isDragging} refused={refused} target={target} />
      <FilesNoticeToast />
    </div>
  )
}

/**
 * The headings of the list give way to what can be done with a selection. Its room is always there: nothing may move
 * under a double click.
 */
function Above({ isList, runVerb }: { isList: boolean; runVerb: RunFileVerb }) {
  // With nothing selected in the grid the div stays, but empty: the headings belong to the list
  // alone.
  const files = useSelectedFiles()
  return (
    <div className={styles.above}>
      {files.length > 0 ? <SelectionBar files={files} runVerb={runVerb} /> : isList && <FileTableHead />}
    </div>
  )
}

function EmptyList() {
  const { drive, driveSort, driveViews } = useStores()
  const isFiltered = useStore(driveSort, state => hasDriveFilters(state.filters))
  const error = useShownList(list => list.error)
  // Only the first load counts as loading. A refresh of a list that has already loaded keeps its
  // empty text.
  const isLoading = useShownList(list => list.loading && !list.loaded)
  const areRoomsLoading = useDrive(state => state.loadingSpaces)
  const haveRoomsFailed = useDrive(state => state.spacesError !== null)
  const isInRoom = useView() === null
  const trashed = useDrive(state => state.trashed)
  const roomQuery = useDrive(state => state.query)
  const view = useStore(driveViews, state => state.view)
  const viewQuery = useStore(driveViews, state => state.query)
  // RoomsError already stands above the list in Listing, so a room's own error would come on top
  // of the one about the rooms.
  if (error && isInRoom && haveRoomsFailed) return null
  if (error) {
    // The retry goes to the store the failed list came from: drive for a room, driveViews for a
    // view across rooms.
    const retry = () => void (isInRoom ? drive : driveViews).getState().refresh()
    return <ErrorLine inset text={error} onRetry={retry} />
  }
  return <EmptyText text={emptyListText({ view, viewQuery, trashed, roomQuery, isFiltered })} loading={isLoading || areRoomsLoading} />
}

function NoRooms() {
  const { drive } = useStores()
  const isLoaded = useDrive(state => state.spacesLoaded && !state.loadingSpaces)
  const hasFailed = useDrive(state => state.spacesError !== null)
  const busy = useDrive(state => state.busy)
  // Comes before the check for failure, so a new attempt after an error shows as loading while it
  // runs.
  if (!isLoaded) return <EmptyText text="" loading />
  // Somebody whose rooms didn't come may have ten of them.
  if (hasFailed) return <RoomsError />
  return (
    <div className={styles.first}>
      <Text as="h2" size="sectionTitle">Opprett ditt første filrom</Text>
      <Text as="p" size="secondary" tone="muted">Et personlig rom er ditt eget og følger deg mellom firmaene.</Text>
      <PrimaryPillButton
        label="Opprett personlig rom"
        busy={busy}
        onPress={() => void drive.getState().createSpace({ name: 'Personlig', kind: 'personal' })}
      />
    </div>
  )
}

/** What others do in the room shows by itself. */
function useRoomNews(): void {
  const stores = useStores()
  const spaceId = useDrive(state => state.spaceId)
  const isInRoom = useView() === null
  useEffect(() => {
    if (!spaceId || !isInRoom) return
    // What the watch returns becomes the effect's cleanup, which React runs before watching
    // another room, on entering a view and on unmounting.
    return watchSpaceChanges(stores, spaceId, () => void stores.drive.getState().renew())
  }, [stores, spaceId, isInRoom])
}

/** Other forms of Files know no lists across rooms. */
function useViewEnd(): void {
  const { driveViews } = useStores()
  // The effect does nothing on mounting; the inner function is the cleanup, so the view is closed
  // when the workspace goes away.
  useEffect(() => () => driveViews.getState().close(), [driveViews])
}
