import { useLayoutEffect } from 'react'
import { followPages } from '../../chat-core/assistant/context.ts'
import { useStores } from '../stores.tsx'

/** Tells the assistant where the person is in the app. */
export function useAssistantContext(): void {
  const { artifacts, assistant, chat, drive, shell, voice } = useStores()
  useLayoutEffect(
    () => followPages({ artifacts, assistant, chat, drive, shell, voice }),
    [artifacts, assistant, chat, drive, shell, voice],
  )
}
