/**
 * The server calls of the workspace's files, one function each; nobody else builds a drive path. Each answers the
 * records that it asks for. Rows without an id are left out, and a change without its record counts as failed.
 */
import { LENT_FILE } from '../../common/bridge.ts'
import { emptyAnswer } from './answers.ts'
import { ZeltoHttpError, type ApiClient, type RequestOptions } from './client.ts'
import {
  fillNames,
  type DriveActivityEvent,
  type DriveComment,
  type DriveFile,
  type DriveFilters,
  type DriveFolder,
  type DriveFolderDetail,
  type DriveGrant,
  type DriveListing,
  type DrivePublicLink,
  type DriveSharedIn,
  type DriveSpace,
  type DriveTree,
  type DriveVersion,
  type GrantBody,
  type PublicLinkBody,
  type UploadSession,
} from './driveRecords.ts'
import { parseRef } from './refs.ts'
import type { UploadProgress } from './transport.ts'
import type { ConversationRef, PickedFile } from './types.ts'

/**
 * The views made by `listView` and the activity list ask for exactly this many rows; listing a
 * room, searching and reading comments take the caller's `limit` first.
 */
const PAGE_SIZE = 50
const TREE_PAGE_SIZE = 1000
/** Counted anew whenever an upload gets on. */
const UPLOAD_TIMEOUT_MS = 300_000
const CONTENT_TIMEOUT_MS = 60_000
const THUMBNAIL_TIMEOUT_MS = 30_000
/**
 * This wait isn't cut short by an abort: `authRetryGet` looks at the signal before it, not after.
 */
const RETRY_AFTER_MS = 300

/**
 * `cursor` is the `next_cursor` of the page before; a null there means that no further page is
 * known.
 */
type PageOptions = { cursor?: string | null; limit?: number; signal?: AbortSignal }
type UploadOptions = { onProgress?: UploadProgress; signal?: AbortSignal }

// Rooms

export async function listSpaces(client: ApiClient): Promise<DriveSpace[]> {
  return rows(await authRetryGet(client, path`/spaces`, { query: companyQuery(client) }), 'space')
}

/** The rooms of every company that the person belongs to, each once. */
export async function listAllSpaces(client: ApiClient): Promise<DriveSpace[]> {
  // A room that comes twice keeps the place of its first row but the content of its last, because
  // a Map holds the position of a key when its value is replaced: ids a, b, a give a (second row),
  // then b.
  const spaces = await listSpaces(client.forCompany(''))
  return [...new Map(spaces.map(space => [space.space_id, space])).values()]
}

/**
 * The room is made in the client's company, which goes along in the query and not in the body. An
 * answer without a `space_id` rejects, even though the request itself went through.
 */
export async function postSpace(client: ApiClient, body: Pick<DriveSpace, 'name' | 'kind'>): Promise<DriveSpace> {
  return record(await client.post(path`/spaces`, body, { query: companyQuery(client) }), 'space')
}

/** The person's own room. The server makes it when there is none yet, so asking twice is safe. */
export async function ownPersonalSpace(client: ApiClient): Promise<DriveSpace> {
  return record(await client.forCompany('').post(path`/spaces`, { kind: 'personal' }), 'space')
}

export async function listSpaceGrants(client: ApiClient, spaceId: string): Promise<DriveGrant[]> {
  const answer = await authRetryGet(client, path`/spaces/${spaceId}/grants`, { query: companyQuery(client) })
  return rows(answer, 'grant')
}

export async function postSpaceGrant(client: ApiClient, spaceId: string, body: GrantBody): Promise<DriveGrant> {
  const answer = await client.post(path`/spaces/${spaceId}/grants`, body, { query: companyQuery(client) })
  return record(answer, 'grant')
}

/**
 * Nothing is read from the answer, so the grant counts as removed as soon as the request doesn't
 * reject.
 */
export async function deleteSpaceGrant(client: ApiClient, spaceId: string, grantId: string): Promise<void> {
  await client.del(path`/spaces/${spaceId}/grants/${grantId}`, { query: companyQuery(client) })
}

