/*
 * Draws one conversation as a pressable row in two layouts, one for the column beside the thread
 * and one for wider places. The row is memoized on its props but reads my address, the number of
 * companies and the unread flags from the stores itself, so a change there still reaches it. Small
 * helpers settle the details: the preview prefers a draft to the last message, the tick compares
 * read positions, and the line about the conversation's place chooses between portal, guest badge
 * and company.
 */
import { memo } from 'react'
import { useStore } from 'zustand'
import type { Conversation } from '../../chat-core/api/types.ts'
import { handlingLabel, isPortalConversation } from '../../chat-core/chat/handling.ts'
import { hasUnreadMention, isAttentionConversation } from '../../chat-core/chat/mentions.ts'
import { conversationTitle, otherParticipant } from '../../chat-core/chat/titles.ts'
import { isFlaggedUnread } from '../../chat-core/profile/chatFlags.ts'
import { shortCompanyName } from '../../chat-core/text/companies.ts'
import { formatListTime } from '../../chat-core/text/dates.ts'
import { guestBadge } from '../../chat-core/text/guests.ts'
import { messagePreviewText } from '../../chat-core/text/markup.ts'
import { Icon } from '../icons/index.ts'
import { classes, CountBadge, Pressable, Text, type Point } from '../kit/index.ts'
import { ConversationAvatar } from '../people/ConversationAvatar.tsx'
import { useChat, useStores } from '../stores.tsx'
import styles from './ConversationRow.module.css'

export type ConversationRowProps = {
  conversation: Conversation
  selected: boolean
  /** Pass the same functions again, so that the row isn't drawn for nothing. */
  onPress: (conversation: Conversation) => void
  /**
   * Without it the row has no menu, no long press and no hint about right-clicking.
   */
  onMenu?: (conversation: Conversation, at: Point) => void
  /** In the column beside the thread; else the row fills a narrow window or a picker. */
  inColumn?: boolean
  /** Whether Tab stops here. */
  isTabStop?: boolean
  dimmed?: boolean
  /** Any time of the day from which its time is told. */
  today?: Date
}

/**
 * Props are compared by identity, so a conversation that was changed in place would keep its old
 * row; a change has to arrive as a new object.
 */
export const ConversationRow = memo(function ConversationRow({
  conversation, selected, onPress, onMenu, inColumn = false, isTabStop = true, dimmed, today,
}: ConversationRowProps) {
  const { chatFlags } = useStores()
  const me = useChat(state => state.me)
  // With a single company there is nothing to tell apart. Selecting the comparison instead of the
  // list redraws the row only when the answer flips.
  const showCompany = useChat(state => state.companies.length > 1)
  // The selector boils all flags down to one boolean, so flagging another conversation doesn't
  // redraw this row.
  const isFlagged = useStore(chatFlags, state => isFlaggedUnread(conversation, state.flags.unread))
  const { unread_count: unread = 0, muted, pinned } = conversation
  const title = conversationTitle(conversation, me)
  const about = aboutConversation(conversation, me, showCompany)
  const isMentioned = hasUnreadMention(conversation, me)
  // Without another participant, or with an unknown state, this is false and the label says
  // nothing about it.
  const isOnline = otherParticipant(conversation, me)?.online === true
  // The spoken label is put together from parts, and the false or missing ones drop out: a title
  // "Drift" with 3 unread messages and a mention reads "Drift, 3 uleste meldinger, nevner deg". A
  // count goes before the flag, so "merket som ulest" is only said at a count of zero. The pin
  // gives way as well: it is drawn only when there is neither a count nor a flag.
  return (
    <Pressable
      className={classes(
        styles.row,
        inColumn ? styles.inColumn : styles.plain,
        selected && styles.selected,
        pinned && styles.pinned,
        dimmed && styles.dimmed,
      )}
      aria-label={[
        title,
        about?.text,
        unread > 0 ? `${unread} uleste meldinger` : isFlagged && 'merket som ulest',
        isMentioned && 'nevner deg',
        isOnline && 'pålogget',
      ].filter(Boolean).join(', ')}
      aria-pressed={selected}
      hint={onMenu && 'Åpne samtalen. Høyreklikk for flere valg.'}
      tabIndex={isTabStop ? 0 : -1}
      data-conversation
      onPress={() => onPress(conversation)}
      onLongPress={onMenu && (at => onMenu(conversation, at))}
      holdMs={500}
      onMenu={onMenu && (at => onMenu(conversation, at))}
    >
      <ConversationAvatar conversation={conversation} size={inColumn ? 54 : 52} />
      <span className={styles.texts}>
        <span className={styles.line}>
          <Text lines={1} weight={unread > 0 ? '700' : '600'} className={styles.title}>{title}</Text>
          {conversation.mode === 'secure' && <Icon name="lock" size={13} />}
          {muted && <Icon name="mute" size={13} />}
          <span className={styles.end}>
            <ReadTick conversation={conversation} me={me} />
            <span className={styles.time}>{formatListTime(conversation.last_message_at, today)}</span>
          </span>
        </span>
        {about && !inColumn && <Text lines={1} className={styles.about}>{about.text}</Text>}
        <span className={styles.line}>
          <Text lines={1} className={styles.preview}><Preview conversation={conversation} me={me} /></Text>
          {pinned && unread === 0 && !isFlagged && <Icon name="pin" size={14} />}
          {isFlagged && <span className={classes(styles.dot, muted && styles.quiet)} />}
          {isMentioned && <MentionBadge />}
          <CountBadge
            count={unread}
            className={classes(styles.count, !isAttentionConversation(conversation, me) && styles.quiet)}
          />
        </span>
        {about && inColumn && <span className={styles.tag}>{about.short}</span>}
      </span>
    </Pressable>
  )
})

