/** A page that is out of use says why, and lies in the archive of its module. */
import { checkWord, fail, isGiven } from '../document/fields.ts'
import { normalizeTags } from '../document/normalize.ts'
import { archiveReasons, type ArchiveBlock } from '../document/types.ts'
import { isRooted } from './drive.ts'
import { mergeAndSave, type Merging } from './merging.ts'
import type { Places } from './places.ts'
import { ARCHIVE_FOLDER, hasArchiveFolder, hasName } from './rules.ts'
import { mayWrite, type FileAnswer } from './saving.ts'
import type { ArtifactLibraryFolder, LibraryItem } from './walk.ts'

/**
 * Everything but the id comes in unchecked: `reason` has to pass `checkWord`, `note`, `by` and
 * `superseded_by` are turned into strings, and `tags` go through `normalizeTags`.
 */
export type ArchiveArguments = {
  file_id: string
  reason?: unknown
  note?: unknown
  by?: unknown
  /** A file id or a task key. */
  superseded_by?: unknown
  tags?: unknown
}

/**
 * Both directions save the document first and move the page second. When the move fails, the new
 * status is therefore stored already while the page still lies in its old folder.
 */
export function createArchiving({ places, merging, move, createFolder }: {
  places: Places
  merging: (fileId: string) => Merging
  move: (to: { file_id: string; revision: unknown; folder_id: string }) => Promise<FileAnswer>
  createFolder: (folder: { name: string; space_id: string; parent_folder_id: string }) => Promise<ArtifactLibraryFolder>
}) {
  /** The folders of the page's library, and the one at its top in which the page lies. */
  async function modulesOf({ space, path: [name] }: LibraryItem) {
    const source = await places.sourceOf(({ space_id: id }) => id === space.space_id)
    if (!isRooted(source)) fail('Artifacten finnes ikke i dette biblioteket.')
    const folders = await places.libraryFolders(source)
    // A page directly in the root has an empty path, so `name` is undefined and no folder matches;
    // `archive` turns such pages away before it gets here.
    const top = folders.find(({ path }) => path.length === 1 && path[0] === name)
    return { folders, top: top ?? fail(`Fant ikke mappen «${name}» i biblioteket.`) }
  }

  async function archiveFolderFor(page: LibraryItem): Promise<ArtifactLibraryFolder> {
    const { folders, top } = await modulesOf(page)
    // Depth and parent both count: an archive folder deeper down, or one in another module, is not
    // taken for this module's.
    const known = folders.find(({ folder, path }) =>
      path.length === 2 && folder.parent_folder_id === top.folder.folder_id && hasName(folder, ARCHIVE_FOLDER))
    return known ?? createFolder({
      name: ARCHIVE_FOLDER,
      space_id: page.space.space_id,
      parent_folder_id: top.folder.folder_id,
    })
  }

  async function moveSaved({ file }: FileAnswer, pageId: string, { folder, path }: ArtifactLibraryFolder) {
    // The save comes with a revision of its own, so the move names that one and not the revision
    // the page was found with.
    const moved = await move({ file_id: pageId, revision: file?.revision, folder_id: folder.folder_id })
    return { file: moved.file, path, moved: true }
  }

  return {
    async archive({ file_id: id, reason, note, by, superseded_by, tags: given }: ArchiveArguments) {
      // Made once, outside `change`, so the saved document and the answer carry the same block and
      // the same time.
      const block: ArchiveBlock = {
        reason: checkWord(reason, 'reason', archiveReasons),
        at: new Date().toISOString(),
        ...textsOf({ note, by, superseded_by }),
      }
      const page = await places.existingArtifact(id)
      if (!mayWrite(page.file)) fail('Du kan ikke arkivere denne siden.')
      if (page.path.length === 0) {
        fail('Siden ligger i Artifacts-roten. Flytt den til modulen sin først, så arkivet blir modulens.')
      }
      const newTags = normalizeTags(given)
      const { saved, document, merged } = await mergeAndSave(merging(id), {
        need: 'Denne siden har ingen redigerbart dokument, og kan ikke få en grunn. Flytt den til Arkiv med artifacts_move.',
        change(current) {
          // Tags are added, never replaced: ['a', 'b'] with ['b', 'c'] gives ['a', 'b', 'c']. With
          // none on either side the document gets no `tags` field.
          const tags = [...new Set([...(current.tags ?? []), ...newTags])]
          return { document: { ...current, status: 'archived', archive: block, ...(tags.length > 0 && { tags }) } }
        },
      })
      // A page that lies in an archive already gets the new block but stays where it is.
      const place = hasArchiveFolder(page.path)
        ? { file: saved.file, path: page.path, moved: false }
        : await moveSaved(saved, id, await archiveFolderFor(page))
      return { ...place, archive: block, tags: document.tags ?? [], ...(merged && { merged }) }
    },

    async unarchive({ file_id: id, folder_id: folderId }: { file_id: string; folder_id?: string }) {
      const page = await places.existingArtifact(id)
      if (!mayWrite(page.file)) fail('Du kan ikke hente fram denne siden.')
      const { saved, merged } = await mergeAndSave(merging(id), {
        need: 'Denne siden har ingen redigerbart dokument. Flytt den med artifacts_move.',
        // Taking `archive` out of the rest drops the whole block; tags that were added on
        // archiving stay.
        change: ({ archive: _archive, ...current }) => ({ document: { ...current, status: 'active' } }),
      })
      // A given folder wins. Without one, a page from the archive goes to the top folder of its
      // module, because the block doesn't record where it lay before; a page outside the archive
      // isn't moved.
      const place = folderId || hasArchiveFolder(page.path)
        ? await moveSaved(saved, id, folderId
          ? await places.resolveTarget(page.space.space_id, folderId)
          : (await modulesOf(page)).top)
        : { file: saved.file, path: page.path, moved: false }
      return { ...place, ...(merged && { merged }) }
    },
  }
}

/**
 * Values that aren't given leave no key behind, so the block holds no undefined fields.
 */
const textsOf = (values: Readonly<Record<string, unknown>>): Partial<ArchiveBlock> =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => isGiven(value)).map(([name, value]) => [name, String(value)]))
