/*
 * Draws the header above the file list, and lets the open view decide which parts appear. Without
 * a view the person is in a room or its trash, and gets the actions, the breadcrumb, the filters
 * and the search across rooms; with a view most of this is gone, though the search view keeps the
 * filters. Search and SearchEverywhere work on the same text through useRoomSearch, and both hand
 * it to the workspace store to search all rooms. Uploads and dialogs are passed up to the owner.
 */
import { useState } from 'react'
import { useStore } from 'zustand'
import type { PickedFile } from '../../../chat-core/api/types.ts'
import { hasPermission, spaceKindLabel } from '../../../chat-core/drive/spaces.ts'
import { selectedSpace } from '../../../chat-core/drive/state.ts'
import { hasActiveUploads } from '../../../chat-core/drive/uploadQueue.ts'
import { driveViewLabels, SHORTEST_DRIVE_QUERY } from '../../../chat-core/drive/views.ts'
import { IconButton, PillButton, PrimaryPillButton, SearchField, Text, TextButton } from '../../kit/index.ts'
import { usePickFiles } from '../../pickFiles.ts'
import { useDrive, useStores } from '../../stores.tsx'
import { DriveBreadcrumb } from '../DriveBreadcrumb.tsx'
import type { FilesDialog } from '../FilesScreen.tsx'
import { useRoomSearch } from '../RoomSearch.tsx'
import { FilterBar } from './FilterBar.tsx'
import styles from './header.module.css'
import { useView } from './shownList.ts'

type WorkspaceHeaderProps = {
  /** Null where there is nothing to draw as pictures. */
  layout: 'list' | 'grid' | null
  /**
   * Called with at least one file; an empty pick stops in Actions.
   */
  onUpload: (files: PickedFile[]) => void
  onDialog: (dialog: FilesDialog) => void
}

/** Where the person is, what can be done there, and what narrows the list. */
export function WorkspaceHeader({ layout, onUpload, onDialog }: WorkspaceHeaderProps) {
  // A missing view stands for a room or the trash, which is why the tests below ask for its
  // absence.
  const view = useView()
  return (
    <header className={styles.header}>
      <div className={styles.line}>
        <Title />
        {!view && <Actions onUpload={onUpload} onDialog={onDialog} />}
      </div>
      {!view && <DriveBreadcrumb />}
      <div className={styles.line}>
        <Search />
        {layout && <LayoutToggle layout={layout} />}
        {!view && <RefreshButton />}
      </div>
      {!view && <SearchEverywhere />}
      {(!view || view === 'search') && <FilterBar />}
    </header>
  )
}

function Title() {
  const view = useView()
  const space = useDrive(selectedSpace)
  const trashed = useDrive(state => state.trashed)
  // The view comes first, then the trash, then the room, in the same order of rank as the marking
  // in the sidebar. "Filer" is for when no room is selected.
  const title = view ? driveViewLabels[view] : trashed ? 'Papirkurv' : (space?.name ?? 'Filer')
  // In the trash this still tells the kind of the selected room, because only the view and the
  // room are looked at. With neither, it is null and the line is left out.
  const about = view
    ? view === 'search' ? 'Tittel og filnavn i alle rom du kan lese' : 'Fra alle rom du kan lese'
    : space && spaceKindLabel(space)
  return (
    <div className={styles.title}>
      <Text as="h2" size="sectionTitle" lines={1}>{title}</Text>
      {about && <Text as="p" size="meta" tone="muted" lines={1}>{about}</Text>}
    </div>
  )
}

/**
 * Is not drawn in a view across rooms, since a new folder, the settings and an upload all need one
 * room to apply to.
 */
