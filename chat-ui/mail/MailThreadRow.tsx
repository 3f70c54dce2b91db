/*
 * Draws a thread as three separate press targets: the picture selects, the text opens, and the
 * star toggles. All of them go to the mail store, and the result comes back as props, so the row
 * keeps no state. While a selection is going on, a press on the text selects as well; a long press
 * on it does so at any time.
 */
import { memo } from 'react'
import type { MailThread } from '../../chat-core/api/mail.ts'
import { isUnreadThread } from '../../chat-core/mail/actions.ts'
import { threadSenderLabel } from '../../chat-core/mail/addresses.ts'
import { mailListDate } from '../../chat-core/mail/dates.ts'
import { Icon } from '../icons/index.ts'
import { classes, Pressable, Text } from '../kit/index.ts'
import { Avatar } from '../people/Avatar.tsx'
import { renderProbe } from '../renderProbe.ts'
import { useStores } from '../stores.tsx'
import styles from './row.module.css'
import { MailStarToggle } from './widgets.tsx'

/**
 * The list gives this to the virtualizer as item size and reckons from it when to load more, so
 * the height the style sheet gives a row has to agree.
 */
export const mailRowHeight = 88

/** One thread of the list. */
export const MailThreadRow = memo(function MailThreadRow({ thread, isSelected, isOpen, isSelecting, isTabStop, today }: {
  thread: MailThread
  isSelected: boolean
  isOpen: boolean
  /** A press selects then. */
  isSelecting: boolean
  isTabStop: boolean
  /**
   * Handed down because memo compares props by identity: a new Date made for each render would
   * draw every mounted row again.
   */
  today: Date
}) {
  renderProbe('MailThreadRow')
  const { mail } = useStores()
  const { from_email, from_name, has_attachment, last_received_at, message_count = 0, starred = false } = thread
  const isUnread = isUnreadThread(thread)
  const label = threadSenderLabel(thread)
  const sender = from_name || from_email || ''
  const toggle = () => mail.getState().toggleSelect(thread.thread_id)
  // Goes to all three press targets, so Tab visits them in one row of the list and passes the
  // other rows by.
  const tabIndex = isTabStop ? 0 : -1
  // The order of the state classes matters: selected beats open, and open beats unread. Bold is
  // separate, so an unread thread that is selected gets bold and selected, but not unread.
  return (
    <div
      className={classes(
        styles.row,
        isUnread && styles.bold,
        isSelected ? styles.selected : isOpen ? styles.open : isUnread && styles.unread,
      )}
    >
      <Pressable
        className={styles.check}
        aria-label={isSelected ? `Fjern ${sender} fra valget` : `Velg ${sender}`}
        aria-pressed={isSelected}
        tabIndex={tabIndex}
        onPress={toggle}
      >
        {isSelected
          ? <span className={styles.checked}><Icon name="check" size={22} /></span>
          : <Avatar email={from_email ?? ''} name={from_name ?? undefined} />}
      </Pressable>
      <Pressable
        className={styles.text}
        aria-label={`${isUnread ? 'Ulest. ' : ''}${label}. ${thread.subject?.trim() || 'Uten emne'}`}
        aria-current={isOpen || undefined}
        data-mail-row
        data-testid={`mail-row-${thread.thread_id}`}
        tabIndex={tabIndex}
        onLongPress={toggle}
        holdMs={350}
        onPress={() => (isSelecting ? toggle() : void mail.getState().open(thread))}
      >
        <span className={styles.line}>
          <Text lines={1} className={styles.sender}><bdi>{label}</bdi></Text>
          {message_count > 1 && <span className={styles.count}>{message_count}</span>}
          <span className={styles.date}>{mailListDate(last_received_at, today)}</span>
        </span>
        <Text lines={1} className={styles.subject}>{thread.subject?.trim() || '(uten emne)'}</Text>
        <span className={styles.line}>
          {has_attachment && <Icon name="attach" size={14} />}
          <Text lines={1} className={styles.snippet}>{thread.snippet?.trim() || '\u00a0'}</Text>
        </span>
      </Pressable>
      <span className={styles.star}>
        <MailStarToggle
          size={36}
          starred={starred}
          tabIndex={tabIndex}
          onPress={() => void mail.getState().act([thread], starred ? 'unstar' : 'star')}
        />
      </span>
    </div>
  )
})