/** A new value means that something in the room has changed. */
export async function getSpaceChanges(client: ApiClient, spaceId: string, signal?: AbortSignal): Promise<string | null> {
  // The value may be a number or text, and becomes text so that callers can compare two of them
  // directly. Only undefined and null count as missing: 0 gives "0" and not null, and an empty
  // answer gives null.
  const answer = await authRetryGet<{ cursor?: string | number } | null>(
    client, path`/spaces/${spaceId}/changes`, { signal },
  )
  return answer?.cursor === undefined || answer.cursor === null ? null : String(answer.cursor)
}

// Lists

export type ListOptions = PageOptions & {
  folderId?: string | null
  /** Narrows the list by name. */
  q?: string
  /** The room's trash. */
  trashed?: boolean
  sort?: string | null
  /**
   * Goes out only together with `sort`; without one it is sent as null.
   */
  dir?: 'asc' | 'desc' | null
  filters?: DriveFilters | null
}

export async function listSpaceFiles(client: ApiClient, spaceId: string, options: ListOptions = {}): Promise<DriveListing> {
  // The search text is trimmed and brought to NFC, so that a letter typed as "e" plus a separate
  // accent asks for the same name as the single character "é". The names on the wire differ from
  // those of the options: `folderId` becomes `folder_id`, and `trashed` becomes 1 or 0.
  const { folderId, q, trashed, limit = PAGE_SIZE, cursor, sort, dir, filters, signal } = options
  return listing(await authRetryGet(client, path`/spaces/${spaceId}/files`, {
    query: {
      folder_id: folderId,
      q: q?.trim().normalize('NFC'),
      trashed: trashed ? 1 : 0,
      limit,
      cursor,
      sort,
      dir: sort ? dir : null,
      ...driveFilterQuery(filters),
    },
    signal,
  }))
}

export async function getFolderTree(
  client: ApiClient,
  spaceId: string,
  folderId: string,
  { limit = TREE_PAGE_SIZE, cursor, signal }: PageOptions = {},
): Promise<DriveTree> {
  // `listing` knows nothing of `truncated`, so it is added here. Only a real `true` counts; an
  // empty answer gives empty lists and false.
  const answer = await authRetryGet<{ truncated?: boolean } | null>(
    client, path`/spaces/${spaceId}/folders/${folderId}/tree`, { query: { limit, cursor }, signal },
  )
  return { ...listing(answer), truncated: answer?.truncated === true }
}

/**
 * Makes one function for each view across rooms. They differ in the last part of the path alone,
 * and they take `cursor` and `signal` from the options but not `limit`.
 */
const listView = (view: string) => async (client: ApiClient, { cursor, signal }: PageOptions = {}) =>
  listing(await authRetryGet(client, path`/${view}`, {
    query: { ...companyQuery(client), limit: PAGE_SIZE, cursor },
    signal,
  }))

export const listRecentFiles = listView('recent')
export const listFavoriteFiles = listView('favorites')
export const listSharedWithMe = listView('shared-with-me')

/** Searches all rooms. */
export async function searchDrive(
  client: ApiClient,
  text: string,
  { limit = PAGE_SIZE, cursor, filters, signal }: PageOptions & { filters?: DriveFilters | null } = {},
): Promise<DriveListing> {
  // The text is prepared as in `listSpaceFiles`, so both searches find a name under the same
  // spelling. Text that is blank after trimming is still sent.
  return listing(await authRetryGet(client, path`/search`, {
    query: { ...companyQuery(client), q: text.trim().normalize('NFC'), limit, cursor, ...driveFilterQuery(filters) },
    signal,
  }))
}

// Folders

export async function postFolder(
  client: ApiClient,
  spaceId: string,
  { name, parentId = null }: { name: string; parentId?: string | null },
): Promise<DriveFolder> {
  // Without a parent, `parent_folder_id` goes out as an explicit null, which stands for the room's
  // root.
  const answer = await client.post(path`/spaces/${spaceId}/folders`, { name, parent_folder_id: parentId })
  return record(answer, 'folder')
}

