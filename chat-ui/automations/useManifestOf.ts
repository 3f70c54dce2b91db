import { useEffect } from 'react'
import { useStore } from 'zustand'
import { parseRef } from '../../chat-core/api/refs.ts'
import type { ConversationRef } from '../../chat-core/api/types.ts'
import { DIRECT } from '../../chat-core/chat/rows.ts'
import type { AppManifest } from '../../chat-core/shell/manifest.ts'
import { useChat, useStores } from '../stores.tsx'

/** Whether the manifest of a conversation's own company, which needn't be the chosen one, says so about it. */
export function useManifestOf(
  conversation: ConversationRef,
  says: (manifest: AppManifest, conversation: ConversationRef) => boolean,
): boolean {
  const { manifests } = useStores()
  const { company } = parseRef(conversation)
  const isChosen = useChat(state => state.company === company)
  useEffect(() => {
    if (!isChosen && company !== DIRECT) void manifests.getState().loadOther(company)
  }, [company, isChosen, manifests])
  return useStore(manifests, ({ manifest, others }) => {
    const own = isChosen ? manifest : others[company]
    return own !== undefined && says(own, conversation)
  })
}
