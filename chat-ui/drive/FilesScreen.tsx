import { useCallback, useEffect, useEffectEvent, useState } from 'react'
import { lastChange } from '../../chat-core/drive/batchUpload.ts'
import { hasPermission } from '../../chat-core/drive/spaces.ts'
import { selectedSpace } from '../../chat-core/drive/state.ts'
import { ListScreen, PromptDialog, useWindowSize } from '../kit/index.ts'
import { usePickFiles } from '../pickFiles.ts'
import { useRecovery, useReload } from '../shell/reload.ts'
import { useDrive, useShell, useStores } from '../stores.tsx'
import { useReadHere } from '../useToldHere.ts'
import { DocumentScreen } from './DocumentScreen.tsx'
import { FilesList } from './FilesList.tsx'
import { filesLayoutFor } from './layout.ts'
import { NewRoomDialog } from './NewRoomDialog.tsx'
import { RoomSearch } from './RoomSearch.tsx'
import { RoomSettingsDialog } from './RoomSettingsDialog.tsx'
import { FilesWorkspace } from './workspace/FilesWorkspace.tsx'

export type FilesDialog = 'folder' | 'room' | 'settings'

/** The person's files: one open document, or the rooms and folders that lead to it. */
export function FilesScreen() {
  const layout = filesLayoutFor(useWindowSize().width)
  const hasDocument = useDrive(state => state.activeId !== null)
  const { drive } = useStores()
  const [dialog, setDialog] = useState<FilesDialog | null>(null)
  const space = useDrive(selectedSpace)
  const close = () => setDialog(null)
  // What is typed in a dialog is meant for the room, and the account, in which it was opened.
  const spaceId = useDrive(state => state.spaceId)
  const [room, setRoom] = useState(spaceId)
  if (room !== spaceId) {
    setRoom(spaceId)
    if (room) close()
  }
  const open = useCallback((next: FilesDialog) => {
    // What went wrong before has nothing to do with it.
    drive.getState().dismissError()
    setDialog(next)
  }, [drive])
  useReadHere(lastChange.place)
  useRooms()
  useMenuCommands(open)
  useLeaving()
  return (
    <ListScreen
      isCovered={hasDocument}
      list={
        <RoomSearch>
          {layout.workspace
            ? <FilesWorkspace inspector={layout.inspector} onDialog={open} />
            : <FilesList onDialog={open} />}
        </RoomSearch>
      }
    >
      {hasDocument && <DocumentScreen />}
      {dialog === 'folder' && <NewFolderDialog onClose={close} />}
      {dialog === 'room' && <NewRoomDialog onClose={close} />}
      {dialog === 'settings' && space && hasPermission(space, 'share') && <RoomSettingsDialog space={space} onClose={close} />}
    </ListScreen>
  )
}

/** Whoever comes back to Files begins without a selection. */
function useLeaving(): void {
  const { driveSelection } = useStores()
  useEffect(() => () => driveSelection.getState().clear(), [driveSelection])
}

function NewFolderDialog({ onClose }: { onClose: () => void }) {
  const { drive } = useStores()
  const busy = useDrive(state => state.busy)
  const error = useDrive(state => state.actionError)
  return (
    <PromptDialog
      title="Ny mappe"
      label="Navn"
      confirm="Opprett"
      busy={busy}
      error={error}
      onSubmit={async name => {
        if (await drive.getState().createFolder(name)) onClose()
      }}
      onClose={onClose}
    />
  )
}

/** Whoever comes back finds what has changed meanwhile. */
function useRooms(): void {
  const { drive, driveViews } = useStores()
  useReload(() => Promise.all([drive.getState().refreshSpaces(), drive.getState().refresh()]))
  useRecovery(
    () => drive.getState().spacesError !== null || drive.getState().error !== null,
    () => Promise.all([drive.getState().refreshSpaces(), drive.getState().renew()]),
  )
  useRecovery(() => driveViews.getState().error !== null, () => driveViews.getState().renew())
  const mustAsk = useDrive(state => !state.spacesLoaded && !state.loadingSpaces)
  useEffect(() => {
    if (mustAsk) void drive.getState().refreshSpaces()
  }, [drive, mustAsk])
  useEffect(() => {
    const { loaded, refresh, refreshSpaces } = drive.getState()
    void refreshSpaces()
    if (loaded) void refresh()
  }, [drive])
}

/** Acts on the words of the desktop's menu, also on the one that led here. */
function useMenuCommands(show: (dialog: FilesDialog) => void): void {
  const { drive, driveMenu, driveViews } = useStores()
  const command = useShell(state => state.desktopCommand)
  const pickFiles = usePickFiles()
  const act = useEffectEvent(async () => {
    const action = driveMenu.take(command)
    const { closeFile, trashed, upload, uploadFiles } = drive.getState()
    if (!action || action === 'open' || !selectedSpace(drive.getState()) || trashed) return
    // A second batch would be refused after the person has chosen its files.
    if (action === 'upload' && upload) return
    closeFile()
    // What is new goes into the room, so that is what the person has to see.
    driveViews.getState().close()
    if (action === 'folder') return show('folder')
    const files = await pickFiles()
    if (files.length > 0) await uploadFiles(files)
  })
  useEffect(() => void act(), [command])
}
