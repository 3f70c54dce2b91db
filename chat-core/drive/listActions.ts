/*
 * Fills the drive store with the rows of one folder, search or trash and keeps them up to date. A
 * move to another place empties the list and reads its first page, `loadMore` appends by cursor,
 * and `renew` rereads as many rows as are shown. These reads share one `loads`, which a change of
 * the rows outdates, so an answer that was asked for earlier doesn't overwrite newer rows. The
 * flags `loading` and `loadingMore` in the store decide whether a renewal starts at once or waits.
 * Creating a folder goes through `runChange` instead and puts its result on top of the list.
 */
import { listSpaceFiles, postFolder } from '../api/drive.ts'
import { clearSessionExpiredErrors, driveErrorText, isDeniedError } from '../api/driveErrors.ts'
import type { DriveFile, DriveFolder, DriveListing } from '../api/driveRecords.ts'
import { createLoads, sameAccount } from '../chat/accountChange.ts'
import { createSendOnce, newIn, readOrShown } from '../sendOnce.ts'
import { keepRows } from '../values.ts'
import { runChange } from './changes.ts'
import { driveListParams } from './sorting.ts'
import {
  currentFolderId, sameLocation, type DriveFields, type DriveWorld, type ListActions, type PathEntry,
} from './state.ts'

/**
 * `uploadFiles` is left out because nothing here builds it; whoever needs the complete
 * `ListActions` has to add it.
 */
export type Listing = {
  actions: Omit<ListActions, 'uploadFiles'>
  /** Whatever is on its way to the list isn't wanted any more. */
  drop(): void
}

