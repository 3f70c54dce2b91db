/*
 * Keeps the lists that span rooms in one store: it fetches the chosen view, holds its rows beside
 * the cursor for the next page, and adds actions on single documents and folders. Refreshing and
 * renewing replace the rows, while loading more appends to them. All reads share a request counter
 * and an account check, so that a late answer falls away. Changes to a document go through the
 * shared record helpers, and a subscription carries the drive store's open document back into the
 * rows here.
 */
import { createStore, type StoreApi } from 'zustand/vanilla'
import {
  getDriveFile, listFavoriteFiles, listRecentFiles, listSharedWithMe, postVersionPromote, searchDrive, setFavorite,
} from '../api/drive.ts'
import { driveErrorText } from '../api/driveErrors.ts'
import type { DriveFile, DriveFilters, DriveFolder, DriveListing } from '../api/driveRecords.ts'
import { onAccountChange, sameAccount } from '../chat/accountChange.ts'
import { createOptimisticChanges } from '../chat/optimisticChanges.ts'
import type { ChatStore } from '../chat/state.ts'
import { keepRows } from '../values.ts'
import { changeRecord } from './changeRecord.ts'
import { runChange } from './changes.ts'
import { createFileDetails, noDetails, type DetailActions, type DetailFields } from './fileDetails.ts'
import { createFolderActions, type FolderActions } from './folderActions.ts'
import { append, fileId, folderId, readAsMany } from './listActions.ts'
import { findDriveFile, patchDriveFile } from './records.ts'
import { replaceFile, withoutFile, type DriveStore } from './state.ts'
import type { DriveUserNames } from './userNames.ts'

export type DriveView = 'recent' | 'favorites' | 'shared' | 'search'

export const driveViewLabels: Readonly<Record<DriveView, string>> = {
  recent: 'Nylige',
  favorites: 'Favoritter',
  shared: 'Delt med meg',
  search: 'Søk i alle rom',
}

type ViewFields = DetailFields & {
  /** Null: the room's own list is shown. */
  view: DriveView | null
  files: readonly DriveFile[]
  folders: readonly DriveFolder[]
  cursor: string | null
  loading: boolean
  /**
   * True once a read has ended, also when it failed or when the search text was too short to send.
   */
  loaded: boolean
  error: string | null
  /** What the search looks for. */
  query: string
  filters: DriveFilters
}

type ViewActions = {
  open(view: DriveView): void
  close(): void
  /** In all rooms. Without filters, those of the last search hold. */
  search(text: string, filters?: DriveFilters): void
  refresh(): Promise<void>
  /** Reads as much anew as is listed. Nobody loses their place. */
  renew(): Promise<void>
  loadMore(): Promise<void>
  toggleFavorite(fileId: string): Promise<boolean>
  /** Makes an older version of the document the current one. */
  promoteVersion(fileId: string, versionId: string, revision: number): Promise<boolean>
}

/** Lists across rooms, and what is known of single documents and folders. */
export type DriveViewsState = ViewFields & ViewActions & DetailActions & FolderActions
export type DriveViewsStore = StoreApi<DriveViewsState>

export type ViewsWorld = { chat: ChatStore; drive: DriveStore; driveViews: DriveViewsStore; driveUserNames: DriveUserNames }

/** A search for less finds too much. */
export const SHORTEST_DRIVE_QUERY = 2

/**
 * Spread over the state, this empties the rows but leaves view, query and filters as they are. The
 * actions that spread it raise `latest` too, or an answer under way would fill the list again.
 */
const emptyList = { files: [], folders: [], cursor: null, loading: false, loaded: false, error: null }
const nothing: ViewFields = { ...noDetails, ...emptyList, view: null, query: '', filters: {} }

