/** The few ways in which files come and change, whichever road they take. */
import { randomBytes } from 'node:crypto'
import { fileKindOf } from '../../../common/fileKinds.ts'
import type { Core } from '../../core/core.ts'
import { refusal } from './access.ts'
import { foldCase, nameKey } from './nameKey.ts'
import { keepPageText } from './pageText.ts'
import type { FileRow, FolderRow, VersionRow } from './tables.ts'

/**
 * Twelve random bytes come out as 16 characters of base64url, without padding, so an id can stand
 * in a path as it is.
 */
export const newId = () => randomBytes(12).toString('base64url')

/**
 * The `!` hides a missing row from the type checker, so this is for ids that are known to exist;
 * `findFolder` leaves the check to its caller.
 */
export const findFile = ({ db }: Core, id: string) => db.get<FileRow>('SELECT * FROM drive_files WHERE id = ?', id)!
export const findFolder = ({ db }: Core, id: string) =>
  db.get<FolderRow>('SELECT * FROM drive_folders WHERE id = ?', id)

/**
 * Asks for the version and the file together, so the id of another file's version gets the same
 * 404 as one that doesn't exist.
 */
export function versionOf({ db }: Core, file: FileRow, id: string): VersionRow {
  const version = db.get<VersionRow>('SELECT * FROM drive_versions WHERE id = ? AND file_id = ?', id, file.id)
  if (!version) throw refusal(404, 'Versjonen finnes ikke.')
  return version
}

/** Whoever watches the room hears that something in it is different. */
export function touch({ db }: Core, spaceId: string) {
  db.run('UPDATE drive_spaces SET changes = changes + 1 WHERE id = ?', spaceId)
}

/** Notes who did what with a file. `detail` is read by everybody who may read the file. */
export function note({ clock, db }: Core, fileId: string, actor: string, action: string, detail?: string) {
  db.run(
    'INSERT INTO drive_activity (file_id, action, actor, at, detail) VALUES (?, ?, ?, ?, ?)',
    fileId,
    action,
    actor,
    clock.iso(),
    detail,
  )
}

/** A body that is stored already, under the version's id unless `body` names another, and what it is. */
export type NewVersion = { id: string; filename: string; mimeType: string; size: number; body?: string }

export type NewFile = NewVersion & {
  fileId?: string
  author: string
  spaceId: string
  place: string
  title?: string
  /** One key makes one file, however often and by whichever road it comes. */
  key?: string
}

/**
 * The body has to lie in `bodies` before this is called; here only the rows are written, all in
 * one transaction. A key that this author used before gives back the file it made, and nothing is
 * inserted or noted a second time.
 */
export function addFile(core: Core, file: NewFile): FileRow {
  const { bodies, clock, db } = core
  return db.transaction(() => {
    const known = file.key && fileOfKey(core, file.author, file.key)
    if (known) {
      // The repeated upload has stored its body once more, under a new id that no version will
      // name, so it is removed. If the ids are equal, the body is the one the file uses now and
      // must stay.
      if (known.version_id !== file.id) bodies.remove(file.id)
      return known
    }
    const id = file.fileId ?? newId()
    // `||` and not `??`: a title of blanks is trimmed to an empty string, and that too must give
    // way to the filename.
    const title = file.title?.trim() || file.filename
    db.run(
      `INSERT INTO drive_files (id, space_id, place, title, name_key, search, filename, mime_type, tone, byte_size,
         version_id, version_no, created_by, created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 1, ?, ?, ?)`,
      id,
      file.spaceId,
      file.place,
      title,
      nameKey(title),
      searchText(title, file.filename),
      file.filename,
      file.mimeType,
      fileKindOf(file.mimeType, file.filename).tone,
      file.size,
      file.id,
      file.author,
      clock.iso(),
      clock.iso(),
    )
    // Number 1 here has to agree with the `version_no` of 1 in the insert above, and `file.id` is
    // the version's id, not the file's.
    storeVersion(core, id, 1, file.author, file)
    if (file.key) db.run('INSERT INTO drive_keys (email, key, file_id) VALUES (?, ?, ?)', file.author, file.key, id)
    note(core, id, file.author, 'file.upload')
    touch(core, file.spaceId)
    // Read back rather than put together here, because columns that the insert leaves out, such as
    // the revision, are filled in by the table.
    return findFile(core, id)
  })
}