export async function getFolder(client: ApiClient, folderId: string): Promise<DriveFolderDetail> {
  // The folder must be there, or the call rejects; the counts are optional and fall back to 0. So
  // a 0 can also mean that the server gave no count.
  const answer = await authRetryGet<Partial<DriveFolderDetail> | null>(client, path`/folders/${folderId}`)
  return {
    folder: record(answer, 'folder'),
    file_count: answer?.file_count ?? 0,
    folder_count: answer?.folder_count ?? 0,
  }
}

/**
 * `revision` is the number that the caller read last. The record that comes back carries the one
 * for the next change, so callers should keep it in place of the old.
 */
export async function updateFolder(
  client: ApiClient,
  folderId: string,
  body: { revision: number; name: string },
): Promise<DriveFolder> {
  return record(await client.patch(path`/folders/${folderId}`, body), 'folder')
}

/** Null moves it to the room's root. */
export async function updateFolderParent(
  client: ApiClient,
  folderId: string,
  body: { revision: number; parent_folder_id: string | null },
): Promise<void> {
  // The answer is dropped, unlike in `updateFolder`. A caller that needs the folder's new revision
  // has to read the folder again.
  await client.patch(path`/folders/${folderId}`, body)
}

/** `file_count`: how many documents went or came along. */
export type FolderStatusAnswer = { folder?: DriveFolder; file_count?: number }

export async function postFolderTrash(client: ApiClient, folderId: string, revision: number): Promise<FolderStatusAnswer> {
  // An empty answer counts as success here and gives `{}`. A `folder` that does come is passed on
  // as it is, without the check of its id and the filling of its name that `record` does.
  return (await client.post<FolderStatusAnswer | null>(path`/folders/${folderId}/trash`, { revision })) ?? {}
}

export async function postFolderRestore(client: ApiClient, folderId: string, revision: number): Promise<FolderStatusAnswer> {
  return (await client.post<FolderStatusAnswer | null>(path`/folders/${folderId}/restore`, { revision })) ?? {}
}

// Files and versions

export type NewDriveFile = {
  folderId?: string | null
  title?: string
  /** Makes a repeated upload recognisable. */
  key?: string
}

export async function uploadDriveFile(
  client: ApiClient,
  spaceId: string,
  file: PickedFile,
  { folderId, title, key, onProgress, signal }: NewDriveFile & UploadOptions = {},
): Promise<DriveFile> {
  // Folder and title become parts of the form only when they are set; an empty title is left out
  // as well. A caller that wants to repeat a failed upload has to pass the same `key` again, since
  // without one no `Idempotency-Key` header is sent.
  const form = driveFormData(file)
  if (folderId) form.append('folder_id', folderId)
  if (title) form.append('title', title)
  const answer = await client.post(path`/spaces/${spaceId}/files`, form, {
    headers: key ? { 'Idempotency-Key': key } : undefined,
    timeoutMs: UPLOAD_TIMEOUT_MS,
    onProgress,
    signal,
  })
  return record(answer, 'file')
}

export async function getDriveFile(client: ApiClient, fileId: string, signal?: AbortSignal): Promise<DriveFile> {
  return record(await authRetryGet(client, path`/files/${fileId}`, { signal }), 'file')
}

/** Renames it, or moves it; null is the room's root. */
export async function updateDriveFile(
  client: ApiClient,
  fileId: string,
  body: { revision: number; title: string } | { revision: number; folder_id: string | null },
): Promise<DriveFile> {
  // The body holds either a title or a folder, so renaming and moving at once takes two calls, the
  // second with the revision that the first one answered.
  return record(await client.patch(path`/files/${fileId}`, body), 'file')
}

export async function trashFile(client: ApiClient, fileId: string, revision: number): Promise<DriveFile> {
  return record(await client.post(path`/files/${fileId}/trash`, { revision }), 'file')
}

export async function restoreFile(client: ApiClient, fileId: string, revision: number): Promise<DriveFile> {
  return record(await client.post(path`/files/${fileId}/restore`, { revision }), 'file')
}

