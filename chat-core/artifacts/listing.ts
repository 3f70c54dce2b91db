/** The list of all pages in all rooms: the last one at once, then a fresh one. */
import {
  getDriveFile, getFolderTree, listAllSpaces, listSpaceFiles, ownPersonalSpace, postFolder,
} from '../api/drive.ts'
import type { ApiClient } from '../api/client.ts'
import { driveErrorText } from '../api/driveErrors.ts'
import type { DriveFile, DriveFolder, DriveSpace } from '../api/driveRecords.ts'
import type { Session } from '../api/types.ts'
import { sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { isOwnPersonalSpace } from '../drive/spaces.ts'
import { runWithConcurrency } from '../flights.ts'
import type { ChatCache } from '../storage/chatCache.ts'
import { isRecord, keepSame, withoutNulls } from '../values.ts'
import { isArtifactFile } from './files.ts'
import { sortArtifactItems, sortLibrarySources } from './items.ts'
import { isArtifactsFolder, LIBRARY_FOLDER } from './library/rules.ts'
import { allPages, walkLibrary, wholeTree, type Library, type LibraryItem, type RootedSource } from './library/walk.ts'
import type { ArtifactsFields, ArtifactsState, ArtifactsStore } from './state.ts'
import { loadViewPreferences } from './viewPreferences.ts'

const CACHE_KEY = 'artifacts'
const MOST_CACHED = 2000
const ROOMS_AT_ONCE = 4
const FOLDER_PAGE = 100
const ROOM_PAGE = 200

type Listing = Pick<ArtifactsFields, 'sources' | 'folders' | 'items'>
type World = { chat: ChatStore; cache: ChatCache; store: ArtifactsStore; preferenceChanges: () => number }

export function createListing(world: World): Pick<ArtifactsState, 'refresh' | 'refreshPages' | 'ensureFolder'> {
  const { chat, cache, store, preferenceChanges } = world
  const { getState: get, setState: set } = store
  let newest = 0

  async function showPreferences(session: Session | null, isWanted: () => boolean): Promise<void> {
    const seen = preferenceChanges()
    const preferences = await loadViewPreferences(cache, session)
    // What the person has chosen meanwhile is newer than what was read.
    if (isWanted() && seen === preferenceChanges()) set({ preferences: keepSame(get().preferences, preferences) })
  }

  return {
    async refresh() {
      const { client, session } = chat.getState()
      const isSameAccount = sameAccount(chat.getState)
      const request = ++newest
      const isWanted = () => isSameAccount() && request === newest
      set({ loading: true, error: null })
      void showPreferences(session, isWanted)
      if (!get().loaded) {
        const last = await loadCachedListing(cache, session)
        if (!isWanted()) return
        set({ hasLookedBack: true, ...(last?.items.length && { ...last, loaded: true, cached: true }) })
      }
      const hasList = get().loaded

      const found: { sources: RootedSource[] } & Library = { sources: [], folders: [], items: [] }
      const show = (done: boolean) => {
        const listing = {
          sources: sortLibrarySources(found.sources),
          folders: [...found.folders],
          items: sortArtifactItems(found.items),
        }
        set({ ...keepKnown(get(), listing), loading: !done, loaded: true, cached: false })
      }
      try {
        const spaces = await listAllSpaces(client)
        for (let at = 0; at < spaces.length; at += ROOMS_AT_ONCE) {
          await Promise.all(spaces.slice(at, at + ROOMS_AT_ONCE).map(async space => {
            const folder = await findArtifactsFolder(client, space)
            if (!folder) return
            found.sources.push({ space, folder })
            const library = await readLibrary(client, { space, folder }, isWanted)
            found.folders.push(...library.folders)
            found.items.push(...library.items)
          }))
          if (!isWanted()) return
          const isLast = at + ROOMS_AT_ONCE >= spaces.length
          if (!isLast && !hasList && found.sources.length > 0) show(false)
        }
        if (!isWanted()) return
        show(true)
        void saveCachedListing(cache, session, get())
      } catch (error) {
        if (isWanted()) set({ loading: false, loaded: true, error: driveErrorText(error, 'Kunne ikke hente artifactene.') })
      }
    },

    async refreshPages(fileIds) {
      const { loaded, loading, cached, error } = get()
      const { client, session } = chat.getState()
      const isSameAccount = sameAccount(chat.getState)
      // A refresh under way may have passed these pages already, and would take their rows away again.
      const isFresh = loaded && !loading && !cached && !error
      const files = isFresh ? await runWithConcurrency(fileIds, id => getDriveFile(client, id).catch(() => null)) : [null]
      if (!isSameAccount()) return
      const changed = files.map(file => listedAs(get(), file))
      if (changed.includes(null)) return get().refresh()
      const byId = new Map(changed.map(item => [item!.file.file_id, item!]))
      const others = get().items.filter(({ file }) => !byId.has(file.file_id))
      set(keepKnown(get(), { ...get(), items: sortArtifactItems([...others, ...byId.values()]) }))
      void saveCachedListing(cache, session, get())
    },

    async ensureFolder() {
      const known = get().sources.find(({ space }) => isOwnPersonalSpace(space))
      if (known) return known
      const { client } = chat.getState()
      const isCurrent = sameAccount(chat.getState)
      try {
        const space = (await listAllSpaces(client)).find(isOwnPersonalSpace) ?? (await ownPersonalSpace(client))
        if (!isOwnPersonalSpace(space)) return null
        const folder = (await findArtifactsFolder(client, space))
          ?? (await postFolder(client, space.space_id, { name: LIBRARY_FOLDER }))
        if (!isCurrent()) return null
        const source = { space, folder }
        const others = get().sources.filter(one => one.space.space_id !== space.space_id)
        set({ sources: sortLibrarySources([...others, source]) })
        return source
      } catch (error) {
        if (isCurrent()) set({ error: driveErrorText(error, 'Kunne ikke opprette mappen «Artifacts».') })
        return null
      }
    },
  }
}

async function findArtifactsFolder(client: ApiClient, { space_id: id }: DriveSpace): Promise<DriveFolder | null> {
  return (await listFolderPages(client, id)).folders.find(isArtifactsFolder) ?? null
}

const listFolderPages = (client: ApiClient, spaceId: string, folderId?: string) =>
  allPages(cursor => listSpaceFiles(client, spaceId, { folderId, cursor, limit: folderId ? FOLDER_PAGE : ROOM_PAGE }))

function readLibrary(client: ApiClient, source: RootedSource, isWanted: () => boolean): Promise<Library> {
  // A refresh that nobody waits for any more asks for nothing more.
  const whileWanted = <Answer>(ask: () => Promise<Answer>) =>
    isWanted() ? ask() : Promise.reject(new Error('Kontoen er endret.'))
  return walkLibrary(
    source,
    (spaceId, folderId) => whileWanted(() => listFolderPages(client, spaceId, folderId)),
    (spaceId, folderId) => whileWanted(() => wholeTree(cursor => getFolderTree(client, spaceId, folderId, { cursor }))),
  )
}

/** A page's row, where the list has the page's folder. */
function listedAs({ folders, items }: Listing, file: DriveFile | null): LibraryItem | null {
  const place = file && isArtifactFile(file) && folders.find(({ folder }) => folder.folder_id === file.folder_id)
  if (!place) return null
  const known = items.find(item => item.file.file_id === file.file_id)
  return { ...place, file: { ...known?.file, ...file } }
}

/** Pages and folders without news stay the objects that they were, so their rows aren't drawn again. */
function keepKnown(old: Listing, next: Listing): Listing {
  const byId = <Entry>(entries: readonly Entry[], idOf: (entry: Entry) => string) =>
    new Map(entries.map(entry => [idOf(entry), entry]))
  const reuse = <Entry extends object>(before: readonly Entry[], after: readonly Entry[], idOf: (entry: Entry) => string) => {
    const known = byId(before, idOf)
    return keepSame(before, after.map(entry => {
      const same = known.get(idOf(entry))
      return same ? keepSame(same, entry) : entry
    }))
  }
  return {
    sources: reuse(old.sources, next.sources, ({ space }) => space.space_id),
    folders: reuse(old.folders, next.folders, ({ folder }) => folder.folder_id),
    items: reuse(old.items, next.items, ({ file }) => file.file_id),
  }
}

async function loadCachedListing(cache: ChatCache, session: Session | null): Promise<Listing | null> {
  const saved = withoutNulls(await cache.chatCacheFor(session)?.get(CACHE_KEY))
  if (!isRecord(saved) || saved.v !== 1) return null
  const { sources, folders, items } = saved
  return [sources, folders, items].every(Array.isArray) ? ({ sources, folders, items } as Listing) : null
}

function saveCachedListing(cache: ChatCache, session: Session | null, { sources, folders, items }: Listing) {
  return cache.chatCacheFor(session)
    ?.set(CACHE_KEY, { v: 1, sources, folders, items: items.slice(0, MOST_CACHED), savedAt: Date.now() })
}
