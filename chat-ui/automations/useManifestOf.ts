/*
 * Answers whether a conversation is listed in its company's manifest, fetching that manifest when
 * the company isn't the chosen one. Until it is there the answer is false, and the store
 * subscription corrects it afterwards.
 */
import { useEffect } from 'react'
import { useStore } from 'zustand'
import { parseRef } from '../../chat-core/api/refs.ts'
import type { ConversationRef } from '../../chat-core/api/types.ts'
import { DIRECT } from '../../chat-core/chat/rows.ts'
import type { AppManifest } from '../../chat-core/shell/manifest.ts'
import { useChat, useStores } from '../stores.tsx'

/** Whether `lookUp` finds a conversation in the manifest of its own company, which needn't be the chosen one. */
export function useManifestOf(
  conversation: ConversationRef,
  lookUp: (manifest: AppManifest, conversation: ConversationRef) => unknown,
): boolean {
  const { manifests } = useStores()
  const { company } = parseRef(conversation)
  const isChosen = useChat(state => state.company === company)
  useEffect(() => {
    // The chosen company's manifest is read from the store as it is, and direct conversations have
    // none to ask for.
    if (!isChosen && company !== DIRECT) void manifests.getState().loadOther(company)
  }, [company, isChosen, manifests])
  return useStore(manifests, ({ manifest, others }) => {
    const own = isChosen ? manifest : others[company]
    // As a boolean, a new manifest with the same answer causes no new render.
    return own !== undefined && Boolean(lookUp(own, conversation))
  })
}
