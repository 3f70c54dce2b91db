import { listSpaceFiles, postFolder } from '../api/drive.ts'
import { clearSessionExpiredErrors, driveErrorText, isDeniedError } from '../api/driveErrors.ts'
import type { DriveFile, DriveFolder, DriveListing } from '../api/driveRecords.ts'
import { sameAccount } from '../chat/accountChange.ts'
import { keepRows } from '../values.ts'
import { runChange } from './changes.ts'
import { driveListParams } from './sorting.ts'
import {
  currentFolderId, sameLocation, type DriveFields, type DriveWorld, type ListActions, type PathEntry,
} from './state.ts'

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
  let isRenewalDue = false
  drive.subscribe(({ loading, loadingMore }) => {
    if (!isRenewalDue || loading || loadingMore) return
    isRenewalDue = false
    void actions.renew()
  })

  const askFor = (page: { cursor: string | null; limit?: number }): Promise<DriveListing> => {
    const { spaceId, query, trashed } = get()
    return listSpaceFiles(chat.getState().client, spaceId!, {
      folderId: currentFolderId(get()),
      q: query,
      trashed,
      ...page,
      ...driveListParams(driveSort.getState()),
    })
  }

  /** Answers a test for after a wait: is this still the newest request, of the same account? */
  function begin(): () => boolean {
    const isSameAccount = sameAccount(chat.getState)
    const request = ++latest
    return () => request === latest && isSameAccount()
  }

  /** Asks for one page. Answers null when nobody waits for it any more. */
  async function fetchPage(cursor: string | null) {
    const isCurrent = begin()
    try {
      const page = await askFor({ cursor })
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
        ...(page !== 'failed' && showPage(state, page)),
      }))
    },

    async renew() {
      const before = get()
      const listed = before.files.length + before.folders.length
      if (!before.spaceId) return
      // What is on its way may have left before the news.
      if (before.loading || before.loadingMore) return void (isRenewalDue = true)
      if (listed <= PAGE_SIZE) return actions.refresh()
      const isCurrent = begin()
      // Meanwhile nobody asks for more.
      set({ loading: true })
      // After a failure, the next change of the room tries again.
      const news = await readAsMany(listed, cursor => askFor({ cursor, limit: LARGEST_PAGE }), isCurrent).catch(() => null)
      if (!isCurrent()) return
      set(state => ({
        loading: false,
        ...(news && showPage(state, { ...news, files: withOwnChanges(news.files, before.files, state.files) })),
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

const PAGE_SIZE = 50
const LARGEST_PAGE = 200

/** As many rows as are listed, from the top. Answers null when nobody waits for them any more. */
export async function readAsMany(
  count: number,
  ask: (cursor: string | null) => Promise<DriveListing>,
  isCurrent: () => boolean,
): Promise<DriveListing | null> {
  const all: DriveListing = { files: [], folders: [], next_cursor: null }
  do {
    const { files, folders, next_cursor: cursor } = await ask(all.next_cursor)
    if (!isCurrent()) return null
    all.files.push(...files)
    all.folders.push(...folders)
    all.next_cursor = cursor
  } while (all.next_cursor && all.files.length + all.folders.length < count)
  return all
}

/** Takes the place of what was listed. */
const showPage = (state: DriveFields, page: DriveListing) => ({
  ...clearSessionExpiredErrors(state),
  files: keepRows(state.files, page.files, 'file_id'),
  folders: keepRows(state.folders, page.folders, 'folder_id'),
  cursor: page.next_cursor,
})

/** What the person has uploaded, changed or taken away while the server was telling. */
function withOwnChanges(
  told: readonly DriveFile[],
  before: readonly DriveFile[],
  now: readonly DriveFile[],
): DriveFile[] {
  if (before === now) return [...told]
  const known = new Set([...before, ...told].map(fileId))
  const listed = new Map(now.map(file => [file.file_id, file]))
  const gone = new Set(before.map(fileId).filter(id => !listed.has(id)))
  const newer = (file: DriveFile) => {
    const own = listed.get(file.file_id)
    return own && own.revision > file.revision ? own : file
  }
  return [...now.filter(file => !known.has(file.file_id)), ...told.filter(file => !gone.has(file.file_id)).map(newer)]
}

export const fileId = (file: DriveFile) => file.file_id
export const folderId = (folder: DriveFolder) => folder.folder_id

/** What is listed already, such as a new document on top of the list, doesn't come again on its own page. */
export function append<Row>(rows: readonly Row[], more: readonly Row[], idOf: (row: Row) => string): readonly Row[] {
  const listed = new Set(rows.map(idOf))
  const fresh = more.filter(row => !listed.has(idOf(row)))
  return fresh.length > 0 ? [...rows, ...fresh] : rows
}
