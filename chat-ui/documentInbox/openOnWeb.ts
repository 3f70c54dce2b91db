import type { InboxDocument } from '../../chat-core/api/documentInbox.ts'
import { documentInboxLink } from '../../chat-core/documents/inboxTexts.ts'
import { useOpenLink } from '../openLink.ts'
import { useChat, useInbox } from '../stores.tsx'

/** Opens the web's review of the document. */
export function useOpenOnWeb({ document_id: id }: InboxDocument): () => void {
  const company = useInbox(state => state.company)
  const baseUrl = useChat(state => state.session?.baseUrl)
  const openLink = useOpenLink()
  return () => {
    if (baseUrl) void openLink(documentInboxLink(baseUrl, company, id, 'review'))
  }
}
