/*
 * Answers the calls that list files: a room or folder, a folder's whole tree, search, favourites,
 * shared files and recent ones. Conditions are built as Wanted pieces, SQL with its values, and
 * joined by all. rowsAfter then fetches the rows that come after the cursor, one more than the
 * page holds, to learn whether there is a next page. The lists across rooms get their limits from
 * readable or from the person's own grants, since no single room is checked for them.
 */
import type { App, Call, Core } from '../../core/core.ts'
import { optionalText, pageSize } from '../../core/request.ts'
import { accessOf, folderOf, refusal, requireUnlocked, spaceOf, type Access } from './access.ts'
import { findFolder, searchText } from './changes.ts'
import { BELOW } from './folders.ts'
import { foldCase } from './nameKey.ts'
import { snippetOf } from './pageText.ts'
import { readCursor, rowsAfter, writeCursor, type Order, type Wanted } from './paging.ts'
import { emailOfUser, fileRecords, folderRecord } from './records.ts'
import type { FileRow, FolderRow } from './tables.ts'

/** A file, and when it was shared where that is asked. */
type ListedFile = FileRow & { shared_at?: string }
/**
 * The key in the cursor is read from the row by this column, so it must be one that the listed
 * rows carry.
 */
type FileOrder = Order & { by: keyof ListedFile }

/** What lists can be sorted by, and the column that keeps that order. */
const SORTS: Record<string, keyof FileRow> = { name: 'name_key', updated_at: 'updated_at', byte_size: 'byte_size' }
const NEWEST_FIRST: FileOrder = { by: 'updated_at', descending: true }
const MOST_FOLDERS_IN_TREE = 1000
const RECENT_MS = 30 * 24 * 3_600_000

