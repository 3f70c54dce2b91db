import { useRef, useState } from 'react'
import { Virtualizer } from 'virtua'
import { getContact } from '../../chat-core/api/teamChat.ts'
import type { DirectoryMember } from '../../chat-core/api/types.ts'
import { sameConversation } from '../../chat-core/chat/accountChange.ts'
import { formatContactMessage } from '../../chat-core/text/contactCard.ts'
import { memberDisplayName } from '../../chat-core/text/people.ts'
import { EmptyText, Pressable, ScrollArea, SearchField, Sheet, Spinner, useListCursor } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import styles from './dialogs.module.css'
import { PersonRow } from './PersonRow.tsx'
import { usePeopleSearch } from './usePeopleSearch.ts'

/** Sends a colleague's card to the open conversation. */
export function ContactPicker({ onClose }: { onClose: () => void }) {
  const { chat } = useStores()
  const me = useChat(state => state.me)
  const [query, setQuery] = useState('')
  const [picked, setPicked] = useState<string | null>(null)
  const field = useRef<HTMLInputElement>(null)
  const scroller = useRef<HTMLDivElement>(null)
  const { people, loading, failed, retry } = usePeopleSearch(query, { exclude: [me] })

  async function pick(member: DirectoryMember) {
    if (picked) return
    const { email } = member
    setPicked(email)
    const isCurrent = sameConversation(chat.getState)
    // The card is worth sending without a number too.
    const contact = await getContact(chat.getState().client, email).catch(() => null)
    // Whoever has closed this by then doesn't want it sent.
    if (!isCurrent() || !scroller.current) return
    const text = formatContactMessage({ name: memberDisplayName(member), email, phone: contact?.phone ?? '' })
    onClose()
    if (text) void chat.getState().send(text)
  }
  const cursor = useListCursor(field, people, pick)

  return (
    <Sheet dialog role="dialog" title="Del kontakt" accessibilityLabel="Velg en kollega å dele" onClose={onClose}>
      <SearchField
        ref={field}
        placeholder="Navn, e-post eller selskap"
        aria-label="Søk etter en kollega"
        autoFocus
        value={query}
        onChange={setQuery}
      />
      {people.length === 0 && (
        <div className={styles.nobody}>
          {loading ? <Spinner /> : failed ? (
            <Pressable onPress={retry}>Kunne ikke hente kollegaene. Trykk for å prøve igjen.</Pressable>
          ) : (
            <EmptyText text={query.trim() ? 'Ingen treff' : 'Ingen kollegaer å dele'} />
          )}
        </div>
      )}
      <ScrollArea ref={scroller} className={styles.colleagues} shows={query}>
        <Virtualizer scrollRef={scroller} data={people} itemSize={56}>
          {(member, index) => (
            <PersonRow
              key={member.email}
              member={member}
              query={query}
              hint="Deler kortet til denne kollegaen i samtalen"
              active={index === cursor}
              dimmed={picked !== null && picked !== member.email}
              trailing={picked === member.email && <Spinner size={16} />}
              onPress={pick}
            />
          )}
        </Virtualizer>
      </ScrollArea>
    </Sheet>
  )
}
