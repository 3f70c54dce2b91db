import { createStore, type StoreApi } from 'zustand/vanilla'
import type { DriveFile, DriveFilters, DriveFolder, DriveFolderDetail } from '../api/driveRecords.ts'
import { onAccountChange, sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { createDocumentSaver, type SaveDocument } from '../documents/saving.ts'
import { downloadFiles, moveFiles, renameDriveFolder, renameFile, restoreFiles, trashFiles } from './bulk.ts'
import { isE2eeDriveItem } from './files.ts'
import { buildFileLink } from './links.ts'
import type { DriveLists } from './records.ts'
import type { DriveSelectionStore, Renaming } from './selection.ts'
import { currentFolderId } from './state.ts'
import { bulkResultText, countDocuments, fileActionsFor, type FileVerb, type FolderVerb } from './verbs.ts'

type Point = { x: number; y: number }

/** What lies over the list. One at a time. */
export type WorkspaceOverlay =
  | { kind: 'fileMenu'; at: Point; fileIds: readonly string[] }
  | { kind: 'folderMenu'; at: Point; folder: DriveFolder }
  | { kind: 'moveFiles'; fileIds: readonly string[] }
  | { kind: 'moveFolder'; folder: DriveFolder }
  /** `counts` is null until the server has counted what lies in the folder. */
  | { kind: 'trashFolder'; folder: DriveFolder; counts: DriveFolderDetail | null }
  | { kind: 'share'; fileIds: readonly string[] }
  | { kind: 'grant'; file: DriveFile }
  | { kind: 'preview'; fileId: string }
  /** Asks what the list is to be narrowed to. */
  | { kind: 'filter'; by: keyof DriveFilters }

/** Says at the bottom of the list what has happened. A new one takes the place of the old. */
export type FilesNotice = {
  text: string
  undo?: () => void
  /** It stays until the work has ended. */
  isRunning?: boolean
}

/** What the window around the list can do. */
export type WorkspaceSurface = {
  copyText?: (text: string) => Promise<void>
  /** The inspector stands beside the list. */
  hasInspector: boolean
}

export type DriveWorkspaceState = {
  /** Stays for the run of the app. */
  layout: 'list' | 'grid'
  overlay: WorkspaceOverlay | null
  notice: FilesNotice | null
  /** Grows whenever somebody asks the inspector for the versions. */
  versionsAsked: number

  setLayout(layout: 'list' | 'grid'): void
  show(overlay: WorkspaceOverlay): void
  close(): void
  notify(notice: FilesNotice): void
  dismissNotice(): void

  runFileVerb(verb: FileVerb, fileIds: readonly string[], surface: WorkspaceSurface): Promise<void>
  runFolderVerb(verb: FolderVerb, folder: DriveFolder): Promise<void>
  /** After a failure the field comes back with what was typed. */
  rename(row: Required<Renaming>): Promise<void>
  /** Null is the room's root. */
  moveFilesTo(fileIds: readonly string[], folderId: string | null): Promise<void>
  moveFolderTo(folder: DriveFolder, folderId: string | null): Promise<void>
  trashFolder(folder: DriveFolder): Promise<void>
  /** Documents were dragged onto a folder of the list. */
  dropOnFolder(fileIds: readonly string[], folder: DriveFolder): Promise<void>
  searchEverywhere(text: string): void
}
export type DriveWorkspaceStore = StoreApi<DriveWorkspaceState>

type Stores = DriveLists & { driveSelection: DriveSelectionStore; saveDocument?: SaveDocument }

/** The list that the workspace shows: that of the room, or one across rooms. */
export const shownList = ({ drive, driveViews }: DriveLists) =>
  driveViews.getState().view ? driveViews.getState() : drive.getState()

/** What can be done with documents of the list that is shown. */
export function offeredVerbs(stores: DriveLists, files: readonly DriveFile[], canCopy: boolean): FileVerb[] {
  const { spaceId, trashed } = stores.drive.getState()
  const verbs = fileActionsFor(files, { trashed: trashed && !stores.driveViews.getState().view, canCopy })
  // The folders to choose from are those of the selected room.
  const canMove = files.every(file => file.space_id === spaceId)
  return canMove ? verbs : verbs.filter(verb => verb !== 'move')
}

/** Carries out what the person asks of the documents and folders in a list, and says what came of it. */
export function createDriveWorkspaceStore(chat: ChatStore, stores: Stores): DriveWorkspaceStore {
  const { drive, driveViews, driveSelection, saveDocument = createDocumentSaver() } = stores
  const world = { chat, drive, driveViews, saveDocument }

  const store = createStore<DriveWorkspaceState>()((set, get) => {
    const notify = (text: string, undo?: () => void) => set({ notice: { text, undo } })
    /** Documents on their way to the disk. A second press doesn't bring them twice. */
    const saving = new Set<string>()
    const select = (fileIds: readonly string[]) => driveSelection.getState().set(fileIds)
    const listed = (fileIds: readonly string[]) => {
      const wanted = new Set(fileIds)
      return shownList(stores).files.filter(file => wanted.has(file.file_id))
    }
    /** A list across rooms still holds what was moved, and what came back. */
    const refreshView = () => void driveViews.getState().renew()

    /** Lets go of documents that are about to leave the list. Arrow keys then go on from where they were. */
    function letGo(fileIds: readonly string[]): () => void {
      const order = shownList(stores).files.map(file => file.file_id)
      const leaving = new Set(fileIds)
      const before = order[order.findIndex(id => leaving.has(id)) - 1] ?? null
      return () => {
        const { clear, renaming, selected } = driveSelection.getState()
        // The person has gone on to others, and may be typing a new name there.
        if (renaming || selected.some(id => !leaving.has(id))) return
        clear()
        driveSelection.setState({ anchor: before })
      }
    }

    async function trash(fileIds: readonly string[]): Promise<void> {
      const clear = letGo(fileIds)
      const { done, files } = await trashFiles(world, fileIds)
      if (done === 0) return
      clear()
      notify(bulkResultText('trash', done), () => void restoreFiles(world, files).then(refreshView))
    }

    async function download(fileIds: readonly string[]): Promise<void> {
      const wanted = fileIds.filter(id => !saving.has(id))
      if (wanted.length === 0) return
      const isCurrent = sameAccount(chat.getState)
      const running = { text: `Laster ned ${countDocuments(wanted.length)} …`, isRunning: true }
      if (wanted.length > 1) set({ notice: running })
      for (const id of wanted) saving.add(id)
      const saved = await downloadFiles(world, wanted)
      for (const id of wanted) saving.delete(id)
      if (!isCurrent()) return
      if (saved > 0) notify(bulkResultText('download', saved))
      else if (get().notice === running) set({ notice: null })
    }

    async function restore(fileIds: readonly string[]): Promise<void> {
      const clear = letGo(fileIds)
      const { done } = await restoreFiles(world, listed(fileIds))
      if (done === 0) return
      clear()
      notify(bulkResultText('restore', done))
    }

    async function toggleFavorites(fileIds: readonly string[]): Promise<void> {
      const files = listed(fileIds)
      const isRemoving = files.every(file => file.favorite)
      const changed = files.filter(file => Boolean(file.favorite) === isRemoving)
      const results = await Promise.all(changed.map(file => driveViews.getState().toggleFavorite(file.file_id)))
      const done = results.filter(Boolean).length
      if (done === 0) return
      if (!isRemoving) notify(bulkResultText('favorite', done))
      else notify(done === 1 ? 'Favoritt fjernet' : `${done} favoritter fjernet`)
    }

    async function copyLink(fileId: string, copyText: WorkspaceSurface['copyText']): Promise<void> {
      const { session } = chat.getState()
      if (!copyText || !session?.baseUrl) return
      const isCopied = await copyText(buildFileLink(fileId, session.baseUrl)).then(() => true, () => false)
      notify(isCopied
        ? 'Lenken er kopiert. Mottakeren må ha tilgang og Zelto Chat.'
        : 'Kunne ikke kopiere lenken.')
    }

    async function confirmTrashing(folder: DriveFolder): Promise<void> {
      set({ overlay: { kind: 'trashFolder', folder, counts: null } })
      const counts = await driveViews.getState().folderDetail(folder.folder_id)
      const { overlay } = get()
      if (overlay?.kind === 'trashFolder' && overlay.folder === folder) set({ overlay: { ...overlay, counts } })
    }

    async function restoreFolder(folder: DriveFolder): Promise<void> {
      const answer = await driveViews.getState().restoreFolder(folder)
      if (answer) notify(`Mappen «${folder.name}» og ${countDocuments(answer.file_count ?? 0)} gjenopprettet`)
    }

    return {
      layout: 'list',
      overlay: null,
      notice: null,
      versionsAsked: 0,

      setLayout: layout => set({ layout }),
      show: overlay => set({ overlay }),
      close: () => set({ overlay: null }),
      notify: notice => set({ notice }),
      dismissNotice: () => set({ notice: null }),

      async runFileVerb(verb, fileIds, { copyText, hasInspector }) {
        const [first] = fileIds
        if (!first) return
        switch (verb) {
          case 'open':
            return drive.getState().openFile(first)
          case 'preview':
            select(fileIds)
            return set({ overlay: { kind: 'preview', fileId: first } })
          case 'download':
            return download(fileIds)
          case 'share':
            return set({ overlay: { kind: 'share', fileIds } })
          case 'grant': {
            const [file] = listed([first])
            if (!file) return
            select(fileIds)
            return set({ overlay: { kind: 'grant', file } })
          }
          case 'link':
            return copyLink(first, copyText)
          case 'move':
            return set({ overlay: { kind: 'moveFiles', fileIds } })
          case 'rename':
            select(fileIds)
            return driveSelection.getState().startRename({ kind: 'file', id: first })
          case 'favorite':
            return toggleFavorites(fileIds)
          case 'versions':
            select(fileIds)
            if (!hasInspector) return drive.getState().openFile(first)
            return set(state => ({ versionsAsked: state.versionsAsked + 1 }))
          case 'trash':
            return trash(fileIds)
          case 'restore':
            return restore(fileIds)
        }
      },

      async runFolderVerb(verb, folder) {
        switch (verb) {
          case 'open':
            driveSelection.getState().clear()
            if (isE2eeDriveItem(folder)) return notify('Låst mappe. Den åpnes i Zelto på nett med passnøkkelen din.')
            return drive.getState().openFolder(folder)
          case 'rename':
            return driveSelection.getState().startRename({ kind: 'folder', id: folder.folder_id })
          case 'move':
            return set({ overlay: { kind: 'moveFolder', folder } })
          case 'trash':
            return confirmTrashing(folder)
          case 'restore':
            return restoreFolder(folder)
        }
      },

      async rename(row) {
        const { kind, id, text } = row
        const isListed = () => {
          const { files, folders } = shownList(stores)
          return kind === 'file' ? files.some(file => file.file_id === id) : folders.some(one => one.folder_id === id)
        }
        const isRenamed = await (kind === 'file' ? renameFile : renameDriveFolder)(world, id, text)
        if (isRenamed || !isListed() || driveSelection.getState().renaming) return
        driveSelection.getState().startRename(row)
      },

      async moveFilesTo(fileIds, folderId) {
        set({ overlay: null })
        const clear = letGo(fileIds)
        const { done } = await moveFiles(world, fileIds, folderId)
        if (done === 0) return
        clear()
        notify(bulkResultText('move', done))
        refreshView()
      },

      async moveFolderTo(folder, folderId) {
        set({ overlay: null })
        if (await driveViews.getState().moveFolder(folder, folderId)) notify(`Mappen «${folder.name}» flyttet`)
      },

      async trashFolder(folder) {
        set({ overlay: null })
        const answer = await driveViews.getState().trashFolder(folder)
        if (!answer) return
        const { folder: trashed = folder, file_count: count = 0 } = answer
        notify(`Mappen «${folder.name}» og ${countDocuments(count)} lagt i papirkurven`, () =>
          void driveViews.getState().restoreFolder(trashed))
      },

      async dropOnFolder(fileIds, folder) {
        if (isE2eeDriveItem(folder)) return notify('Filer kan ikke flyttes inn i en låst mappe herfra.')
        await get().moveFilesTo(fileIds, folder.folder_id)
      },

      searchEverywhere(text) {
        driveSelection.getState().clear()
        // The rules for trash and restore are those of the list that is shown.
        drive.getState().setTrashed(false)
        driveViews.getState().search(text)
      },
    }
  })

  /** Where the person is. Elsewhere, neither the selection nor what lies over it means anything, nor what failed here. */
  const place = () => {
    const { spaceId, path, trashed, query } = drive.getState()
    const { view, query: viewQuery } = driveViews.getState()
    return [spaceId, currentFolderId({ path }), trashed, query, view, viewQuery].join('|')
  }
  let lastPlace = place()
  let lastFiles = shownList(stores).files

  function follow(): void {
    const here = place()
    const { files } = shownList(stores)
    if (here !== lastPlace) {
      lastPlace = here
      driveSelection.getState().clear()
      drive.getState().dismissError()
      // What was typed in the search a moment ago must not take away a filter that the person is choosing.
      if (store.getState().overlay?.kind !== 'filter') store.setState({ overlay: null })
    }
    if (files === lastFiles) return
    lastFiles = files
    driveSelection.getState().prune(files.map(file => file.file_id))
  }
  drive.subscribe(follow)
  driveViews.subscribe(follow)
  store.subscribe(({ overlay }, before) => {
    if (overlay && !before.overlay) drive.getState().dismissError()
  })
  driveSelection.subscribe(({ selected }) => {
    const { overlay } = store.getState()
    if (overlay?.kind === 'preview' && !selected.includes(overlay.fileId)) store.setState({ overlay: null })
  })
  onAccountChange(chat, () => store.setState({ overlay: null, notice: null }))
  return store
}