/** Every list of files: a folder's, the trash, and those across rooms. */
export function listingRoutes(app: App, core: Core) {
  const { clock, db } = core

  app.get('/api/drive/spaces/:space/files', c => {
    const { row: space, access } = spaceOf(c, core, 'read')
    const folderId = c.req.query('folder_id')
    const folder = folderId ? findFolder(core, folderId) : undefined
    // An unknown folder has no space_id and is refused in the same way as one from another room.
    if (folderId && folder?.space_id !== space.id) throw refusal(404, 'Mappen finnes ikke.')
    if (folder) requireUnlocked(folder)
    const inTrash = c.req.query('trashed') === '1'
    if (folder?.trashed_with && !inTrash) throw refusal(404, 'Mappen ligger i papirkurven.')

    const sort = c.req.query('sort')
    // Without a sort the newest come first. With one the order is ascending unless dir is desc.
    const by = sort ? SORTS[sort] : 'updated_at'
    if (!by) throw refusal(400, 'Listen kan ikke sorteres slik.')
    const descending = sort ? c.req.query('dir') === 'desc' : true
    const order = { by, descending }

    const query = optionalText(foldCase(c.req.query('q') ?? '').trim())
    const place = placeWanted(space.id, folder, inTrash, Boolean(query))
    // Used for folders and files alike, so it may only name columns that both tables have. The
    // filters concern files and are kept apart.
    const inPlace = all(place, query ? { where: 'instr(t.search, ?)', values: [query] } : null)
    const filters = filtersOf(c, core)

    // The order is the name under which the cursor is written and read, which ties a cursor to the
    // order it was made for.
    const name = JSON.stringify(order)
    const limit = pageSize(c)
    const mark = readCursor(c, name)
    // Folders come before files, so a cursor that stands among the files means the folders are
    // done. With filters on there are no folders at all. They go by name whatever the files are
    // sorted by, and backwards only when the list is sorted by name that way.
    const folders =
      filters || mark?.list === 'files'
        ? []
        : rowsAfter<FolderRow>(
            core,
            { ...inPlace, from: 'drive_folders' },
            { by: 'name_key', descending: by === 'name_key' && descending },
            mark,
            limit + 1,
          )
    const files = rowsAfter<FileRow>(
      core,
      { ...all(inPlace, filters), from: 'drive_files' },
      order,
      mark?.list === 'files' ? mark : null,
      limit + 1 - folders.length,
    )
    const more = folders.length + files.length > limit
    if (more) (files.length ? files : folders).pop()
    const lastFile = files.at(-1)
    // If the dropped row was the only file, the page ends on a folder. The next call then finds no
    // folders after it and starts with the first file.
    const last = lastFile
      ? { list: 'files', key: lastFile[by], id: lastFile.id }
      : { list: 'folders', key: folders.at(-1)?.name_key ?? '', id: folders.at(-1)?.id ?? '' }
    return c.json({
      files: fileRecords(core, access, files),
      folders: folders.map(folderRecord),
      next_cursor: more ? writeCursor(name, last) : null,
    })
  })

  /** All folders below one, the upper ones first, and a page of the files in them. */
  app.get('/api/drive/spaces/:space/folders/:folder/tree', c => {
    const { row: folder, access } = folderOf(c, core, 'read', 403)
    const mark = readCursor(c, 'tree')
    // Folders come with the first page alone, and later pages hold just files. One folder more
    // than the limit is fetched to tell whether the tree was cut off. Depth 0 is the folder itself
    // and is left out.
    const folders = mark
      ? []
      : db.all<FolderRow>(
          `WITH RECURSIVE tree (id, depth) AS (
             SELECT ?, 0 UNION ALL
             SELECT f.id, depth + 1 FROM drive_folders f JOIN tree ON f.place = tree.id AND f.trashed_with = ''
           ) SELECT f.* FROM tree JOIN drive_folders f ON f.id = tree.id WHERE depth > 0 ORDER BY depth LIMIT ?`,
          folder.id,
          MOST_FOLDERS_IN_TREE + 1,
        )
    const wanted = { where: `t.place IN (${BELOW}) AND t.trashed_with = ''`, values: [folder.id] }
    // Ids stay the same when a file is renamed or edited, so such changes do not shift files
    // between pages.
    return c.json({
      ...filePage(c, core, access, wanted, { by: 'id', descending: false }, 'tree', pageSize(c, 1000, 1000)),
      folders: folders.slice(0, MOST_FOLDERS_IN_TREE).map(folderRecord),
      truncated: folders.length > MOST_FOLDERS_IN_TREE,
    })
  })

  app.get('/api/drive/search', c => {
    const access = accessOf(c.var.me, core)
    const query = foldCase(c.req.query('q') ?? '').trim()
    if (!query) throw refusal(400, 'Skriv hva du leter etter.')
    const spaceId = c.req.query('space_id')
    // A room only narrows what the person can read already, so a room without access gives an
    // empty list. The query is bound twice, for the name and for the page text of the current
    // version.
    const wanted = all(
      readable(access),
      {
        where: `(instr(t.search, ?) OR t.version_id IN (SELECT version_id FROM drive_page_texts WHERE instr(search, ?)))`,
        values: [query, query],
      },
      spaceId ? { where: 't.space_id = ?', values: [spaceId] } : null,
      filtersOf(c, core),
    )
    const page = filePage(c, core, access, wanted, NEWEST_FIRST, 'search')
    const files = page.files.map(file => {
      // This has to agree with the search column in the database. A file that does not match here
      // is taken to have matched by its text, and the lookup below relies on that row being there.
      if (searchText(file.title, file.filename).includes(query)) return { ...file, matched: ['name'] }
      const { text } = db.get<{ text: string }>(
        'SELECT text FROM drive_page_texts WHERE version_id = ?',
        file.current_version_id,
      )!
      return { ...file, matched: ['content'], snippet: snippetOf(text, query) }
    })
    return c.json({ ...page, files, folders: [] })
  })

  app.get('/api/drive/favorites', c => {
    const access = accessOf(c.var.me, core)
    // A marked file that the person can no longer read, or that lies in the trash, is left out,
    // but the mark stays.
    const marked = { where: 't.id IN (SELECT file_id FROM drive_favorites WHERE email = ?)', values: [c.var.me] }
    return c.json({ ...filePage(c, core, access, all(readable(access), marked), NEWEST_FIRST, 'favorites'), folders: [] })
  })

  app.get('/api/drive/shared-with-me', c => {
    const access = accessOf(c.var.me, core)
    const grants = [...access.files.values()].filter(grant => grant.created_by !== c.var.me).map(({ id }) => id)
    // The grants are joined inside from, so that shared_at becomes a column to sort by. Its
    // placeholder comes before where, which fits the order of values. A changed role keeps the
    // grant's created_at, so the file does not move up the list.
    const wanted = {
      from: `(SELECT f.*, g.created_at AS shared_at FROM drive_grants g JOIN drive_files f ON f.id = g.target
              WHERE g.id IN (SELECT value FROM json_each(?)))`,
      where: `t.trashed_with = ''`,
      values: [JSON.stringify(grants)],
    }
    const order = { by: 'shared_at', descending: true } as const
    return c.json({ ...filePage(c, core, access, wanted, order, 'shared'), folders: [] })
  })

  app.get('/api/drive/recent', c => {
    const access = accessOf(c.var.me, core)
    const since = { where: 't.updated_at >= ?', values: [clock.iso(clock.now() - RECENT_MS)] }
    return c.json({ ...filePage(c, core, access, all(readable(access), since), NEWEST_FIRST, 'recent'), folders: [] })
  })
}

