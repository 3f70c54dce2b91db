/** Uploads that got no answer, or that nobody wants any more once the server has them. */
import { getDriveFile, listAllSpaces, listSpaceFiles, listVersions, trashFile } from '../api/drive.ts'
import { isUnanswered, type ApiClient } from '../api/client.ts'
import type { DriveFile } from '../api/driveRecords.ts'
import { sleep, type Clock } from '../clock.ts'
import { untilAnswered } from '../lostAnswers.ts'
import { isOwnPersonalSpace } from './spaces.ts'

export type SentFile = {
  spaceId: string
  folderId: string | null
  /** Set when it became a new version of this document. */
  fileId: string | null
  name: string
  size: number
  /** When its first attempt began, by this machine's clock. */
  since: number
}

/** Clocks are compared to the second, and the server's may round. */
const GRACE_MS = 5000
const PAUSE_MS = 5000

/** The document that the server has made of an upload, as far as its folder tells. `isOther` knows those of other uploads. */
export async function findUploaded(
  client: ApiClient,
  { spaceId, folderId, fileId, name, size, since }: SentFile,
  isOther: (file: DriveFile) => boolean,
): Promise<DriveFile | undefined> {
  const earliest = client.world.serverClock.at(since) - GRACE_MS
  const isIt = (one: { filename: string; byte_size?: number | null; created_at?: string | null }) =>
    one.filename.normalize() === name.normalize() && one.byte_size === size && Date.parse(one.created_at ?? '') >= earliest
  if (fileId) {
    const versions = await listVersions(client, fileId)
    return versions.some(isIt) ? getDriveFile(client, fileId) : undefined
  }
  const { files } = await listSpaceFiles(client, spaceId, { folderId, q: name, sort: 'updated_at', dir: 'desc' })
  const found = files.filter(file => (file.folder_id ?? null) === folderId && isIt(file) && !isOther(file))
  if (found.length === 0) return undefined
  // A colleague may have put the same file there in the same moment.
  const me = await findOwnUserId(client)
  return found.find(({ created_by: author }) => !me || !author || author === me)
}

/** In doubt it isn't. */
export const isOwnFile = async (client: ApiClient, { created_by: author }: DriveFile): Promise<boolean> =>
  Boolean(author) && author === (await findOwnUserId(client).catch(() => undefined))

/** Only the person's own documents tell it. Undefined when there are none in their own room. */
async function findOwnUserId(client: ApiClient): Promise<string | undefined> {
  const room = (await listAllSpaces(client)).find(isOwnPersonalSpace)
  const { files } = room ? await listSpaceFiles(client, room.space_id, { limit: 1 }) : { files: [] }
  return files[0]?.created_by || undefined
}

/** Answers whether the document lies in the bin. */
export async function binUploaded(client: ApiClient, file: DriveFile, clock: Clock): Promise<boolean> {
  // By its own revision: what others have made of it since stays.
  const bin = () => trashFile(client, file.file_id, file.revision)
  try {
    await bin()
  } catch (error) {
    if (!isUnanswered(error)) return false
    await sleep(clock, PAUSE_MS)
    try {
      await untilAnswered(async () => {
        const now = await getDriveFile(client, file.file_id)
        if (now.status !== 'trashed') await bin()
      }, clock)
    } catch {
      return false
    }
  }
  return true
}
