import { useState } from 'react'
import { useChat } from '../stores.tsx'

/**
 * The company that a screen shows, and a way to choose another for this screen alone. Whoever then works in another
 * company sees that one here too.
 */
export function useCompanyChoice(): [company: string, choose: (company: string) => void] {
  const selected = useChat(state => state.company)
  const [choice, setChoice] = useState({ selected, company: selected })
  const isTheirs = useChat(state => state.companies.some(({ slug }) => slug === choice.company))
  const choose = (company: string) => setChoice({ selected, company })
  return [isTheirs && choice.selected === selected ? choice.company : selected, choose]
}