/**
 * Hidden from screen readers, because the row already says "nevner deg" in its own label.
 */
export function MentionBadge() {
  return <span aria-hidden className={styles.mention}>@</span>
}

/** Whether the others have read what I wrote last. */
function ReadTick({ conversation, me }: { conversation: Conversation; me: string }) {
  const { last_message_by: sender, last_message_seq: last, participants = [] } = conversation
  // No tick without a last message, nor when somebody else wrote it.
  if (!last || sender !== me) return null
  // One other reader is enough: with the last message at 12 and the others at 9 and 12, the double
  // tick shows. My own position is left out, and a participant without one counts as 0, thus as
  // not having read.
  const isSeen = participants.some(({ member_email: email, last_read_seq: seq = 0 }) => email !== me && seq >= last)
  return (
    <span className={isSeen ? styles.seen : styles.sent}>
      <Icon name={isSeen ? 'check-double' : 'check'} size={14} />
    </span>
  )
}

function Preview({ conversation, me }: { conversation: Conversation; me: string }) {
  // Trimming keeps a draft of nothing but spaces from hiding the last message.
  const draft = conversation.draft?.text.trim()
  if (draft) return <span className={styles.draft}>Utkast: {draft}</span>
  const { last_message_preview: preview, last_message_by: sender } = conversation
  // Comes after the draft, so a first message that isn't sent yet still shows in an empty
  // conversation.
  if (!preview) return 'Ingen meldinger ennå'
  return `${sender === me ? 'Du: ' : ''}${messagePreviewText(preview)}`
}

/** Where a conversation belongs, when that isn't plain; `short` is for the narrow column. */
function aboutConversation(row: Conversation, me: string, showCompany: boolean): { text: string; short: string } | null {
  // The ending is cut off so that only who answers is left: a label "Support svarer" gives
  // "Kundechat · Support". Conversations outside the portal get the guest badge, if there is one.
  const text = isPortalConversation(row)
    ? `Kundechat · ${handlingLabel(row, me).label.replace(/ svarer$/, '')}`
    : guestBadge(row)
  if (text) return { text, short: text }
  // Reached only when neither portal nor guest badge gave a text. Direct conversations are never
  // tagged with a company, and only a company name has a shorter form for the column.
  const company = showCompany && row.kind !== 'direct' && row.company_name
  return company ? { text: company, short: shortCompanyName(company) } : null
}
