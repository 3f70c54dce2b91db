/** The records of the workspace's files, under the names that they have on the wire. Sizes are in bytes. */
import type { FileTone } from '../../common/fileKinds.ts'
import { textOf } from '../values.ts'

export type SpaceKind = 'personal' | 'work' | 'company' | 'group' | 'dataroom'
export type SpaceRight = 'write' | 'share' | 'delete' | 'publish'
export type FileRight = 'read' | 'write' | 'share' | 'delete' | 'comment'

/** A room: it holds folders and files, and says who sees them. */
export type DriveSpace = {
  space_id: string
  name: string
  /** A newer server may know more of them. */
  kind: SpaceKind | (string & {})
  company_slug?: string | null
  /** What the person may do there. */
  permissions?: SpaceRight[]
}

export type DriveFolder = {
  folder_id: string
  space_id?: string
  /** Null at the room's root. */
  parent_folder_id?: string | null
  name: string
  /** Every change sends back the number that was read last. */
  revision: number
  status?: 'active' | 'trashed'
  /** `e2ee`: locked, and opened on the web alone. */
  encryption?: string | null
}

export type DriveFile = {
  file_id: string
  space_id: string
  /** Null at the room's root. */
  folder_id?: string | null
  title?: string | null
  filename: string
  mime_type?: string | null
  byte_size?: number | null
  /** Every change sends back the number that was read last. */
  revision: number
  status?: 'active' | 'trashed'
  current_version_id?: string | null
  version_no?: number | null
  /** What the person may do with it. */
  permissions?: FileRight[]
  favorite?: boolean
  comment_count?: number | null
  /** Missing: the type decides. */
  has_thumbnail?: boolean | null
  processing_status?: string | null
  /** A user id. */
  created_by?: string | null
  created_at?: string | null
  updated_at?: string | null
  /** Who gave the person access, and when. */
  shared_by?: string | null
  shared_by_user_id?: string | null
  shared_at?: string | null
}

const nameFields: Readonly<Record<string, string | undefined>> = {
  files: 'filename', folders: 'name', spaces: 'name', versions: 'filename',
}

/** Rows of these lists always have a name, also when the server has left it out. */
export function fillNames<Row extends object>(list: string, rows: Row[]): Row[] {
  const field = nameFields[list]
  return field ? rows.map(row => ({ ...row, [field]: textOf((row as Record<string, unknown>)[field]) })) : rows
}

export type DriveVersion = {
  version_id: string
  version_no: number
  filename: string
  /** Missing: that of the file. */
  mime_type?: string | null
  byte_size?: number | null
  /** A name. */
  created_by?: string | null
  created_at?: string | null
}

export type DriveRole = 'reader' | 'commenter' | 'contributor' | 'manager'

/** Access that somebody has to one file or room, beside what the room gives its members. */
export type DriveGrant = {
  grant_id: string
  principal_type: 'user' | 'group'
  principal_id: string
  principal_label?: string | null
  role: DriveRole | (string & {})
  /** Null: it doesn't end. */
  expires_at?: string | null
}

/** A person's first access, or another role for somebody who has a grant. */
export type GrantBody =
  | { principal_type: 'user'; email: string; role: DriveRole }
  | Pick<DriveGrant, 'principal_type' | 'principal_id' | 'role' | 'expires_at'>

export type DrivePublicLink = {
  link_id: string
  status?: 'active' | 'revoked'
  expires_at?: string | null
  revoked_at?: string | null
  created_at?: string | null
  /** True: it always shows the newest version; else `version_id`. */
  follows_latest?: boolean
  version_id?: string | null
  can_copy?: boolean
}
export type PublicLinkBody = { days?: number; follows_latest?: boolean }

/** A conversation in which a file was shared. */
export type DriveSharedIn = {
  conversation_id: string
  title?: string | null
  shared_by_label?: string | null
  shared_at?: string | null
}

export type DriveComment = {
  comment_id: string
  body: string
  author_label?: string | null
  created_at?: string | null
  edited?: boolean
  /** The person wrote it. */
  mine?: boolean
}

export type DriveActivityEvent = {
  audit_id: string
  /** Such as `file.upload`. */
  action: string
  actor_user_id?: string | null
  actor_label?: string | null
  occurred_at?: string | null
  detail?: string | null
}

/** One page of a room, of a view across rooms, or of a search. */
export type DriveListing = { files: DriveFile[]; folders: DriveFolder[]; next_cursor: string | null }

/** All folders come with the first page. `truncated`: the server has cut the tree. */
export type DriveTree = DriveListing & { truncated: boolean }

/** The counts are of everything below. */
export type DriveFolderDetail = { folder: DriveFolder; file_count: number; folder_count: number }

export type UploadSession = {
  upload_id: string
  /** What the server would like; 0 or missing: it doesn't mind. */
  chunk_size?: number
  /** How many bytes the server has. */
  received?: number
  status?: 'open' | 'complete' | 'expired'
}

/** What a list is narrowed to; null and missing are not set. */
export type DriveFilters = {
  type?: FileTone | null
  /** A user id: who uploaded it. */
  person?: string | null
  /** An ISO time. */
  since?: string | null
}