export function createDriveViewsStore(
  chat: ChatStore,
  { drive, driveUserNames }: { drive: DriveStore; driveUserNames: DriveUserNames },
): DriveViewsStore {
  const driveViews = createStore<DriveViewsState>()((set, get, store) => {
    // The helpers get `store`, since the constant `driveViews` isn't assigned until createStore
    // has returned.
    const world = { chat, drive, driveViews: store, driveUserNames }
    /** The newest request wins. */
    let latest = 0
    // A rename may come in the meantime, so the mark alone changes on the record that is there by then.
    const favorites = createOptimisticChanges<boolean>(chat.getState, {
      read: id => findDriveFile(world, id)?.favorite === true,
      write(id, favorite) {
        const file = findDriveFile(world, id)
        if (file) patchDriveFile(world, { ...file, favorite })
      },
    })

    /** Asks for so many rows at least, and answers null when nobody waits for them any more. */
    async function fetchRows(from: string | null, failed: string, count = 1): Promise<DriveListing | null> {
      const isSameAccount = sameAccount(chat.getState)
      const request = ++latest
      const isCurrent = () => request === latest && isSameAccount()
      set({ loading: true, error: null })
      try {
        // View, query and filters are read from the state for each page. Success leaves `loading`
        // on, so that the caller can take it off in the same step that puts in the rows.
        return await readAsMany(count, cursor => fetchDriveView(chat, get(), cursor ?? from), isCurrent)
      } catch (error) {
        // An outdated request leaves `loading` alone, because a newer one may own it by now. Rows
        // already listed stay beside the error.
        if (isCurrent()) set({ loading: false, loaded: true, error: driveErrorText(error, failed) })
        return null
      }
    }

    async function list(count: number): Promise<void> {
      const page = await fetchRows(null, 'Kunne ikke hente listen.', count)
      if (!page) return
      set(state => ({
        files: keepRows(state.files, page.files, 'file_id'),
        folders: keepRows(state.folders, page.folders, 'folder_id'),
        cursor: page.next_cursor,
        loading: false,
        loaded: true,
      }))
    }

    return {
      ...nothing,
      ...createFileDetails(world),
      ...createFolderActions(world),

      // The raised counter turns away an answer still under way for the view before. Opening the
      // search alone asks for nothing; `search` starts the reading.
      open(view) {
        if (view === get().view) return
        latest += 1
        set({ ...emptyList, view })
        if (view !== 'search') void get().refresh()
      },
      close() {
        if (!get().view) return
        latest += 1
        set({ ...emptyList, view: null, query: '' })
      },
      // The default is read at the time of the call, and `close` keeps the filters, so they
      // outlive a closed search. Passing an empty object takes them off.
      search(query, filters = get().filters) {
        latest += 1
        set({ ...emptyList, view: 'search', query, filters })
        void get().refresh()
      },

      async refresh() {
        const { view, query } = get()
        if (!view) return
        // Blanks at the ends don't count: ' a ' has length 1 and sends no request. The list then
        // stands as loaded and empty.
        if (view === 'search' && query.trim().length < SHORTEST_DRIVE_QUERY) {
          latest += 1
          set({ ...emptyList, loaded: true })
          return
        }
        await list(1)
      },
      async renew() {
        const { view, files } = get()
        // With 120 files listed, at least 120 rows are asked for, where `refresh` asks for one.
        // Folders don't count here.
        if (view && files.length > 0) await list(files.length)
        else await get().refresh()
      },

      async loadMore() {
        const { view, cursor, loading } = get()
        // `loading` holds off a second call with the same cursor, which would fetch the same page
        // twice. A full read may still start meanwhile; it raises `latest`, and this page is
        // dropped.
        if (!view || !cursor || loading) return
        const page = await fetchRows(cursor, 'Kunne ikke hente flere.')
        if (!page) return
        set(state => ({
          files: append(state.files, page.files, fileId),
          folders: append(state.folders, page.folders, folderId),
          cursor: page.next_cursor,
          loading: false,
        }))
      },

      async toggleFavorite(id) {
        const file = findDriveFile(world, id)
        if (!file) return false
        const isCurrent = sameAccount(chat.getState)
        const favorite = !file.favorite
        try {
          await favorites.make(id, () => favorite, async client => {
            const answer = await setFavorite(client, id, favorite)
            // The server's word on the mark wins. If it gives none, the wanted value stands.
            return () => answer?.favorite ?? favorite
          })
          // The row leaves the favourites only after the server has agreed, so a failed removal
          // has no row to put back.
          if (isCurrent() && !favorite && get().view === 'favorites') {
            set(({ files }) => ({ files: withoutFile(files, id) }))
          }
          return true
        } catch (error) {
          const failed = favorite ? 'Kunne ikke legge til favoritt.' : 'Kunne ikke fjerne favoritten.'
          // This goes to the drive store, because `error` here belongs to the reading of the list.
          if (isCurrent()) drive.setState({ actionError: driveErrorText(error, failed) })
          return false
        }
      },

      async promoteVersion(id, versionId, revision) {
        const shown = findDriveFile(world, id)
        return runChange({ chat, drive }, {
          failed: 'Kunne ikke gjøre versjonen gjeldende.',
          send: client => shown
            ? changeRecord(shown, {
                // Called with revision 7, the record that was shown goes out with 7. Any other
                // record object handed in here brings its own revision, say 9.
                send: file => postVersionPromote(client, id, versionId, file === shown ? revision : file.revision),
                read: () => getDriveFile(client, id),
                isDone: file => file.current_version_id === versionId,
              })
            : postVersionPromote(client, id, versionId, revision),
          apply(file) {
            patchDriveFile(world, file)
            if (drive.getState().activeId === id) void drive.getState().loadVersions()
          },
        })
      },
    }
  })

  // `nothing` holds data fields only and setState merges, so the actions survive the reset.
  // Requests under way then fail their account check.
  onAccountChange(chat, () => driveViews.setState(nothing))
  // What changes on the open document's own screen must not be old in the list behind it.
  drive.subscribe(({ active }, before) => {
    // The comparison is by object identity, so other changes in the drive store leave these rows
    // alone.
    if (active && active !== before.active) driveViews.setState(({ files }) => ({ files: replaceFile(files, active) }))
  })
  return driveViews
}

async function fetchDriveView(
  chat: ChatStore,
  { view, query, filters }: ViewFields,
  cursor: string | null,
): Promise<DriveListing> {
  const { client } = chat.getState()
  switch (view) {
    case 'recent':
      return listRecentFiles(client, { cursor })
    case 'favorites':
      return listFavoriteFiles(client, { cursor })
    case 'shared':
      return listSharedWithMe(client, { cursor })
    case 'search':
      return searchDrive(client, query, { cursor, filters })
    case null:
      return { files: [], folders: [], next_cursor: null }
  }
}