export async function listVersions(client: ApiClient, fileId: string): Promise<DriveVersion[]> {
  return rows(await authRetryGet(client, path`/files/${fileId}/versions`), 'version')
}

export async function uploadVersion(
  client: ApiClient,
  fileId: string,
  file: PickedFile,
  { revision, onProgress, signal }: { revision: number } & UploadOptions,
): Promise<DriveFile> {
  const form = driveFormData(file)
  // Form fields are text, so revision 7 travels as "7". It is the revision of the file, not the
  // number of a version, and the answer is the file too.
  form.append('revision', String(revision))
  const answer = await client.post(path`/files/${fileId}/versions`, form, {
    timeoutMs: UPLOAD_TIMEOUT_MS,
    onProgress,
    signal,
  })
  return record(answer, 'file')
}

/** Makes an older version current. */
export async function postVersionPromote(
  client: ApiClient,
  fileId: string,
  versionId: string,
  revision: number,
): Promise<DriveFile> {
  // `revision` belongs to the file here as well. The answer is the whole file, so the caller gets
  // its new revision with it.
  const answer = await client.post(path`/files/${fileId}/versions/${versionId}/promote`, { revision })
  return record(answer, 'file')
}

/** The bytes come in the response's body. */
export function getFileContent(
  client: ApiClient,
  fileId: string,
  { versionId, download, signal }: { versionId?: string | null; download?: boolean; signal?: AbortSignal } = {},
): Promise<Response> {
  // With `raw` the caller gets the response itself and reads the body. This goes through
  // `client.get` and not `authRetryGet`, so a 401 isn't tried again here.
  return client.get(path`/files/${fileId}/content`, {
    raw: true,
    query: { version_id: versionId, download: download ? 1 : 0 },
    timeoutMs: CONTENT_TIMEOUT_MS,
    signal,
  })
}

export type ThumbnailSize = 160 | 480

export function getThumbnail(
  client: ApiClient,
  fileId: string,
  { size = 160, versionId, signal }: { size?: ThumbnailSize; versionId?: string | null; signal?: AbortSignal } = {},
): Promise<Response> {
  // Without a `versionId` the server chooses which version to show. Like `getFileContent`, this
  // hands on the raw response and makes no second try after a 401.
  return client.get(path`/files/${fileId}/thumbnail`, {
    raw: true,
    query: { size, version_id: versionId },
    timeoutMs: THUMBNAIL_TIMEOUT_MS,
    signal,
  })
}

/** Some servers answer nothing: then the mark alone has changed. */
export async function setFavorite(client: ApiClient, fileId: string, favorite: boolean): Promise<DriveFile | null> {
  // Both directions use one address: POST sets the mark and DELETE takes it away. `recordOrNull`
  // is used in place of `record`, as an answer without the file is no failure here; the caller
  // then has to change its own copy.
  const url = path`/files/${fileId}/favorite`
  const answer = await (favorite ? client.post(url, {}) : client.del(url))
  return recordOrNull(answer, 'file')
}

export async function getSharedIn(client: ApiClient, fileId: string, signal?: AbortSignal): Promise<DriveSharedIn[]> {
  // The records are conversations, read from `conversations` and kept by `conversation_id`.
  // `fillNames` has no entry for them, so a title may still be missing.
  return rows(await authRetryGet(client, path`/files/${fileId}/shared-in`, { signal }), 'conversation')
}

export async function listFileActivity(client: ApiClient, fileId: string): Promise<DriveActivityEvent[]> {
  // One page is all that this gives: there is no cursor to pass in and none is handed back.
  const answer = await authRetryGet(client, path`/files/${fileId}/activity`, { query: { limit: PAGE_SIZE } })
  // Events carry their id as `audit_id`. With the default, `event_id`, `rows` would drop them.
  return rows(answer, 'event', 'audit_id')
}

/** `participants` gives the conversation's members read access first; `existing` leaves access as it is. */
export type GrantMode = 'participants' | 'existing'

