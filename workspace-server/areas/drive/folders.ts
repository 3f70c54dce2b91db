/*
 * Serves folders: making, counting, renaming, moving, trashing and restoring them. Folders form a
 * tree through place, which holds the id of the parent folder or, at the top, of the room. BELOW
 * walks that tree, and the counts, the check on moves and the trash all build on it. What is
 * trashed together shares one mark in trashed_with, the id of the folder it went with, and an
 * empty mark means live.
 */
import type { App, Core } from '../../core/core.ts'
import { optionalText, readBody, text } from '../../core/request.ts'
import { folderOf, placeIn, refusal, requireLive, requireRevision, spaceOf } from './access.ts'
import { findFolder, newId, touch } from './changes.ts'
import { foldCase, nameKey } from './nameKey.ts'
import { folderRecord } from './records.ts'
import type { FolderRow } from './tables.ts'

const LONGEST_NAME = 200

/** A folder and all below it, whatever lies in the trash. The folder's id is the one value. */
export const BELOW = `WITH RECURSIVE tree (id) AS (
  SELECT ? UNION ALL SELECT f.id FROM drive_folders f JOIN tree ON f.place = tree.id
) SELECT id FROM tree`

export function folderRoutes(app: App, core: Core) {
  const { db } = core

  app.post('/api/drive/spaces/:space/folders', async c => {
    const space = spaceOf(c, core, 'write').row
    const body = await readBody(c)
    const place = placeIn(core, space.id, optionalText(body.parent_folder_id))
    const name = folderName(body.name)
    if (isTaken(core, place, name)) throw refusal(409, 'Det finnes alt en mappe med dette navnet.')
    return c.json({ folder: folderRecord(addFolder(core, space.id, place, name)) })
  })

  app.get('/api/drive/folders/:folder', c => {
    const { row: folder } = folderOf(c, core, 'read')
    // Counts what shares the folder's own mark. For a live folder that is what is live below it,
    // for a trashed one what went into the trash along with it. The table name goes straight into
    // the SQL, so it must stay a fixed word from the code.
    const count = (table: string) =>
      db.get<{ count: number }>(
        `SELECT count(*) AS count FROM ${table} WHERE place IN (${BELOW}) AND trashed_with = ?`,
        folder.id,
        folder.trashed_with,
      )!.count
    return c.json({
      folder: folderRecord(folder),
      file_count: count('drive_files'),
      folder_count: count('drive_folders'),
    })
  })

  app.patch('/api/drive/folders/:folder', async c => {
    const { row: folder } = folderOf(c, core, 'write')
    const body = await readBody(c)
    requireRevision(folder, body)
    requireLive(folder)
    // What is not sent keeps its old value, so a rename and a move can come in one call, and both
    // are checked against the final name and place.
    const name = body.name === undefined ? folder.name : folderName(body.name)
    const place =
      body.parent_folder_id === undefined
        ? folder.place
        : placeIn(core, folder.space_id, optionalText(body.parent_folder_id))
    // BELOW includes the folder itself, so this refuses the folder as its own parent as well as
    // any folder under it. Such a ring would cut the branch off from the room and keep BELOW from
    // ending.
    if (db.all<{ id: string }>(BELOW, folder.id).some(({ id }) => id === place)) {
      throw refusal(400, 'En mappe kan ikke flyttes inn i seg selv.')
    }
    // The folder's own id is left out, otherwise changing "notes" to "Notes" would collide with
    // itself.
    if (isTaken(core, place, name, folder.id)) throw refusal(400, 'Det finnes alt en mappe med dette navnet.')
    db.transaction(() => {
      db.run(
        'UPDATE drive_folders SET name = ?, name_key = ?, search = ?, place = ?, revision = revision + 1 WHERE id = ?',
        name,
        nameKey(name),
        foldCase(name),
        place,
        folder.id,
      )
      touch(core, folder.space_id)
    })
    return c.json({ folder: folderRecord(findFolder(core, folder.id)!) })
  })

  /** Moves everything below that is in one state into the other, and answers how many files that were. */
  const setTrashed = (folder: FolderRow, to: string) => {
    const move = (table: string, column: string) =>
      db.run(
        `UPDATE ${table} SET trashed_with = ?, revision = revision + 1 WHERE trashed_with = ? AND ${column} IN (${BELOW})`,
        to,
        folder.trashed_with,
        folder.id,
      )
    move('drive_folders', 'id')
    touch(core, folder.space_id)
    return move('drive_files', 'place')
  }

  app.post('/api/drive/folders/:folder/trash', async c => {
    const { row: folder } = folderOf(c, core, 'delete')
    requireRevision(folder, await readBody(c))
    // A folder already in the trash is left alone and counts 0 files.
    const count = folder.trashed_with ? 0 : db.transaction(() => setTrashed(folder, folder.id))
    return c.json({ folder: folderRecord(findFolder(core, folder.id)!), file_count: count })
  })

  app.post('/api/drive/folders/:folder/restore', async c => {
    const { row: folder } = folderOf(c, core, 'delete')
    requireRevision(folder, await readBody(c))
    const count = !folder.trashed_with
      ? 0
      : db.transaction(() => {
          // The place is set first, but the mark sought is still the old one from the row in
          // memory. A subfolder taken out of a trashed parent lands at the room's root with its
          // own contents.
          db.run('UPDATE drive_folders SET place = ? WHERE id = ?', livePlace(core, folder), folder.id)
          return setTrashed(folder, '')
        })
    return c.json({ folder: folderRecord(findFolder(core, folder.id)!), file_count: count })
  })
}

export function addFolder(core: Core, spaceId: string, place: string, name: string, encryption?: string): FolderRow {
  const id = newId()
  core.db.transaction(() => {
    core.db.run(
      'INSERT INTO drive_folders (id, space_id, place, name, name_key, search, encryption) VALUES (?, ?, ?, ?, ?, ?, ?)',
      id,
      spaceId,
      place,
      name,
      nameKey(name),
      foldCase(name),
      encryption,
    )
    touch(core, spaceId)
  })
  return findFolder(core, id)!
}

/** Where something comes back to: its old place, or the room's root when that is gone. */
export function livePlace(core: Core, { space_id, place }: { space_id: string; place: string }): string {
  // At the top level the place is the room's id, so there is no folder to look up.
  return place === space_id || findFolder(core, place)?.trashed_with ? space_id : place
}

function folderName(value: unknown): string {
  const name = text(value).trim()
  if (!name || name.length > LONGEST_NAME) throw refusal(400, `Mappen trenger et navn på høyst ${LONGEST_NAME} tegn.`)
  return name
}

/** Folders that lie together are told apart by name, whatever the case. */
function isTaken({ db }: Core, place: string, name: string, except = ''): boolean {
  return Boolean(
    db.get(
      `SELECT 1 FROM drive_folders WHERE place = ? AND trashed_with = '' AND search = ? AND id <> ?`,
      place,
      foldCase(name),
      except,
    ),
  )
}
