/** What is in a document: to be shown, or saved to disk. */
import { ZeltoHttpError } from '../api/client.ts'
import { getFileContent } from '../api/drive.ts'
import { driveErrorText } from '../api/driveErrors.ts'
import type { ChatStore } from '../chat/state.ts'
import { loadDocumentBlob, saveDocument, type LoadedDocument, type LoadOptions } from '../documents/loading.ts'

type VersionOption = { versionId?: string | null }

const load = (chat: ChatStore, fileId: string, { versionId, ...options }: LoadOptions & VersionOption) =>
  loadDocumentBlob(
    chat,
    client => getFileContent(client, fileId, { versionId, download: options.download, signal: options.signal }),
    options,
  )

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

/** The engine reads the bytes behind the address when it gets round to it. */
const SAVE_MS = 10_000

/**
 * Hands the document to the folder for downloads. Answers when its bytes are here; rejects with the
 * failure when they don't come.
 */
export async function downloadDriveFile(
  chat: ChatStore,
  fileId: string,
  name: string,
  { versionId }: VersionOption = {},
): Promise<void> {
  const { url, release } = await load(chat, fileId, { versionId, download: true })
  setTimeout(release, SAVE_MS)
  saveDocument(url, name)
}