/** An answer without `message_seq` doesn't confirm that the message was posted. */
export async function shareFileToChat(
  client: ApiClient,
  fileId: string,
  { conversationId, grantMode }: { conversationId: ConversationRef; grantMode: GrantMode },
  company = '',
): Promise<{ message_seq?: number; conversation_id?: string }> {
  // The company comes from the parameter and not from `client.company` as in the calls for rooms.
  // It serves twice: to read the reference, and in the query. The body carries just the id that
  // `parseRef` finds.
  const body = { conversation_id: parseRef(conversationId, company).id, grant_mode: grantMode }
  return (await client.post<object | null>(path`/files/${fileId}/share-to-chat`, body, { query: { company } })) ?? {}
}

// Access to a file

export async function listFileGrants(client: ApiClient, fileId: string): Promise<DriveGrant[]> {
  return rows(await authRetryGet(client, path`/files/${fileId}/grants`), 'grant')
}

export async function addFileGrant(client: ApiClient, fileId: string, body: GrantBody): Promise<DriveGrant> {
  return record(await client.post(path`/files/${fileId}/grants`, body), 'grant')
}

export async function removeFileGrant(client: ApiClient, fileId: string, grantId: string): Promise<void> {
  await client.del(path`/files/${fileId}/grants/${grantId}`)
}

export async function getPublicLinks(client: ApiClient, fileId: string): Promise<DrivePublicLink[]> {
  // The path has the singular `public-link`, but the answer is read from the list `links`. This is
  // a plain GET, so a 401 reaches the caller at once.
  return rows(await client.get(path`/files/${fileId}/public-link`), 'link')
}

export async function postPublicLink(
  client: ApiClient,
  fileId: string,
  body: PublicLinkBody = {},
): Promise<{ url?: string; link?: DrivePublicLink }> {
  // The answer isn't checked: `url` and `link` may each be missing, and an empty answer gives
  // `{}`. Callers must look before they use either.
  return (await client.post<object | null>(path`/files/${fileId}/public-link`, body)) ?? {}
}

export async function getPublicLinkUrl(
  client: ApiClient,
  fileId: string,
  linkId: string,
): Promise<{ url?: string; can_copy?: boolean }> {
  return (await client.get<object | null>(path`/files/${fileId}/public-link/${linkId}/url`)) ?? {}
}

export async function patchPublicLink(
  client: ApiClient,
  fileId: string,
  linkId: string,
  body: PublicLinkBody,
): Promise<DrivePublicLink> {
  return record(await client.patch(path`/files/${fileId}/public-link/${linkId}`, body), 'link')
}

export async function deletePublicLink(
  client: ApiClient,
  fileId: string,
  linkId: string,
): Promise<{ revoked?: boolean }> {
  // `{}` stands for an empty answer, so a missing `revoked` means that the server didn't say, not
  // that the link is still active.
  return (await client.del<object | null>(path`/files/${fileId}/public-link/${linkId}`)) ?? {}
}

// Comments

export type CommentPage = { comments: DriveComment[]; next_cursor: string | null }

export async function listComments(
  client: ApiClient,
  fileId: string,
  { limit = PAGE_SIZE, cursor, signal }: PageOptions = {},
): Promise<CommentPage> {
  // The answer is read twice: once for the comments that have an id, once for the cursor. A page
  // can therefore be empty and still lead to a next one.
  const answer = await authRetryGet(client, path`/files/${fileId}/comments`, { query: { limit, cursor }, signal })
  return { comments: rows(answer, 'comment'), next_cursor: nextCursor(answer) }
}

export async function postComment(client: ApiClient, fileId: string, body: string): Promise<DriveComment> {
  return record(await client.post(path`/files/${fileId}/comments`, { body }), 'comment')
}

export async function editComment(
  client: ApiClient,
  fileId: string,
  commentId: string,
  body: string,
): Promise<DriveComment> {
  return record(await client.patch(path`/files/${fileId}/comments/${commentId}`, { body }), 'comment')
}

export async function deleteComment(client: ApiClient, fileId: string, commentId: string): Promise<void> {
  await client.del(path`/files/${fileId}/comments/${commentId}`)
}

