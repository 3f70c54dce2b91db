/** The papers themselves, for whoever works with what was read from them. */
import { ZeltoHttpError, type ApiClient } from '../api/client.ts'
import { fetchDocumentContent } from '../api/documentInbox.ts'
import type { ChatStore } from '../chat/state.ts'
import { loadDocumentBlob, type LoadedDocument, type LoadOptions } from './loading.ts'

const MOST_SHOWN = 32 * 1_048_576

/** Rejects with a text for the person. */
export async function loadInboxDocument(
  chat: ChatStore,
  company: string,
  id: string,
  { download, signal }: Pick<LoadOptions, 'download' | 'signal'> = {},
): Promise<LoadedDocument> {
  const request = (client: ApiClient) => fetchDocumentContent(client, company, id, { download, signal })
  try {
    return await loadDocumentBlob(chat, request, { download, signal, maxBytes: download ? undefined : MOST_SHOWN })
  } catch (error) {
    if (!(error instanceof ZeltoHttpError)) throw error
    throw new Error('Kunne ikke hente originalen.', { cause: error })
  }
}
