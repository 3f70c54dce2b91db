/*
 * Lists the matched contacts from the phone book store and narrows them to the query. An effect
 * asks the store to load them once the component is mounted, so the list may fill in after the
 * first drawing. Pressing a row passes the contact's email to `onWrite`; query and outcome both
 * belong to the screen around it.
 */
import { useEffect } from 'react'
import { useStore } from 'zustand'
import type { ContactOnZelto } from '../../chat-core/phonebook/matching.ts'
import { foldForSearch } from '../../chat-core/text/fold.ts'
import { EmptyText, Pressable, ScrollArea, Text } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import { Avatar } from './Avatar.tsx'
import styles from './NewMessage.module.css'
import type { Write } from './NewMessage.tsx'
import rowStyles from './rows.module.css'

/** Those of the person's contacts who are here too. Their telephone has found them: a computer has no phone book. */
export function LinkedContacts({ query, onWrite }: { query: string; onWrite: Write }) {
  const { chat, phonebook } = useStores()
  // The fallback stands outside the selector: a fresh `[]` made inside it would look like a
  // changed value at each reading of the store.
  const contacts = useStore(phonebook, state => state.snapshot?.onZelto) ?? []
  // `void` drops the result, since React takes what an effect returns for its cleanup.
  useEffect(() => void phonebook.getState().loadMatched(chat.getState().client), [chat, phonebook])
  const wanted = foldForSearch(query)
  // Both names are searched as one string, and an empty folded query lets everyone through.
  const shown = contacts.filter(({ name, displayName }) => foldForSearch(`${name} ${displayName}`).includes(wanted))

  // The screen around this tells what went wrong.
  const write = (email: string) => onWrite(email, 'direct').catch(() => undefined)

  // Asks about the unfiltered list, so that having no contacts and having no hits get different
  // texts.
  if (contacts.length === 0) {
    return <EmptyText text="Ingen koblede kontakter ennå. Telefonboka leses på mobilen; her ser du det telefonen har funnet." />
  }
  return (
    <ScrollArea className={styles.rows} shows={query}>
      <Text as="p" size="secondary" tone="muted" className={styles.note}>Fra telefonen din.</Text>
      {shown.map(contact => <ContactRow key={contact.id} contact={contact} onPress={() => write(contact.email)} />)}
      {shown.length === 0 && <EmptyText text="Ingen treff." />}
    </ScrollArea>
  )
}

function ContactRow({ contact, onPress }: { contact: ContactOnZelto; onPress: () => void }) {
  const { avatarUrl, displayName, email, online } = contact
  const name = contact.name || displayName
  return (
    <Pressable
      className={rowStyles.row}
      aria-label={online ? `${name}, pålogget` : name}
      hint="Åpne en direktemelding"
      onPress={onPress}
    >
      <Avatar email={email} name={name} url={avatarUrl} size={44} online={online} />
      <span className={rowStyles.words}>
        <Text as="div" lines={1}>{name}</Text>
        <Text as="div" lines={1} size="meta" tone="muted">{online ? 'pålogget' : displayName}</Text>
      </span>
    </Pressable>
  )
}
