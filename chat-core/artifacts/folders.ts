/** Keeping the library in order: its folders, and in which of them a page lies. */
import { getDriveFile, getFolder, ownPersonalSpace } from '../api/drive.ts'
import { isUnanswered } from '../api/client.ts'
import { sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { disambiguateSpaceNames, hasPermission, isOwnPersonalSpace } from '../drive/spaces.ts'
import { libraryForActiveAccount } from './accountLibrary.ts'
import type { ArtifactLibrary } from './library/library.ts'
import type { ArtifactLibraryFolder, LibraryItem } from './library/walk.ts'
import type { ArtifactsFields, ArtifactsStore } from './state.ts'

type Stores = { artifacts: ArtifactsStore; chat: ChatStore }
type Module = { key: string; name: string }

/** Agents may save several times a second. */
const MOST_ATTEMPTS = 4

const idOf = ({ folder }: ArtifactLibraryFolder) => folder.folder_id
export const isLibraryTop = ({ path }: ArtifactLibraryFolder) => path.length === 0

/** By folder: how many pages lie in it and below. */
export function countPages(
  folders: readonly ArtifactLibraryFolder[],
  items: readonly LibraryItem[],
): ReadonlyMap<string, number> {
  const counts = new Map(folders.map(folder => [idOf(folder), 0]))
  for (const { folder } of items) counts.set(folder.folder_id, (counts.get(folder.folder_id) ?? 0) + 1)
  // The deepest first: by the time a folder is added to the one above, it has everything from below.
  for (const folder of folders.toSorted((a, b) => b.path.length - a.path.length)) {
    const above = folder.folder.parent_folder_id
    if (!isLibraryTop(folder) && above) counts.set(above, (counts.get(above) ?? 0) + counts.get(idOf(folder))!)
  }
  return counts
}

/** One level down: the tops of all libraries, or what lies in the selected folder. */
export function foldersIn(
  { folders, sources }: Pick<ArtifactsFields, 'folders' | 'sources'>,
  selected: ArtifactLibraryFolder | null,
): ArtifactLibraryFolder[] {
  if (!selected) return sources.map(source => ({ ...source, path: [] }))
  return folders.filter(({ folder, space }) =>
    folder.parent_folder_id === idOf(selected) && space.space_id === selected.space.space_id)
}

/** The folder above; null above the top. */
export const folderAbove = (folders: readonly ArtifactLibraryFolder[], selected: ArtifactLibraryFolder): string | null =>
  isLibraryTop(selected) || !folders.some(one => idOf(one) === selected.folder.parent_folder_id)
    ? null
    : selected.folder.parent_folder_id ?? null

export const mayWriteIn = (selected: ArtifactLibraryFolder | null) => !selected || hasPermission(selected.space, 'write')

/** By room. */
export const roomNames = ({ sources }: Pick<ArtifactsFields, 'sources'>) =>
  disambiguateSpaceNames(sources.map(({ space }) => space))

const libraryOf = (chat: ChatStore, place: ArtifactLibraryFolder | null) =>
  libraryForActiveAccount(chat, place?.space.company_slug)

export type FolderChange = { name: string } | { module: string } | { rename: string }

export async function loadModules(chat: ChatStore, selected: ArtifactLibraryFolder | null): Promise<Module[]> {
  return (await libraryOf(chat, selected).modules()).modules
}

/**
 * Makes a folder in the selected one, or renames that one, and goes on in it. Without a selected folder it is about the
 * person's own library. A module's folder lies at the top of the room's library.
 */
export async function changeFolders(
  { artifacts, chat }: Stores,
  selected: ArtifactLibraryFolder | null,
  change: FolderChange,
): Promise<void> {
  const isSameAccount = sameAccount(chat.getState)
  const { client } = chat.getState()
  const hasRoom = selected || artifacts.getState().sources.some(({ space }) => isOwnPersonalSpace(space))
  async function make(): Promise<string> {
    // The library looks for the person's own room, and a newcomer has none.
    if (!hasRoom) await ownPersonalSpace(client)
    return makeChange(libraryOf(chat, selected), selected, change)
  }
  /** The answer got lost. A folder that is made again is the one that is there. */
  async function makeSure(error: unknown): Promise<string> {
    if (!isUnanswered(error) || !isSameAccount()) throw error
    if (!('rename' in change)) return make()
    const { folder } = await getFolder(client, idOf(selected!))
    if (folder.name !== change.rename.trim()) throw error
    return folder.folder_id
  }
  const folderId = await make().catch(makeSure).catch((error: unknown) => {
    // Somebody may have changed the folder: the next attempt starts from what is there.
    if (isSameAccount()) void artifacts.getState().refresh()
    throw error
  })
  if (!isSameAccount()) return
  await artifacts.getState().refresh()
  if (isSameAccount()) artifacts.getState().selectFolder(folderId)
}

async function makeChange(
  library: ArtifactLibrary,
  selected: ArtifactLibraryFolder | null,
  change: FolderChange,
): Promise<string> {
  const room = selected ? { space_id: selected.space.space_id } : {}
  if ('module' in change) return idOf(await library.createFolder({ module_key: change.module, ...room }))
  if ('name' in change) {
    return idOf(await library.createFolder({ name: change.name, ...room, ...(selected && { parent_folder_id: idOf(selected) }) }))
  }
  const { folder, space } = selected!
  await library.renameFolder({
    folder_id: folder.folder_id, space_id: space.space_id, revision: folder.revision, name: change.rename,
  })
  return folder.folder_id
}

/** Puts a page into another folder of its room and shows it there. */
export async function movePage({ artifacts, chat }: Stores, { file, space }: LibraryItem, folderId: string): Promise<void> {
  const { client } = chat.getState()
  const isSameAccount = sameAccount(chat.getState)
  const { file_id } = file
  for (let attempt = 1; ; attempt += 1) {
    // Whoever saves the page meanwhile doesn't keep it from being moved.
    const { revision } = await getDriveFile(client, file_id)
    try {
      await libraryForActiveAccount(chat, space.company_slug).move({ file_id, revision, folder_id: folderId })
      break
    } catch (error) {
      // The answer may have got lost on its way back, or somebody has saved just now.
      const now = isSameAccount() ? await getDriveFile(client, file_id).catch(() => null) : null
      if (now?.folder_id === folderId) break
      if (!now || now.revision === revision || attempt === MOST_ATTEMPTS) throw error
    }
  }
  if (!isSameAccount()) return
  await artifacts.getState().refresh()
  if (isSameAccount()) await artifacts.getState().open(file_id)
}