/** The list of one folder, or of the room's trash. */
export function createListActions({ chat, drive, driveSort }: DriveWorld): Listing {
  const { getState: get, setState: set } = drive
  const loads = createLoads(() => sameAccount(chat.getState))
  // Lives as long as the listing, not per call of `createFolder`, so that two attempts with the
  // same space, parent and name meet in the same instance.
  const makeOnce = createSendOnce<{ spaceId: string; parentId: string | null; name: string }, readonly string[], DriveFolder>()
  drive.subscribe(({ busy, files, folders }, before) => {
    // The end of a change counts as well as new rows: a page that was asked for while `busy` was
    // true may have been read before the change took effect.
    const isChanged = files !== before.files || folders !== before.folders || (before.busy && !busy)
    if (isChanged) loads.outdate()
  })
  let isRenewalDue = false
  drive.subscribe(({ loading, loadingMore }) => {
    if (!isRenewalDue || loading || loadingMore) return
    // Cleared before the call. Were it still true when the renewal's own load ends, this
    // subscriber would start another one, and so on without end.
    isRenewalDue = false
    void actions.renew()
  })

  /** Answers how to ask for pages of the list that is shown now. */
  function listNow(): (page: { cursor: string | null; limit?: number }) => Promise<DriveListing> {
    // Place, search and sorting are read once, here, so all pages asked through the returned
    // function belong to the same list, even if the person types a new search meanwhile. The
    // client is looked up anew for each page.
    const { spaceId, query, trashed } = get()
    const options = { folderId: currentFolderId(get()), q: query, trashed, ...driveListParams(driveSort.getState()) }
    return page => listSpaceFiles(chat.getState().client, spaceId!, { ...options, ...page })
  }

  /** Asks for one page. Answers null when nobody waits for it any more. */
  async function fetchPage(cursor: string | null) {
    const ask = listNow()
    try {
      return (await loads.newest(() => ask({ cursor }))) ?? null
    } catch (error) {
      // Without access the rows must not stay on screen. After other failures they and the cursor
      // stay, so that the same page can be asked for again.
      if (isDeniedError(error)) set({ files: [], folders: [], cursor: null })
      set({ error: driveErrorText(error, cursor ? 'Kunne ikke hente flere filer.' : 'Kunne ikke hente mappen.') })
      return 'failed'
    }
  }

  /** Shows another list, from its beginning. */
  function show(place: { path?: readonly PathEntry[]; query?: string; trashed?: boolean }): void {
    // The new empty arrays differ from the old ones, so the subscriber above outdates running
    // loads before `refresh` begins its own.
    set({ ...place, files: [], folders: [], cursor: null, loaded: false })
    void actions.refresh()
  }

  const actions: Listing['actions'] = {
    openFolder: ({ folder_id, name }) => show({ path: [...get().path, { folder_id, name }], query: '' }),
    goUp(index) {
      // `index` is the path entry to stay in, and -1 is the top. With three entries, 0 keeps one,
      // -1 keeps none, and 2 keeps all three, in which case nothing is reloaded.
      const path = get().path.slice(0, Math.max(0, index + 1))
      if (path.length !== get().path.length) show({ path, query: '' })
    },
    // Stores the text without loading; the rows stay as they are until the next `refresh` reads
    // it.
    setQuery: query => set({ query }),
    setTrashed(trashed) {
      if (trashed !== get().trashed) show({ trashed })
    },

    async refresh() {
      if (!get().spaceId) return
      // `loadingMore` is reset here because a further page that is no longer wanted returns early
      // from `loadMore` and leaves its flag alone.
      set({ loading: true, loadingMore: false, error: null })
      const page = await fetchPage(null)
      if (!page) return
      // This also ends a failed load: `loaded` becomes true and the rows stay, beside the error
      // that `fetchPage` has set.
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
      // A list this short is read again by the ordinary first page. A longer one would shrink to
      // that page and lose the person's place, so it is read to its present length below.
      if (listed <= PAGE_SIZE) return actions.refresh()
      const ask = listNow()
      // Meanwhile nobody asks for more.
      set({ loading: true })
      try {
        const news = await loads.newest(isWanted =>
          readAsMany(listed, cursor => ask({ cursor, limit: LARGEST_PAGE }), isWanted))
        // `news` is null when the load was given up, and then the flag is left to whoever took
        // over.
        if (news) set(state => ({ loading: false, ...showPage(state, news), error: null }))
      } catch {
        // The next change of the room tries again.
        set({ loading: false })
      }
    },

    async loadMore() {
      const { spaceId, cursor, loadingMore } = get()
      // A null cursor means that the end is reached. The flag keeps a second scroll event from
      // asking for the same page again.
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
      // Place and parent are noted before any wait, since the person may open another folder while
      // the request runs.
      const isSamePlace = sameLocation(drive)
      const parentId = currentFolderId(get())
      const { error, folders, loaded } = get()
      // After an error or before the first load, the shown folders say nothing about what exists,
      // so they aren't offered as a substitute for a read.
      const listed = error || !loaded ? null : folders
      return runChange({ chat, drive }, {
        failed: 'Kunne ikke opprette mappen.',
        send(client) {
          const namesakes = async () => {
            const { folders } = await listSpaceFiles(client, spaceId, { folderId: parentId, q: name, limit: LARGEST_PAGE })
            // A search finds what lies further down, too.
            return folders.filter(folder => folder.name === name && (folder.parent_folder_id ?? null) === parentId)
          }
          return makeOnce({
            work: { spaceId, parentId, name },
            // Folders of the same name may exist already. Their ids are noted before sending, so
            // that `find` can pick out a namesake that has come since, and doesn't mistake an old
            // one for the new.
            note: async () => (await readOrShown(namesakes, listed)).map(folderId),
            send: () => postFolder(client, spaceId, { name, parentId }),
            find: async ({ before }) => newIn(await namesakes(), before, folderId)[0],
          })
        },
        apply(folder) {
          if (!isSamePlace()) return
          // A renewal may have listed the folder already; filtering first keeps it from standing
          // there twice.
          set(({ folders }) => ({ folders: [folder, ...folders.filter(one => one.folder_id !== folder.folder_id)] }))
        },
      })
    },
  }
  return { actions, drop: loads.drop }
}

const PAGE_SIZE = 50
/**
 * Fewer round trips for long lists: 450 rows take three full pages, since 200 and 400 are still
 * too few and 600 ends the loop.
 */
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
    // Checked after each page, so that a renewal nobody wants stops asking instead of reading on
    // to the end.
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

export const fileId = (file: DriveFile) => file.file_id
export const folderId = (folder: DriveFolder) => folder.folder_id

/** What is listed already, such as a new document on top of the list, doesn't come again on its own page. */
export function append<Row>(rows: readonly Row[], more: readonly Row[], idOf: (row: Row) => string): readonly Row[] {
  // Rows a and b followed by b and c give a, b, c. When nothing is new, the same array comes back,
  // so subscribers that compare by identity see no change.
  const listed = new Set(rows.map(idOf))
  const fresh = more.filter(row => !listed.has(idOf(row)))
  return fresh.length > 0 ? [...rows, ...fresh] : rows
}
