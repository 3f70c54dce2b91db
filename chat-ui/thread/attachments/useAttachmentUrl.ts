import { useMemo } from 'react'
import type { ConversationRef } from '../../../chat-core/api/types.ts'
import { useSignedUrl } from '../../pictures/useSignedUrl.ts'
import { useStores } from '../../stores.tsx'

/** Which attachment of which message. */
export type AttachmentPlace = { conversationId: ConversationRef; messageSeq: number; index: number }

/** An address under which the attachment can be drawn or played. */
export function useAttachmentUrl({ conversationId, messageSeq, index }: AttachmentPlace, wanted = true) {
  const { attachmentLinks: links } = useStores()
  const source = useMemo(() => ({
    cached: () => links.cachedAttachmentUrl(conversationId, messageSeq, index),
    resolve: () => links.resolveAttachmentUrl(conversationId, messageSeq, index),
    forget: (url: string) => links.forgetAttachmentUrl(conversationId, messageSeq, index, url),
  }), [links, conversationId, messageSeq, index])
  return useSignedUrl(source, wanted)
}