// Uploads that go on where they stopped

export type NewUpload = { filename: string; mime_type: string; byte_size: number; folder_id?: string | null }

/**
 * The first step of an upload in pieces. Its `upload_id` goes to `putUploadChunk` for each piece,
 * and `completeUploadSession` then turns the session into a file. `getUploadSession` tells how far
 * the server has come after a break, and `cancelUploadSession` gives the upload up. The key is
 * required here, unlike in `uploadDriveFile`.
 */
export async function startUploadSession(
  client: ApiClient,
  spaceId: string,
  body: NewUpload,
  { key, signal }: { key: string; signal?: AbortSignal },
): Promise<UploadSession> {
  const headers = { 'Idempotency-Key': key }
  return upload(await client.post(path`/spaces/${spaceId}/uploads`, body, { headers, signal }))
}

/**
 * `start`: where the chunk begins in the file of `total` bytes. `lent` names the file where the desktop process reads the
 * chunk itself; it may then send further ones at once. Answers how many bytes the server has.
 */
export async function putUploadChunk(
  client: ApiClient,
  uploadId: string,
  chunk: Blob,
  { start, total, lent, onProgress, signal }: { start: number; total: number; lent?: string } & UploadOptions,
): Promise<{ received?: number }> {
  // The end of the range is the chunk's last byte, so 500 bytes from 1000 on in a file of 2000
  // give `bytes 1000-1499/2000`; a chunk needs at least one byte for this to hold. With `lent` the
  // body stays empty and the chunk serves only for its size, which must match the piece that is to
  // be read from the file.
  return (await client.put<object | null>(path`/uploads/${uploadId}`, lent ? undefined : chunk, {
    headers: {
      ...(lent && { [LENT_FILE]: lent }),
      'Content-Range': `bytes ${start}-${start + chunk.size - 1}/${total}`,
      'Content-Type': 'application/octet-stream',
    },
    timeoutMs: UPLOAD_TIMEOUT_MS,
    onProgress,
    signal,
  })) ?? {}
}

export async function getUploadSession(
  client: ApiClient,
  uploadId: string,
  signal?: AbortSignal,
): Promise<Omit<UploadSession, 'upload_id'>> {
  // The id isn't asked of the answer, as the caller has it already. An empty answer gives `{}`, in
  // which `received` is missing rather than 0.
  return (await authRetryGet<object | null>(client, path`/uploads/${uploadId}`, { signal })) ?? {}
}

export async function completeUploadSession(
  client: ApiClient,
  uploadId: string,
  signal?: AbortSignal,
): Promise<DriveFile> {
  // Finishing gets the long time limit of the uploads, although the body is empty. The answer must
  // hold the finished file, or the call rejects.
  const options = { timeoutMs: UPLOAD_TIMEOUT_MS, signal }
  return record(await client.post(path`/uploads/${uploadId}/complete`, {}, options), 'file')
}

export async function cancelUploadSession(client: ApiClient, uploadId: string): Promise<void> {
  await client.del(path`/uploads/${uploadId}`)
}

// What the calls share

/**
 * A GET that is sent once more after a 401: the login may have been repaired meanwhile. The second answer stands.
 */
export async function authRetryGet<T = unknown>(client: ApiClient, url: string, options: RequestOptions = {}): Promise<T> {
  try {
    // The `await` is needed: without it the promise would leave the `try` before it fails, and the
    // `catch` would never see the 401.
    return await client.get<T>(url, options)
  } catch (error) {
    // Other failures go on unchanged, and so does a 401 once the caller has aborted.
    const mayRetry = error instanceof ZeltoHttpError && error.status === 401 && !options.signal?.aborted
    if (!mayRetry) throw error
    await new Promise(done => setTimeout(done, RETRY_AFTER_MS))
    // This call stands outside the `try`, so a second 401 reaches the caller and there are two
    // requests at most. It suits calls that only read; a change sent twice could be made twice.
    return client.get<T>(url, options)
  }
}

