import { useChat } from '../stores.tsx'

/**
 * The company that a linked thing belongs to: the one that the link names, else that of the conversation around it
 * (`place`), since ids and customer numbers begin anew in each company.
 */
export function useLinkCompany({ company }: { company: string | null }, place: string | null): string {
  const selected = useChat(state => state.company)
  return company ?? place ?? selected
}
