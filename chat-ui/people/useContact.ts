/*
 * Loads the profile for an e-mail address into component state, and asks again when the address or
 * the chat store changes. An answer is dropped once its effect has been cleaned up or another
 * account has opened.
 */
import { useEffect, useState } from 'react'
import { errorText } from '../../chat-core/api/errorText.ts'
import { getContact } from '../../chat-core/api/teamChat.ts'
import type { ContactProfile } from '../../chat-core/api/types.ts'
import { sameAccount } from '../../chat-core/chat/accountChange.ts'
import { useStores } from '../stores.tsx'

/** Fetches somebody's card. `failure` tells why there is none. */
export function useContact(email: string) {
  const { chat } = useStores()
  const [contact, setContact] = useState<ContactProfile | null>(null)
  const [failure, setFailure] = useState('')
  useEffect(() => {
    let isGone = false
    // Made before the request, so that the answer is measured against the account that asked.
    const isCurrent = sameAccount(chat.getState)
    getContact(chat.getState().client, email).then(
      answer => !isGone && isCurrent() && setContact(answer),
      (error: unknown) => !isGone && setFailure(errorText(error, 'Fant ikke profilen.')),
    )
    return () => {
      isGone = true
    }
  }, [chat, email])
  return { contact, setContact, failure }
}
