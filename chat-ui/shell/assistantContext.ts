import { useLayoutEffect } from 'react'
import { followPages } from '../../chat-core/assistant/context.ts'
import { useStores } from '../stores.tsx'

/** Tells the assistant where the person is in the app. */
export function useAssistantContext(): void {
  const { assistant, chat, drive, shell } = useStores()
  useLayoutEffect(() => followPages({ assistant, chat, drive, shell }), [assistant, chat, drive, shell])
}
