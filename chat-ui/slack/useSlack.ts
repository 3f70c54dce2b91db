import { useStore } from 'zustand'
import type { SlackState } from '../../chat-core/slack/slackStore.ts'
import { useStores } from '../stores.tsx'

/** Draws again only when what `read` answers has changed. */
export function useSlack<Value>(read: (state: SlackState) => Value): Value {
  return useStore(useStores().slack, read)
}
