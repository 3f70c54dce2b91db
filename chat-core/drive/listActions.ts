import { listSpaceFiles, postFolder } from '../api/drive.ts'
import { clearSessionExpiredErrors, driveErrorText, isDeniedError } from '../api/driveErrors.ts'
import type { DriveFile, DriveFolder } from '../api/driveRecords.ts'
import { sameValue } from '../values.ts'
import { sameAccount } from '../chat/accountChange.ts'
import { runChange } from './changes.ts'
import { driveListParams } from './sorting.ts'
import { currentFolderId, sameLocation, type DriveWorld, type ListActions, type PathEntry } from './state.ts'

export type Listing = {
  actions: Omit<ListActions, 'uploadFiles'>
  /** Whatever is on its way to the list isn't wanted any more. */
  drop(): void
}

/** The list of one folder, or of the room's trash. */
export function createListActions({ chat, drive, driveSort }: DriveWorld): Listing {
  const { getState: get, setState: set } = drive
  /** The newest request wins. */
  let latest = 0

  /** Asks for one page. Answers null when nobody waits for it any more. */
  async function fetchPage(cursor: string | null) {
    const { spaceId, query, trashed } = get()
    const isSameAccount = sameAccount(chat.getState)
    const request = ++latest
    const isCurrent = () => request === latest && isSameAccount()
    try {
      const page = await listSpaceFiles(chat.getState().client, spaceId!, {
        folderId: currentFolderId(get()),
        q: query,
        trashed,
        cursor,
        ...driveListParams(driveSort.getState()),
      })
      return isCurrent() ? page : null
    } catch (error) {
      if (!isCurrent()) return null
      if (isDeniedError(error)) set({ files: [], folders: [], cursor: null })
      set({ error: driveErrorText(error, cursor ? 'Kunne ikke hente flere filer.' : 'Kunne ikke hente mappen.') })
      return 'failed'
    }
  }

  /** Shows another list, from its beginning. */
  function show(place: { path?: readonly PathEntry[]; query?: string; trashed?: boolean }): void {
    set({ ...place, files: [], folders: [], cursor: null, loaded: false })
    void actions.refresh()
  }

  const actions: Listing['actions'] = {
    openFolder: ({ folder_id, name }) => show({ path: [...get().path, { folder_id, name }], query: '' }),
    goUp(index) {
      const path = get().path.slice(0, Math.max(0, index + 1))
      if (path.length !== get().path.length) show({ path, query: '' })
    },
    setQuery: query => set({ query }),
    setTrashed(trashed) {
      if (trashed !== get().trashed) show({ trashed })
    },

    async refresh() {
      if (!get().spaceId) return
      set({ loading: true, loadingMore: false, error: null })
      const page = await fetchPage(null)
      if (!page) return
      set(state => ({
        loading: false,
        loaded: true,
        ...(page !== 'failed' && {
          ...clearSessionExpiredErrors(state),
          files: keepRecords(state.files, page.files, fileId),
          folders: keepRecords(state.folders, page.folders, folderId),
          cursor: page.next_cursor,
        }),
      }))
    },

    async loadMore() {
      const { spaceId, cursor, loadingMore } = get()
      if (!spaceId || !cursor || loadingMore) return
      set({ loadingMore: true })
      const page = await fetchPage(cursor)
      if (!page) return
      set(state => ({
        loadingMore: false,
        ...(page !== 'failed' && {
          ...clearSessionExpiredErrors(state),
          files: append(state.files, page.files, fileId),
          folders: append(state.folders, page.folders, folderId),
          cursor: page.next_cursor,
        }),
      }))
    },

    async createFolder(given) {
      const name = given.trim()
      const { spaceId } = get()
      if (!spaceId || !name) return false
      const isSamePlace = sameLocation(drive)
      return runChange({ chat, drive }, {
        failed: 'Kunne ikke opprette mappen.',
        send: client => postFolder(client, spaceId, { name, parentId: currentFolderId(get()) }),
        apply(folder) {
          if (isSamePlace()) set(({ folders }) => ({ folders: [folder, ...folders] }))
        },
      })
    },
  }
  return { actions, drop: () => void latest++ }
}

export const fileId = (file: DriveFile) => file.file_id
export const folderId = (folder: DriveFolder) => folder.folder_id

/** The new list with every old record that says the same, so that rows without news aren't drawn again. */
export function keepRecords<Row extends object>(
  old: readonly Row[],
  next: readonly Row[],
  idOf: (row: Row) => string,
): readonly Row[] {
  const known = new Map(old.map(row => [idOf(row), row]))
  const kept = next.map(row => {
    const before = known.get(idOf(row))
    return before && sameValue(before, row) ? before : row
  })
  return kept.length === old.length && kept.every((row, index) => row === old[index]) ? old : kept
}

/** What is listed already, such as a new document on top of the list, doesn't come again on its own page. */
export function append<Row>(rows: readonly Row[], more: readonly Row[], idOf: (row: Row) => string): readonly Row[] {
  const listed = new Set(rows.map(idOf))
  const fresh = more.filter(row => !listed.has(idOf(row)))
  return fresh.length > 0 ? [...rows, ...fresh] : rows
}
