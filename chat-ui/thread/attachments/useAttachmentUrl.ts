import { useCallback, useEffect, useState } from 'react'
import type { ConversationRef } from '../../../chat-core/api/types.ts'
import { useStores } from '../../stores.tsx'

/** Which attachment of which message. */
export type AttachmentPlace = { conversationId: ConversationRef; messageSeq: number; index: number }

/** A second failure this soon isn't the address running out. */
const RELOAD_MS = 60_000

/**
 * An address under which the attachment can be drawn or played, asked for once `wanted`. Addresses run out while a row
 * stays on the screen, so call `reload` when one doesn't work; it says `failed` when a new one doesn't either.
 */
export function useAttachmentUrl({ conversationId, messageSeq, index }: AttachmentPlace, wanted = true) {
  const { attachmentLinks: links } = useStores()
  const [state, setState] = useState(() => ({
    url: links.cachedAttachmentUrl(conversationId, messageSeq, index),
    failed: false,
    reloadedAt: 0,
  }))
  const { url, failed } = state

  useEffect(() => {
    if (!wanted || url || failed) return
    let isCurrent = true
    links.resolveAttachmentUrl(conversationId, messageSeq, index).then(
      found => isCurrent && setState(last => ({ ...last, url: found })),
      () => isCurrent && setState(last => ({ ...last, failed: true })),
    )
    return () => {
      isCurrent = false
    }
  }, [links, conversationId, messageSeq, index, wanted, url, failed])

  const reload = useCallback(() => {
    setState(last => {
      if (!last.url) return last
      links.forgetAttachmentUrl(conversationId, messageSeq, index, last.url)
      const now = Date.now()
      return { url: null, failed: now - last.reloadedAt < RELOAD_MS, reloadedAt: now }
    })
  }, [links, conversationId, messageSeq, index])

  return { url, failed, reload }
}
