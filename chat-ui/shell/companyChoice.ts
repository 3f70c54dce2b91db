import { useState } from 'react'
import { useChat } from '../stores.tsx'

/**
 * The company that a screen shows, and a way to choose another. It begins with that of the chat, and stays when the chat
 * goes elsewhere.
 */
export function useCompanyChoice(): [company: string, choose: (company: string) => void] {
  const selected = useChat(state => state.company)
  const [chosen, choose] = useState(selected)
  const isTheirs = useChat(state => state.companies.some(({ slug }) => slug === chosen))
  return [isTheirs ? chosen : selected, choose]
}
