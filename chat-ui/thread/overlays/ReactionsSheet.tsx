import { useState } from 'react'
import type { Message } from '../../../chat-core/api/types.ts'
import { reactionMembers } from '../../../chat-core/chat/reactions.ts'
import { EmptyText, Pressable, ScrollArea, Sheet, TabStrip, Text } from '../../kit/index.ts'
import { Avatar } from '../../people/Avatar.tsx'
import { nameOf, usePeople } from '../../people/names.ts'
import { useChat, useStores } from '../../stores.tsx'
import styles from './sheets.module.css'
import { useCurrent } from './useCurrent.ts'

/** Who reacted, and with what. A press on my own takes it back. */
export function ReactionsSheet({ message: opened, onClose }: { message: Message; onClose: () => void }) {
  const message = useCurrent(opened)
  const { reactions } = useStores()
  const me = useChat(state => state.me)
  const people = usePeople()
  const [tab, setTab] = useState('all')
  const given = (message.reactions ?? []).filter(({ count }) => count)
  const total = given.reduce((sum, { count = 0 }) => sum + count, 0)
  const rows = given
    .filter(({ emoji }) => tab === 'all' || tab === emoji)
    .flatMap(reaction => reactionMembers(reaction).map(email => ({ email, emoji: reaction.emoji })))
  return (
    <Sheet dialog role="dialog" title={`${total} ${total === 1 ? 'reaksjon' : 'reaksjoner'}`} onClose={onClose}>
      <TabStrip
        tabs={[
          { key: 'all', label: 'Alle', badge: total, accessibilityLabel: 'Alle reaksjoner' },
          ...given.map(({ emoji, count }) =>
            ({ key: emoji, label: emoji, badge: count, accessibilityLabel: `Reaksjoner med ${emoji}` })),
        ]}
        value={tab}
        onChange={setTab}
      />
      <ScrollArea className={styles.people} style={{ maxHeight: 360 }}>
        {rows.length === 0 && <EmptyText text="Ingen reaksjoner." />}
        {rows.map(({ email, emoji }) => {
          const name = email === me ? 'Deg' : nameOf(people, email)
          const content = (
            <>
              <Avatar email={email} name={nameOf(people, email)} size={36} />
              <span className={styles.words}>
                <Text as="div" lines={1}>{name}</Text>
                {email === me && <Text as="div" size="meta" tone="muted">Trykk for å fjerne</Text>}
              </span>
              <span className={styles.emoji}>{emoji}</span>
            </>
          )
          const key = `${email} ${emoji}`
          return email === me ? (
            <Pressable
              key={key}
              className={styles.person}
              aria-label={`Fjern reaksjonen ${emoji}`}
              onPress={() => void reactions.toggleReaction(message.message_seq, emoji)}
            >
              {content}
            </Pressable>
          ) : (
            <div key={key} className={styles.person} role="group" aria-label={`${name} reagerte med ${emoji}`}>
              {content}
            </div>
          )
        })}
      </ScrollArea>
    </Sheet>
  )
}
