import { useState } from 'react'
import type { MailMessage } from '../../../chat-core/api/mail.ts'
import { displayNameOf, nameWithAddress, parseMailAddress } from '../../../chat-core/mail/addresses.ts'
import { mailFullDate, mailListDate, mailLongDate } from '../../../chat-core/mail/dates.ts'
import { isUnreadMessage } from '../../../chat-core/mail/folding.ts'
import { mailBodyText } from '../../../chat-core/mail/texts.ts'
import { senderDisplayName } from '../../../chat-core/text/names.ts'
import { Icon } from '../../icons/index.ts'
import { IconButton, Pressable, Sheet, SheetItem, Text, type Point } from '../../kit/index.ts'
import { Avatar } from '../../people/Avatar.tsx'
import { renderProbe } from '../../renderProbe.ts'
import { useChat, useStores } from '../../stores.tsx'
import { useToday } from '../../useToday.ts'
import { MailAttachments } from './MailAttachments.tsx'
import { MailMessageBody } from './MailMessageBody.tsx'
import styles from './thread.module.css'

/** One message of a thread: a line while it is closed. */
export function MailMessageCard({ message, isOpen, onToggle, onUnread }: {
  message: MailMessage
  isOpen: boolean
  onToggle: () => void
  onUnread: () => void
}) {
  renderProbe('MailMessageCard')
  const { mail } = useStores()
  const me = useChat(state => state.me)
  const today = useToday()
  const [showsDetails, setShowsDetails] = useState(false)
  const [menu, setMenu] = useState<Point | null>(null)
  const { from_email, from_name } = message
  const isMine = message.direction === 'outbound'
  const name = isMine ? 'Du' : senderDisplayName(from_name, from_email ?? '')
  const avatar = (size: number) => <Avatar email={from_email ?? ''} name={from_name ?? undefined} size={size} />
  if (!isOpen) {
    return (
      <Pressable className={styles.closed} aria-label={`Åpne meldingen fra ${name}`} onPress={onToggle}>
        {avatar(36)}
        <span className={styles.closedText}>
          <span className={styles.line}>
            <Text lines={1} weight={isUnreadMessage(message) ? '700' : '500'}><bdi>{name}</bdi></Text>
            <span className={styles.date}>{mailListDate(message.received_at, today)}</span>
          </span>
          <Text lines={1} size="secondary" tone="muted">{startOf(mailBodyText(message))}</Text>
        </span>
      </Pressable>
    )
  }

  const { startForward, startReply } = mail.getState()
  const choose = (run: () => void) => () => {
    setMenu(null)
    run()
  }
  return (
    <section className={styles.card} aria-label={`Melding fra ${name}`}>
      <div className={styles.cardHeader}>
        <Pressable aria-label="Fold sammen meldingen" onPress={onToggle}>{avatar(40)}</Pressable>
        <div className={styles.who}>
          <div className={styles.line}>
            <Pressable
              aria-label="Fold sammen meldingen"
              data-testid={`mail-message-${message.email_id}`}
              onPress={onToggle}
            >
              <Text lines={2}>
                <strong><bdi>{name}</bdi></strong>{' '}
                {!isMine && from_name && <Text className={styles.address}>{from_email}</Text>}
              </Text>
            </Pressable>
            <span className={styles.date}>{mailFullDate(message.received_at)}</span>
          </div>
          <Pressable
            className={styles.recipients}
            aria-label={showsDetails ? 'Skjul detaljer' : 'Vis detaljer'}
            aria-expanded={showsDetails}
            onPress={() => setShowsDetails(!showsDetails)}
          >
            <Text lines={1}>{recipientsOf(message, me)}</Text>
            <Icon name={showsDetails ? 'chevron-up' : 'chevron-down'} size={14} />
          </Pressable>
        </div>
        <IconButton icon="reply" label="Svar" onPress={() => startReply(message, false)} />
        <IconButton icon="more" label="Flere valg" onPress={({ anchor }) => setMenu(anchor)} />
      </div>
      {showsDetails && <Details message={message} me={me} />}
      <MailMessageBody message={message} />
      {message.attachments && message.attachments.length > 0 && <MailAttachments message={message} />}
      {menu && (
        <Sheet role="menu" title={message.subject?.trim() || name} anchor={menu} onClose={() => setMenu(null)}>
          <SheetItem icon="reply" label="Svar" onPress={choose(() => startReply(message, false))} />
          <SheetItem icon="reply-all" label="Svar alle" onPress={choose(() => startReply(message, true))} />
          <SheetItem icon="forward" label="Videresend" onPress={choose(() => startForward(message))} />
          <SheetItem icon="mail-unread" label="Merk som ulest herfra" onPress={choose(onUnread)} />
        </Sheet>
      )}
    </section>
  )
}

function Details({ message, me }: { message: MailMessage; me: string }) {
  const { account_email, bcc_addresses, cc_addresses, from_email, from_name, received_at, to_addresses } = message
  const written = (addresses?: string[] | null) =>
    (addresses ?? []).map(parseMailAddress).map(({ name, address }) => nameWithAddress(name, address)).join(', ')
  const rows = [
    ['Fra', nameWithAddress(from_name, (from_email ?? '').toLowerCase())],
    ['Til', written(to_addresses) || me],
    ['Kopi', written(cc_addresses)],
    ['Blindkopi', written(bcc_addresses)],
    ['Dato', mailLongDate(received_at)],
    ['Konto', account_email],
  ]
  return (
    <dl className={styles.details}>
      {rows.map(([label, value]) => value && (
        <div key={label}>
          <dt>{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  )
}

/** One line is enough of a mail that may be a megabyte long. */
const startOf = (text: string) => text.slice(0, 1000).replace(/\s+/g, ' ').slice(0, 140)

function recipientsOf({ to_addresses }: MailMessage, me: string): string {
  const names = (to_addresses ?? []).map(text =>
    parseMailAddress(text).address === me.toLowerCase() ? 'meg' : displayNameOf(text))
  const [first = 'meg', second, ...more] = names
  if (second === undefined) return `til ${first}`
  return more.length > 0 ? `til ${first}, ${second} og ${more.length} til` : `til ${first} og ${second}`
}