/** Ids may hold anything. */
function path(parts: TemplateStringsArray, ...ids: string[]): string {
  // A tag for template strings: the fixed parts stay as written and each id is encoded, so the id
  // `a/b` in the path of a file's grants gives `/api/drive/files/a%2Fb/grants`. Unencoded, its
  // slash would make another path. Query values don't belong in here; they go in the options.
  return `/api/drive${String.raw({ raw: parts }, ...ids.map(id => encodeURIComponent(id)))}`
}

const companyQuery = (client: ApiClient) => ({ company: client.company })

/**
 * Names the three filters one by one, so nothing else that an object may carry gets into the
 * query. Null or missing filters give three undefined values.
 */
const driveFilterQuery = (filters: DriveFilters | null | undefined) =>
  ({ type: filters?.type, person: filters?.person, since: filters?.since })

/**
 * With a blob the file goes in as such. Otherwise an object with its `uri` takes its place, which
 * React Native's FormData accepts; the standard one throws on it, so there `blob` must be set. The
 * cast is for the type checker alone.
 */
function driveFormData({ blob, uri, name, type }: PickedFile): FormData {
  const form = new FormData()
  // Some platforms send files by their address.
  if (blob) form.append('file', blob, name)
  else form.append('file', { uri, name, type } as unknown as Blob, name)
  return form
}

/** What answers carry, alone or in a list: a `file` with its `file_id`, or `files`. */
type Records = {
  comment: DriveComment
  conversation: DriveSharedIn
  event: DriveActivityEvent
  file: DriveFile
  folder: DriveFolder
  grant: DriveGrant
  link: DrivePublicLink
  space: DriveSpace
  version: DriveVersion
}

/**
 * Lets the functions below read an answer of any shape without throwing: null, text and numbers
 * give undefined. The check for null is separate because `typeof null` is "object" too.
 */
const fieldOf = (answer: unknown, name: string): unknown =>
  typeof answer === 'object' && answer ? (answer as Record<string, unknown>)[name] : undefined

/**
 * One name gives both fields: `file` reads the list `files` and keeps the rows whose `file_id` is
 * text, so a row with the number 7 as its id is dropped. A missing list gives an empty one, which
 * callers can't tell from a list without rows.
 */
function rows<Name extends keyof Records>(answer: unknown, name: Name, id = `${name}_id`): Records[Name][] {
  const found = fieldOf(answer, `${name}s`)
  return Array.isArray(found) ? fillNames(`${name}s`, found.filter(row => typeof fieldOf(row, id) === 'string')) : []
}

function recordOrNull<Name extends keyof Records>(answer: unknown, name: Name): Records[Name] | null {
  const found = fieldOf(answer, name)
  // `fillNames` takes lists, so the record goes in as a list of one and comes out again; it keeps
  // the length, so the first row is there.
  return typeof fieldOf(found, `${name}_id`) === 'string' ? fillNames(`${name}s`, [found as Records[Name]])[0]! : null
}

/**
 * For answers that must hold the record. When it throws, the server has already answered the
 * request without an error, so a change may have been made all the same.
 */
function record<Name extends keyof Records>(answer: unknown, name: Name): Records[Name] {
  const found = recordOrNull(answer, name)
  if (!found) throw emptyAnswer(name)
  return found
}

/**
 * Checks `upload_id` alone, since the later steps need it for their paths; the other fields are
 * optional and stay unchecked.
 */
function upload(answer: unknown): UploadSession {
  if (typeof fieldOf(answer, 'upload_id') !== 'string') throw emptyAnswer('upload')
  return answer as UploadSession
}

function nextCursor(answer: unknown): string | null {
  const cursor = fieldOf(answer, 'next_cursor')
  // An empty text becomes null, so callers have one sign for the end of a list.
  return typeof cursor === 'string' && cursor ? cursor : null
}

/**
 * Files and folders are read independently: an answer with only one of the lists gives the other
 * as empty.
 */
const listing = (answer: unknown): DriveListing => ({
  files: rows(answer, 'file'),
  folders: rows(answer, 'folder'),
  next_cursor: nextCursor(answer),
})