/** One page of files from anywhere. */
function filePage(
  c: Call,
  core: Core,
  access: Access,
  wanted: Wanted,
  order: FileOrder,
  name: string,
  limit = pageSize(c),
) {
  // A from in wanted replaces drive_files, because it is spread last.
  const files = rowsAfter<ListedFile>(core, { from: 'drive_files', ...wanted }, order, readCursor(c, name), limit + 1)
  const more = files.length > limit
  if (more) files.pop()
  const last = files.at(-1)
  return {
    files: fileRecords(core, access, files),
    next_cursor: more && last ? writeCursor(name, { list: 'files', key: last[order.by]!, id: last.id }) : null,
  }
}

/**
 * The room's trash shows what was trashed by itself, marked with its own id, also when a live
 * folder is named. In a trashed folder the same mark as the folder's is wanted. A search looks at
 * all levels below, while a plain list stays on one.
 */
function placeWanted(spaceId: string, folder: FolderRow | undefined, inTrash: boolean, withAllBelow: boolean): Wanted {
  // The room's trash is one list. What went with a folder is found in that folder.
  if (inTrash && !folder?.trashed_with) {
    return { where: `t.space_id = ? AND t.trashed_with <> '' AND t.trashed_with = t.id`, values: [spaceId] }
  }
  const trashedWith = folder?.trashed_with ?? ''
  if (!withAllBelow) return { where: 't.place = ? AND t.trashed_with = ?', values: [folder?.id ?? spaceId, trashedWith] }
  return folder
    ? { where: `t.place IN (${BELOW}) AND t.trashed_with = ?`, values: [folder.id, trashedWith] }
    : { where: `t.space_id = ? AND t.trashed_with = ''`, values: [spaceId] }
}

/** What a person can read, in rooms of theirs or because somebody shared it. */
function readable({ spaces, files }: Access): Wanted {
  return {
    where: `t.trashed_with = '' AND (t.space_id IN (SELECT value FROM json_each(?)) OR t.id IN (SELECT value FROM json_each(?)))`,
    values: [JSON.stringify(spaces), JSON.stringify([...files.keys()])],
  }
}

/** What the call wants to see of the files; null when it wants them all. */
function filtersOf(c: Call, { clock }: Core): Wanted | null {
  const { type, person, since } = c.req.query()
  const after = since ? Date.parse(since) : 0
  if (Number.isNaN(after)) throw refusal(400, 'Ugyldig tidspunkt.')
  const filters = all(
    type ? { where: 't.tone = ?', values: [type] } : null,
    person ? { where: 't.created_by = ?', values: [emailOfUser(person)] } : null,
    since ? { where: 't.updated_at >= ?', values: [clock.iso(after)] } : null,
  )
  return filters.where ? filters : null
}

/**
 * Conditions and values are joined in the same order, so the placeholders match. A part with OR
 * must bring its own brackets, as AND binds tighter. A from is not carried over, so the caller has
 * to add it.
 */
function all(...parts: (Wanted | null)[]): Wanted {
  const wanted = parts.filter(part => part !== null)
  return { where: wanted.map(({ where }) => where).join(' AND '), values: wanted.flatMap(({ values }) => values) }
}
