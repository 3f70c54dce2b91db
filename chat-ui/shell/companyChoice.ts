import { useState } from 'react'
import { useChat } from '../stores.tsx'

/** The company that a screen shows, and a way to pick one for this screen alone. Until then it is the selected one. */
export function useCompanyChoice(): [company: string, pick: (company: string) => void] {
  const selected = useChat(state => state.company)
  const [picked, pick] = useState('')
  const isTheirs = useChat(state => state.companies.some(({ slug }) => slug === picked))
  return [isTheirs ? picked : selected, pick]
}
