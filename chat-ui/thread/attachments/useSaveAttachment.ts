import { useState } from 'react'
import { useHost } from '../../host.tsx'
import { useOpenLink } from '../../openLink.ts'
import { useStores } from '../../stores.tsx'
import type { AttachmentPlace } from './useAttachmentUrl.ts'

/** Saves an attachment, or opens it where nothing can be saved. Asks for its address at the press: older ones run out. */
export function useSaveAttachment({ conversationId, messageSeq, index }: AttachmentPlace, name: string) {
  const { attachmentLinks } = useStores()
  const { download } = useHost()
  const openLink = useOpenLink()
  const [failed, setFailed] = useState(false)
  async function save() {
    setFailed(false)
    try {
      const url = await attachmentLinks.resolveAttachmentUrl(conversationId, messageSeq, index, { remote: true })
      const isSaved = await download?.(url, name).catch(() => false)
      if (!isSaved) await openLink(url)
    } catch {
      setFailed(true)
    }
  }
  return { save: () => void save(), failed, canSave: download !== undefined }
}
