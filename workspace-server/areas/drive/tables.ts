/**
 * What files keep. A `place` is where something lies: the id of a folder, or of the room at whose root it is.
 * `trashed_with` is empty while something is there; else it names what was put into the trash: itself, or the folder
 * that it went with.
 */
export const DRIVE_TABLES = `
CREATE TABLE IF NOT EXISTS drive_spaces (
  id TEXT PRIMARY KEY, kind TEXT NOT NULL, name TEXT NOT NULL, company TEXT NOT NULL, owner TEXT,
  changes INTEGER NOT NULL DEFAULT 0
);
CREATE TABLE IF NOT EXISTS drive_grants (
  id TEXT PRIMARY KEY, target TEXT NOT NULL, principal_type TEXT NOT NULL, principal TEXT NOT NULL, role TEXT NOT NULL,
  expires_at TEXT, created_by TEXT NOT NULL, created_at TEXT NOT NULL, UNIQUE (target, principal_type, principal)
);
CREATE INDEX IF NOT EXISTS drive_grants_of ON drive_grants (principal_type, principal);
CREATE TABLE IF NOT EXISTS drive_folders (
  id TEXT PRIMARY KEY, space_id TEXT NOT NULL, place TEXT NOT NULL, name TEXT NOT NULL, name_key TEXT NOT NULL,
  search TEXT NOT NULL, revision INTEGER NOT NULL DEFAULT 1, encryption TEXT, trashed_with TEXT NOT NULL DEFAULT ''
);
CREATE INDEX IF NOT EXISTS drive_folders_by_name ON drive_folders (place, trashed_with, name_key, id);
CREATE INDEX IF NOT EXISTS drive_folders_in_trash ON drive_folders (space_id, trashed_with) WHERE trashed_with <> '';
CREATE TABLE IF NOT EXISTS drive_files (
  id TEXT PRIMARY KEY, space_id TEXT NOT NULL, place TEXT NOT NULL, title TEXT NOT NULL, name_key TEXT NOT NULL,
  search TEXT NOT NULL, filename TEXT NOT NULL, mime_type TEXT NOT NULL, tone TEXT NOT NULL, byte_size INTEGER NOT NULL,
  revision INTEGER NOT NULL DEFAULT 1, version_id TEXT NOT NULL, version_no INTEGER NOT NULL,
  processing_status TEXT NOT NULL DEFAULT 'ready', created_by TEXT NOT NULL, created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL, trashed_with TEXT NOT NULL DEFAULT ''
);
CREATE INDEX IF NOT EXISTS drive_files_by_name ON drive_files (place, trashed_with, name_key, id);
CREATE INDEX IF NOT EXISTS drive_files_by_time ON drive_files (place, trashed_with, updated_at, id);
CREATE INDEX IF NOT EXISTS drive_files_by_size ON drive_files (place, trashed_with, byte_size, id);
CREATE INDEX IF NOT EXISTS drive_files_of_space ON drive_files (space_id, trashed_with, updated_at, id);
CREATE TABLE IF NOT EXISTS drive_versions (
  id TEXT PRIMARY KEY, file_id TEXT NOT NULL, number INTEGER NOT NULL, body TEXT NOT NULL, filename TEXT NOT NULL,
  mime_type TEXT NOT NULL, byte_size INTEGER NOT NULL, created_by TEXT NOT NULL, created_at TEXT NOT NULL,
  UNIQUE (file_id, number)
);
CREATE TABLE IF NOT EXISTS drive_page_texts (version_id TEXT PRIMARY KEY, text TEXT NOT NULL, search TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS drive_activity (
  id INTEGER PRIMARY KEY, file_id TEXT NOT NULL, action TEXT NOT NULL, actor TEXT NOT NULL, at TEXT NOT NULL,
  detail TEXT
);
CREATE INDEX IF NOT EXISTS drive_activity_of ON drive_activity (file_id, id);
CREATE TABLE IF NOT EXISTS drive_favorites (
  email TEXT NOT NULL, file_id TEXT NOT NULL, PRIMARY KEY (email, file_id)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS drive_comments (
  id INTEGER PRIMARY KEY, file_id TEXT NOT NULL, author TEXT NOT NULL, body TEXT NOT NULL, created_at TEXT NOT NULL,
  edited_at TEXT
);
CREATE INDEX IF NOT EXISTS drive_comments_of ON drive_comments (file_id, id);
CREATE TABLE IF NOT EXISTS drive_links (
  id TEXT PRIMARY KEY, file_id TEXT NOT NULL, version_id TEXT, expires_at TEXT NOT NULL, revoked_at TEXT,
  created_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS drive_links_of ON drive_links (file_id);
CREATE TABLE IF NOT EXISTS drive_secret (secret TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS drive_uploads (
  id TEXT PRIMARY KEY, email TEXT NOT NULL, key TEXT NOT NULL, space_id TEXT NOT NULL, place TEXT NOT NULL,
  filename TEXT NOT NULL, mime_type TEXT NOT NULL, byte_size INTEGER NOT NULL, created_at TEXT NOT NULL, file_id TEXT,
  UNIQUE (email, key)
);
CREATE TABLE IF NOT EXISTS drive_keys (
  email TEXT NOT NULL, key TEXT NOT NULL, file_id TEXT NOT NULL, PRIMARY KEY (email, key)
) WITHOUT ROWID;
`

export type SpaceRow = {
  id: string
  kind: string
  name: string
  company: string
  /** A personal room's owner may do everything in it; in the others, grants alone decide. */
  owner: string | null
  /** Counts what happened to its folders and files. */
  changes: number
}

export type FolderRow = {
  id: string
  space_id: string
  place: string
  name: string
  name_key: string
  /** What a search looks through, in small letters. */
  search: string
  revision: number
  encryption: string | null
  trashed_with: string
}

export type FileRow = {
  id: string
  space_id: string
  place: string
  title: string
  name_key: string
  search: string
  filename: string
  mime_type: string
  tone: string
  byte_size: number
  revision: number
  version_id: string
  version_no: number
  processing_status: string
  created_by: string
  created_at: string
  updated_at: string
  trashed_with: string
}

export type VersionRow = {
  id: string
  file_id: string
  number: number
  /** Where its bytes lie. Example files share theirs. */
  body: string
  filename: string
  mime_type: string
  byte_size: number
  created_by: string
  created_at: string
}

export type GrantRow = {
  id: string
  /** A room or a file. */
  target: string
  principal_type: 'user' | 'group'
  /** An e-mail, or the company whose employees are meant. */
  principal: string
  role: string
  expires_at: string | null
  created_by: string
  created_at: string
}
