/** Every folder and page of one room's library. What doesn't fit together ends the walk: half a library isn't one. */
import type { DriveFile, DriveFolder, DriveListing, DriveSpace, DriveTree } from '../../api/driveRecords.ts'
import { fail } from '../document/fields.ts'
import { isArtifactFile } from '../files.ts'
import { DEEPEST_PATH, MOST_FOLDERS, tooManyFoldersText } from './rules.ts'

/** A room; `folder` is the top of its library, or null when it has none. */
export type LibrarySource = { space: DriveSpace; folder: DriveFolder | null }
/** `path` has the names below the top, where it is empty. */
export type ArtifactLibraryFolder = { space: DriveSpace; folder: DriveFolder; path: string[] }
export type LibraryItem = ArtifactLibraryFolder & { file: DriveFile }
export type Library = { folders: ArtifactLibraryFolder[]; items: LibraryItem[] }

export type RootedSource = LibrarySource & { folder: DriveFolder }

type List = (spaceId: string, folderId: string) => Promise<Pick<DriveListing, 'folders' | 'files'>>
type Tree = (spaceId: string, folderId: string) => Promise<Pick<DriveTree, 'folders' | 'files' | 'truncated'>>

const AT_ONCE = 6
const repeatedPageText = 'Drive returnerte samme side flere ganger.'
const circleText = 'Drive returnerte en sirkulær mappestruktur.'
const foreignFolderText = 'Drive returnerte en mappe utenfor biblioteket.'

/** Asks for the whole tree at once, and goes from folder to folder where the server can't answer that. */
export async function walkLibrary(source: RootedSource, list: List, tree?: Tree): Promise<Library> {
  const whole = await tree?.(source.space.space_id, source.folder.folder_id).catch(unlessAbsent)
  if (whole) return whole.truncated ? fail(tooManyFoldersText) : buildLibraryTree(source, whole)

  const { space, folder: root } = source
  const folders: ArtifactLibraryFolder[] = []
  const items: LibraryItem[] = []
  const visited = new Set<string>()
  const queue: ArtifactLibraryFolder[] = [{ space, folder: root, path: [] }]
  while (queue.length > 0) {
    const group = queue.splice(0, AT_ONCE)
    for (const entry of group) {
      if (visited.has(entry.folder.folder_id)) fail(circleText)
      visited.add(entry.folder.folder_id)
      if (visited.size > MOST_FOLDERS + 1 || entry.path.length > DEEPEST_PATH) fail(tooManyFoldersText)
      folders.push(entry)
    }
    const listings = await Promise.all(group.map(({ folder }) => list(space.space_id, folder.folder_id)))
    for (const [index, listing] of listings.entries()) {
      const { folder, path } = group[index]!
      const isHere = (spaceId: string | undefined, place: string | null | undefined) =>
        spaceId === space.space_id && place === folder.folder_id
      for (const file of listing.files) {
        if (isArtifactFile(file) && isHere(file.space_id, file.folder_id)) items.push({ space, folder, path, file })
      }
      for (const below of listing.folders) {
        if (!isHere(below.space_id, below.parent_folder_id)) fail(foreignFolderText)
        queue.push({ space, folder: below, path: [...path, below.name] })
      }
    }
  }
  return { folders, items }
}

/** `listing` has parents before their children. */
export function buildLibraryTree(source: RootedSource, listing: Pick<DriveTree, 'folders' | 'files'>): Library {
  const { space, folder: root } = source
  const known = new Map<string, ArtifactLibraryFolder>([[root.folder_id, { space, folder: root, path: [] }]])
  for (const folder of listing.folders) {
    const parent = known.get(folder.parent_folder_id ?? '')
    if (folder.space_id !== space.space_id || !parent) fail(foreignFolderText)
    if (known.has(folder.folder_id)) fail(circleText)
    if (parent.path.length >= DEEPEST_PATH || known.size > MOST_FOLDERS) fail(tooManyFoldersText)
    known.set(folder.folder_id, { space, folder, path: [...parent.path, folder.name] })
  }
  const items = listing.files.filter(isArtifactFile).map((file): LibraryItem => {
    const place = known.get(file.folder_id ?? '')
    if (!place || file.space_id !== space.space_id) fail('Drive returnerte en fil utenfor biblioteket.')
    return { ...place, file }
  })
  return { folders: [...known.values()], items }
}

/** Everything in a list that comes in pages. */
export async function allPages<Page extends DriveListing>(ask: (cursor: string | null) => Promise<Page>): Promise<Page> {
  const first = await ask(null)
  const all = { ...first, folders: [...first.folders], files: [...first.files], next_cursor: null }
  const seen = new Set<string>()
  for (let cursor = first.next_cursor; cursor; ) {
    if (seen.has(cursor)) fail(repeatedPageText)
    seen.add(cursor)
    const page = await ask(cursor)
    all.folders.push(...page.folders)
    all.files.push(...page.files)
    cursor = page.next_cursor
  }
  return all
}

/** A whole tree: its folders come with the first page alone, and a tree that was cut has no use for its files. */
export async function wholeTree(ask: (cursor: string | null) => Promise<DriveTree>): Promise<DriveTree> {
  const first = await ask(null)
  if (first.truncated) return { ...first, files: [], next_cursor: null }
  const rest = await allPages(async cursor => {
    const page = cursor ? await ask(cursor) : first
    return { ...page, folders: [] }
  })
  return { ...rest, folders: first.folders }
}

/** Null for a server that doesn't know the call. */
export function unlessAbsent(error: unknown): null {
  if (hasStatus(error, 404, 405)) return null
  throw error
}

export const hasStatus = (error: unknown, ...statuses: number[]): boolean =>
  statuses.includes((error as { status?: number } | null)?.status ?? 0)
