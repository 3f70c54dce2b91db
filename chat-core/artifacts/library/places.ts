/** Where a page lies, and where one can go. Each asks for one room alone when it knows which. */
import type { DriveFile, DriveFolder, DriveSpace } from '../../api/driveRecords.ts'
import { fail } from '../document/fields.ts'
import { isArtifactFile } from '../files.ts'
import { isRooted, type LibraryDrive } from './drive.ts'
import { checkDriveId, DEEPEST_PATH, LIBRARY_FOLDER, tooManyFoldersText } from './rules.ts'
import {
  buildLibraryTree, hasStatus, unlessAbsent, walkLibrary, type ArtifactLibraryFolder, type LibraryItem,
  type LibrarySource, type RootedSource,
} from './walk.ts'

export type Places = ReturnType<typeof createPlaces>

export function createPlaces(drive: LibraryDrive, teamSpace: string | undefined) {
  async function libraryFolders(source: RootedSource): Promise<ArtifactLibraryFolder[]> {
    const tree = await drive.fetchFolders(source.space.space_id, source.folder.folder_id).catch(unlessAbsent)
    if (tree?.truncated) fail(tooManyFoldersText)
    const library = tree
      ? buildLibraryTree(source, { folders: tree.folders, files: [] })
      : await walkLibrary(source, drive.listFolderEntries)
    return library.folders
  }

  /** The room with the top of its library, or null when the person has no such room. */
  async function sourceOf(isWanted: (space: DriveSpace) => boolean): Promise<LibrarySource | null> {
    const space = (await drive.librarySpaces()).find(isWanted)
    return space ? drive.probe(space) : null
  }

  /** Without a room: the team's, or the person's own. Without a folder: the top of the library, made when it is missing. */
  async function resolveTarget(spaceId?: string, folderId?: string): Promise<ArtifactLibraryFolder> {
    const wanted = spaceId || teamSpace
    const source = await sourceOf(space => (wanted ? space.space_id === wanted : isOwn(space)))
    if (!source || !mayWrite(source.space)) {
      fail(!spaceId && teamSpace
        ? `Teamets bibliotekrom (${teamSpace}) finnes ikke for deg, eller du kan ikke skrive der. `
          + 'Be om tilgang, eller fjern ZELTO_ARTIFACTS_SPACE.'
        : 'Velg et rom du kan skrive til i Zelto Drive.')
    }
    const { space } = source
    if (folderId) {
      const folders = isRooted(source) ? await libraryFolders(source) : []
      return folders.find(({ folder }) => folder.folder_id === folderId)
        ?? fail('Mappen finnes ikke i dette artifact-biblioteket.')
    }
    const folder = source.folder ?? (await drive.ensureFolder(space.space_id, undefined, LIBRARY_FOLDER))
    return { space, folder, path: [] }
  }

  async function existingArtifact(fileId: string): Promise<LibraryItem> {
    const { file } = await drive.driveJson<{ file?: DriveFile }>(`/files/${checkDriveId(fileId)}`)
    if (!file || !isArtifactFile(file)) fail('Filen er ikke en aktiv artifact.')
    const source = await sourceOf(space => space.space_id === file.space_id)
    const folders = isRooted(source) ? await libraryFolders(source) : []
    const place = folders.find(({ folder }) => folder.folder_id === file.folder_id)
    return place ? { ...place, file } : fail('Artifacten finnes ikke i dette biblioteket.')
  }

  /** The names of the folders that a file lies in; null when that is no library. `known` saves asking twice. */
  async function folderPathOf(
    file: DriveFile,
    roots: ReadonlyMap<string, DriveFolder>,
    known: Map<string, Promise<DriveFolder | null>>,
  ): Promise<string[] | null> {
    const ask = (id: string) =>
      drive.driveJson<{ folder?: DriveFolder }>(`/folders/${checkDriveId(id)}`).then(
        answer => answer.folder ?? null,
        error => (hasStatus(error, 403, 404) ? null : Promise.reject(error)),
      )
    const names: string[] = []
    let id = file.folder_id
    for (let step = 0; id && step <= DEEPEST_PATH; step++) {
      if (id === roots.get(file.space_id)?.folder_id) return names
      if (!known.has(id)) known.set(id, ask(id))
      const folder = await known.get(id)!
      if (!folder || folder.space_id !== file.space_id || folder.status === 'trashed') return null
      names.unshift(folder.name)
      id = folder.parent_folder_id
    }
    return null
  }

  return { libraryFolders, sourceOf, resolveTarget, existingArtifact, folderPathOf }
}

const mayWrite = ({ permissions }: DriveSpace) => permissions?.includes('write') ?? false
const isOwn = (space: DriveSpace) =>
  space.kind === 'personal' && mayWrite(space) && (space.permissions?.includes('publish') ?? false)
