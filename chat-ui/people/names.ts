import { createContext, use, useMemo } from 'react'
import type { ConversationRef } from '../../chat-core/api/types.ts'
import { findRow } from '../../chat-core/chat/rows.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { useChat } from '../stores.tsx'

/** The names of those in the conversation, by address in lower case. */
export type People = ReadonlyMap<string, string>

export const PeopleContext = createContext<People>(new Map())

/** The same map while the names are the same, since every bubble reads it. */
export function usePeopleOf(conversation: ConversationRef): People {
  const participants = useChat(state => findRow(state.conversations, conversation)?.participants)
  const names = JSON.stringify((participants ?? []).map(({ member_email: email, display_name: name }) =>
    [email.toLowerCase(), name || displayNameFromEmail(email)]))
  return useMemo(() => new Map(JSON.parse(names) as [string, string][]), [names])
}

export const usePeople = () => use(PeopleContext)

export const nameOf = (people: People, email: string) => people.get(email.toLowerCase()) || displayNameFromEmail(email)
