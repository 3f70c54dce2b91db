/** Rooms, folders and files as the client gets them. */
import type { Core } from '../../core/core.ts'
import type { Access } from './access.ts'
import { hasThumbnail } from './thumbnails.ts'
import type { FileRow, FolderRow, GrantRow, SpaceRow, VersionRow } from './tables.ts'

/**
 * Permissions come from `access` and not from the row, so the same room can give different records
 * to different readers.
 */
export function spaceRecord(access: Access, space: SpaceRow) {
  const { id, name, kind, company } = space
  return { space_id: id, name, kind, company_slug: company, permissions: access.ofSpace(space) }
}

/**
 * A non-null `trashed_with` is all that makes a folder trashed here. The value itself is not
 * passed on.
 */
export function folderRecord({ id, space_id, place, name, revision, encryption, trashed_with }: FolderRow) {
  return {
    folder_id: id,
    space_id,
    parent_folder_id: folderIdOf({ space_id, place }),
    name,
    revision,
    encryption,
    status: trashed_with ? 'trashed' : 'active',
  }
}

/**
 * It goes through the list version, so a file read alone has the same fields as one in a list. One
 * row in gives one record out, which is why the `!` holds.
 */
export function fileRecord(core: Core, access: Access, file: FileRow) {
  return fileRecords(core, access, [file])[0]!
}

/**
 * Two queries serve the whole list instead of two for each file. The ids travel as one JSON array
 * in one parameter, so the SQL stays the same however many files there are. Records come back in
 * the order of `files`, and an empty list gives an empty one.
 */
export function fileRecords({ db, people }: Core, access: Access, files: FileRow[]) {
  const ids = JSON.stringify(files.map(file => file.id))
  const favorites = new Set(
    db
      .all<{ file_id: string }>(
        'SELECT file_id FROM drive_favorites WHERE email = ? AND file_id IN (SELECT value FROM json_each(?))',
        access.me,
        ids,
      )
      .map(row => row.file_id),
  )
  // A file without comments has no group and so no entry here; the record falls back to 0.
  const comments = new Map(
    db
      .all<{ file_id: string; count: number }>(
        `SELECT file_id, count(*) AS count FROM drive_comments WHERE file_id IN (SELECT value FROM json_each(?))
         GROUP BY file_id`,
        ids,
      )
      .map(row => [row.file_id, row.count]),
  )
  return files.map(file => {
    const grant = access.files.get(file.id)
    // A grant that the reader made does not count as shared with them, and the three `shared_`
    // fields are then null.
    const shared = grant && grant.created_by !== access.me ? grant : null
    return {
      file_id: file.id,
      space_id: file.space_id,
      folder_id: folderIdOf(file),
      title: file.title,
      filename: file.filename,
      mime_type: file.mime_type,
      byte_size: file.byte_size,
      revision: file.revision,
      status: file.trashed_with ? 'trashed' : 'active',
      current_version_id: file.version_id,
      version_no: file.version_no,
      permissions: access.ofFile(file),
      favorite: favorites.has(file.id),
      comment_count: comments.get(file.id) ?? 0,
      has_thumbnail: hasThumbnail(file.mime_type),
      processing_status: file.processing_status,
      created_by: userId(file.created_by),
      created_at: file.created_at,
      updated_at: file.updated_at,
      shared_by: shared ? (people.find(shared.created_by)?.name ?? null) : null,
      shared_by_user_id: shared ? userId(shared.created_by) : null,
      shared_at: shared?.created_at ?? null,
    }
  })
}

export function versionRecord({ people }: Core, version: VersionRow) {
  return {
    version_id: version.id,
    version_no: version.number,
    filename: version.filename,
    mime_type: version.mime_type,
    byte_size: version.byte_size,
    created_by: people.find(version.created_by)?.name ?? '',
    created_at: version.created_at,
  }
}

/**
 * A group grant holds a company slug, which goes out as it is; other grants hold an email, which
 * goes out encoded by `userId`.
 */
export function grantRecord({ people }: Core, grant: GrantRow) {
  const toCompany = grant.principal_type === 'group'
  return {
    grant_id: grant.id,
    principal_type: grant.principal_type,
    principal_id: toCompany ? grant.principal : userId(grant.principal),
    principal_label: toCompany
      ? `Alle i ${people.company(grant.principal)?.name ?? grant.principal}`
      : (people.find(grant.principal)?.name ?? grant.principal),
    role: grant.role,
    expires_at: grant.expires_at,
  }
}

/** What lies at the root of its room lies in no folder. */
function folderIdOf({ space_id, place }: { space_id: string; place: string }): string | null {
  // With `space_id` 's1', a place of 's1' gives null and a place of 'f7' gives 'f7'.
  return place === space_id ? null : place
}

/** People are told apart by ids that say nothing to readers. */
export function userId(email: string): string {
  return Buffer.from(email).toString('base64url')
}

/**
 * Undoes `userId`. Node skips characters that are not base64, so a malformed id gives some other
 * text and no error.
 */
export function emailOfUser(id: string): string {
  return Buffer.from(id, 'base64url').toString()
}