export function fileOfKey({ db }: Core, email: string, key: string): FileRow | undefined {
  return db.get<FileRow>(
    'SELECT f.* FROM drive_keys k JOIN drive_files f ON f.id = k.file_id WHERE k.email = ? AND k.key = ?',
    email,
    key,
  )
}

/**
 * Stores the version and makes it the current one in a single transaction. It doesn't compare
 * revisions; a caller that cares must have done so before.
 */
export function addVersion(core: Core, file: FileRow, author: string, version: NewVersion): FileRow {
  return core.db.transaction(() => {
    // Counts from the highest number and not from the file's `version_no`, which falls when an old
    // version is made current. With versions 1 and 2 and version 1 current, the next is 3, not a
    // second 2.
    const highest = core.db.get<{ number: number }>(
      'SELECT max(number) AS number FROM drive_versions WHERE file_id = ?',
      file.id,
    )!
    // Must come first: `makeCurrent` looks the version up by its id and refuses with 404 if the
    // row isn't there.
    storeVersion(core, file.id, highest.number + 1, author, version)
    return makeCurrent(core, file, author, version.id, 'file.version')
  })
}

/** The file takes over this version's name, type and size; its title stays. */
export function makeCurrent(core: Core, file: FileRow, author: string, versionId: string, action: string): FileRow {
  const version = versionOf(core, file, versionId)
  return change(
    core,
    file,
    author,
    action,
    {
      version_id: versionId,
      version_no: version.number,
      filename: version.filename,
      mime_type: version.mime_type,
      tone: fileKindOf(version.mime_type, version.filename).tone,
      byte_size: version.byte_size,
      search: searchText(file.title, version.filename),
    },
    `v${version.number}`,
  )
}

/**
 * The sort key and the search text are both derived from the title, so they are written along with
 * it; otherwise lists and searches would go on using the old name.
 */
export function rename(core: Core, file: FileRow, author: string, title: string): FileRow {
  const search = searchText(title, file.filename)
  return change(core, file, author, 'file.rename', { title, name_key: nameKey(title), search }, title)
}

/** Writes these columns. Every change that goes through here counts as one for the file's revision. */
export function change(
  core: Core,
  file: FileRow,
  author: string,
  action: string,
  columns: Partial<FileRow>,
  detail?: string,
): FileRow {
  const { clock, db } = core
  return db.transaction(() => {
    // The array of assignments joins itself with commas inside the template, so `title` and
    // `search` become `title = ?,search = ?`. Keys and values come in the same order, which keeps
    // each value at its own column. The keys become part of the SQL, so they must be column names
    // chosen in code, and at least one is needed.
    db.run(
      `UPDATE drive_files SET ${Object.keys(columns).map(name => `${name} = ?`)}, updated_at = ?,
         revision = revision + 1 WHERE id = ?`,
      ...Object.values(columns),
      clock.iso(),
      file.id,
    )
    note(core, file.id, author, action, detail)
    touch(core, file.space_id)
    return findFile(core, file.id)
  })
}

function storeVersion(core: Core, fileId: string, number: number, author: string, version: NewVersion) {
  const { clock, db } = core
  // Two versions may name one body; without `body` the version's own id is the name it was stored
  // under.
  const body = version.body ?? version.id
  keepPageText(core, version.id, body, version.mimeType)
  db.run(
    `INSERT INTO drive_versions (id, file_id, number, body, filename, mime_type, byte_size, created_by, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    version.id,
    fileId,
    number,
    body,
    version.filename,
    version.mimeType,
    version.size,
    author,
    clock.iso(),
  )
}

/** What a search looks through. */
export function searchText(title: string, filename: string): string {
  return foldCase(`${title}\n${filename}`)
}
