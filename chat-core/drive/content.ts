/** What is in a document: to be shown, or saved to disk. */
import { refusePage, ZeltoHttpError } from '../api/client.ts'
import { getFileContent } from '../api/drive.ts'
import { driveErrorText } from '../api/driveErrors.ts'
import type { DriveFile } from '../api/driveRecords.ts'
import type { ChatStore } from '../chat/state.ts'
import { loadDocumentBlob, type LoadedDocument, type LoadOptions } from '../documents/loading.ts'
import type { SaveDocument } from '../documents/saving.ts'

type VersionOption = { versionId?: string | null }
/** What the record says of a document, or of its version. */
type Saved = Pick<DriveFile, 'filename' | 'mime_type'>

const isWebPage = ({ filename, mime_type: type }: Saved) => /^text\/html\b/i.test(type ?? '') || /\.html?$/i.test(filename)

function load(
  chat: ChatStore,
  fileId: string,
  { saved, versionId, ...options }: LoadOptions & VersionOption & { saved?: Saved },
): Promise<LoadedDocument> {
  const { download, signal } = options
  return loadDocumentBlob(chat, async client => {
    const response = await getFileContent(client, fileId, { versionId, download, signal })
    // A login page would be saved under the document's name.
    if (saved && !isWebPage(saved)) refusePage(response)
    return response
  }, options)
}

/** Rejects with a text for the person. */
export async function loadDriveDocument(
  chat: ChatStore,
  fileId: string,
  options: LoadOptions & VersionOption = {},
): Promise<LoadedDocument> {
  try {
    return await load(chat, fileId, options)
  } catch (error) {
    if (!(error instanceof ZeltoHttpError)) throw error
    throw new Error(driveErrorText(error, 'Kunne ikke hente dokumentet.'), { cause: error })
  }
}

/** Where nobody tells when a document has been saved, the engine reads its bytes when it gets round to it. */
const SAVE_MS = 10_000

export type SavingWorld = { chat: ChatStore; saveDocument: SaveDocument }

/** Answers when the document is in the folder for downloads. Rejects with the failure when it doesn't get there. */
export async function downloadDriveFile(
  { chat, saveDocument }: SavingWorld,
  fileId: string,
  saved: Saved,
  { versionId }: VersionOption = {},
): Promise<void> {
  const { url, release } = await load(chat, fileId, { saved, versionId, download: true })
  try {
    await saveDocument(url, saved.filename)
  } finally {
    setTimeout(release, SAVE_MS)
  }
}
