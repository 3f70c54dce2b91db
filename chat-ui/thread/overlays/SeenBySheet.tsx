import type { Conversation, Message, Participant } from '../../../chat-core/api/types.ts'
import { formatListTime } from '../../../chat-core/text/dates.ts'
import { displayNameFromEmail } from '../../../chat-core/text/names.ts'
import { classes, EmptyText, ScrollArea, SectionLabel, Sheet, Text } from '../../kit/index.ts'
import { Avatar } from '../../people/Avatar.tsx'
import { useChat } from '../../stores.tsx'
import { useToday } from '../../useToday.ts'
import styles from './sheets.module.css'

type SeenBySheetProps = { message: Message; conversation: Conversation; onClose: () => void }

/** Who has read one of my messages, and who hasn't yet. */
export function SeenBySheet({ message, conversation, onClose }: SeenBySheetProps) {
  const today = useToday()
  const me = useChat(state => state.me)
  const marks = useChat(state => state.thread?.readState) ?? []
  const members = (conversation.participants ?? []).filter(({ left_at, member_email }) => !left_at && member_email !== me)
  const markOf = ({ member_email: email }: Participant) => marks.find(mark => mark.member_email === email)
  const hasSeen = (member: Participant) =>
    (markOf(member)?.last_read_seq ?? member.last_read_seq ?? 0) >= message.message_seq
  const seen = members.filter(hasSeen)
  const unseen = members.filter(member => !hasSeen(member))
  return (
    <Sheet dialog role="dialog" title={`Sett av ${seen.length} av ${members.length}`} onClose={onClose}>
      {seen.length === 0 && <EmptyText text="Ingen har lest den ennå." />}
      <ScrollArea className={styles.people} style={{ maxHeight: 420 }}>
        {seen.map(member => (
          <Person
            key={member.member_email}
            member={member}
            about={['Lest', formatListTime(markOf(member)?.last_read_at, today)].filter(Boolean).join(' ')}
          />
        ))}
        {unseen.length > 0 && <SectionLabel label="IKKE LEST ENNÅ" />}
        {unseen.map(member => <Person key={member.member_email} member={member} about={whereabouts(member, today)} isDim />)}
      </ScrollArea>
    </Sheet>
  )
}

function whereabouts({ online, last_seen_at: at }: Participant, today: Date): string {
  if (online) return 'Pålogget'
  return at ? `Sist sett ${formatListTime(at, today)}` : 'Ikke lest'
}

function Person({ member, about, isDim }: { member: Participant; about: string; isDim?: boolean }) {
  const { member_email: email, display_name } = member
  const name = display_name || displayNameFromEmail(email)
  return (
    <div className={classes(styles.person, isDim && styles.dim)} role="group" aria-label={`${name}, ${about}`}>
      <Avatar email={email} name={name} size={36} />
      <span className={styles.words}>
        <Text as="div" lines={1}>{name}</Text>
        <Text as="div" size="meta" tone="muted">{about}</Text>
      </span>
    </div>
  )
}