function Actions({ onUpload, onDialog }: Omit<WorkspaceHeaderProps, 'layout'>) {
  const { driveUploads } = useStores()
  // No room or an open trash blocks all the buttons. A busy drive blocks only the folder and the
  // settings, so files can still be added to the queue meanwhile.
  const isReadOnly = useDrive(state => !state.spaceId || state.trashed)
  const busy = useDrive(state => state.busy)
  // The settings button needs the 'share' permission on the room, and is left out, not just
  // disabled, without it.
  const hasSettings = useDrive(state => {
    const space = selectedSpace(state)
    return space !== null && hasPermission(space, 'share')
  })
  // Uploads that are being cancelled are taken out first. Otherwise the button would look busy
  // because of a file that the person has already given up.
  const isUploading = useStore(driveUploads, state => hasActiveUploads(state.items.filter(item => !item.isCancelling)))
  const pickFiles = usePickFiles()
  const upload = async () => {
    const files = await pickFiles()
    // Picking nothing gives an empty list, and then no upload is started.
    if (files.length > 0) onUpload(files)
  }
  return (
    <>
      <PillButton icon="folder" label="Ny mappe" disabled={isReadOnly || busy} onPress={() => onDialog('folder')} />
      {hasSettings && (
        <PillButton label="Rominnstillinger" disabled={isReadOnly || busy} onPress={() => onDialog('settings')} />
      )}
      <PrimaryPillButton label="Last opp" busy={isUploading} disabled={isReadOnly} onPress={() => void upload()} />
    </>
  )
}

function Search() {
  const { driveWorkspace } = useStores()
  const view = useView()
  // Typing updates the text that SearchEverywhere reads through the same hook, so its link appears
  // and changes along with the field.
  const { text, setText } = useRoomSearch()
  // Typing works in a room and in the search view. In the other views the field is disabled, and
  // the placeholder says why.
  const isPossible = !view || view === 'search'
  const placeholder = !view
    ? 'Søk etter navn eller filnavn i dette rommet'
    : view === 'search' ? 'Søk i alle rom' : `Søk i ${driveViewLabels[view].toLowerCase()} er ikke støttet ennå`
  return (
    <form
      className={styles.search}
      onSubmit={event => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault()
        // Spaces at the ends don't count towards the shortest length, but the text is passed on as
        // it was typed. A query that is too short does nothing on Enter.
        if (text.trim().length >= SHORTEST_DRIVE_QUERY) driveWorkspace.getState().searchEverywhere(text)
      }}
    >
      <SearchField
        placeholder={placeholder}
        aria-label={view === 'search' ? 'Søk i alle rom' : 'Søk i rommet'}
        disabled={!isPossible}
        value={text}
        onChange={setText}
      />
    </form>
  )
}

function SearchEverywhere() {
  const { driveWorkspace } = useStores()
  const { text } = useRoomSearch()
  // Trimmed for the length test and the label only; a press sends the text as typed, just as Enter
  // does.
  const wanted = text.trim()
  // The same limit as in the form, so the link is offered exactly when Enter would work too.
  if (wanted.length < SHORTEST_DRIVE_QUERY) return null
  return (
    <TextButton
      className={styles.link}
      aria-label={`Søk i alle rom etter ${wanted}`}
      onPress={() => driveWorkspace.getState().searchEverywhere(text)}
    >
      Søk i alle rom etter «{wanted}» ↩
    </TextButton>
  )
}

function LayoutToggle({ layout }: { layout: 'list' | 'grid' }) {
  const { driveWorkspace } = useStores()
  // Read without subscribing, as it is an action. The layout itself comes in as a prop.
  const { setLayout } = driveWorkspace.getState()
  return (
    <div className={styles.layouts} role="group" aria-label="Visning">
      <IconButton
        icon="menu" label="Vis som liste" size={34} selected={layout === 'list'} onPress={() => setLayout('list')}
      />
      <IconButton
        icon="grid" label="Vis som rutenett" size={34} selected={layout === 'grid'} onPress={() => setLayout('grid')}
      />
    </div>
  )
}

/** For servers that don't tell by themselves what has changed. */
function RefreshButton() {
  const { drive, driveSupport } = useStores()
  // Only an explicit true hides the button. While the support is unknown, it is shown.
  const tells = useStore(driveSupport, state => state.changes === true)
  const [isRefreshing, setRefreshing] = useState(false)
  if (tells) return null
  const refresh = async () => {
    setRefreshing(true)
    // The rooms and the current list are fetched side by side, with the button disabled meanwhile.
    await Promise.all([drive.getState().refreshSpaces(), drive.getState().refresh()])
    setRefreshing(false)
  }
  return <PillButton icon="refresh" label="Oppdater" disabled={isRefreshing} onPress={() => void refresh()} />
}
