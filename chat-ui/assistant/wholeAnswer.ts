import { useState } from 'react'
import type { AssistantMessage } from '../../chat-core/api/assistant.ts'

/** What a screen reader says: each answer once, when nothing more comes. */
export function useWholeAnswer(messages: readonly AssistantMessage[], streaming: boolean): string {
  const [last, setLast] = useState({ streaming, text: '' })
  if (last.streaming === streaming) return last.text
  const { error = '', text = '' } = messages.at(-1) ?? {}
  const next = { streaming, text: streaming ? '' : `${text} ${error}` }
  setLast(next)
  return next.text
}
