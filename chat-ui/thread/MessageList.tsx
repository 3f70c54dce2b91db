import { memo, useCallback, useMemo } from 'react'
import type { Message, Participant, PendingMessage } from '../../chat-core/api/types.ts'
import { isPendingRow } from '../../chat-core/chat/merging.ts'
import { findRow } from '../../chat-core/chat/rows.ts'
import { formatClock } from '../../chat-core/text/dates.ts'
import { linkify } from '../../chat-core/text/links.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { classes, Pressable, Spinner, VirtualList } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import { hashNameToIndex, useTheme } from '../theme/index.ts'
import styles from './MessageList.module.css'
import { messageRows, rowTime, type MessageListRow } from './messageRows.ts'

const noMessages: Message[] = []

export function MessageList() {
  const { chat } = useStores()
  const me = useChat(state => state.me)
  const activeId = useChat(state => state.activeId)
  const messages = useChat(state => state.thread?.messages ?? noMessages)
  const loading = useChat(state => state.thread === null || (state.thread.messages.length === 0 && !state.offline))
  const outbox = useChat(state => state.pending)
  const participants = useChat(state => findRow(state.conversations, state.activeId)?.participants)

  const rows = useMemo(
    () => messageRows(messages, outbox.filter(entry => entry.conversationId === activeId), me),
    [messages, outbox, activeId, me],
  )
  const drawRow = useCallback(
    (row: MessageListRow) =>
      row.kind === 'day' ? (
        <div className={styles.day}>{row.label}</div>
      ) : (
        <MessageBubble {...row} sender={row.leading && !row.mine ? senderName(row.row, participants) : null} />
      ),
    [participants],
  )

  if (rows.length === 0) return <div className={styles.empty}>{loading ? <Spinner /> : 'Ingen meldinger ennå'}</div>
  return (
    <VirtualList rows={rows} rowKey={keyOf} label="Meldinger" onNearStart={() => void chat.getState().loadOlder()}>
      {drawRow}
    </VirtualList>
  )
}

const keyOf = (row: MessageListRow) => row.key

function senderName(row: Message | PendingMessage, participants: readonly Participant[] | undefined) {
  if (isPendingRow(row)) return null
  const email = row.sender_email
  const member = participants?.find(one => one.member_email === email)
  return { email, name: member?.display_name || displayNameFromEmail(email) }
}

type BubbleProps = {
  row: Message | PendingMessage
  mine: boolean
  leading: boolean
  sender: { email: string; name: string } | null
}

const MessageBubble = memo(
  function MessageBubble({ row, mine, leading, sender }: BubbleProps) {
    const { senderInk } = useTheme()
    const deleted = !isPendingRow(row) && row.deleted
    return (
      <article className={classes(styles.message, mine && styles.mine, leading && styles.leading)}>
        <div className={styles.bubble}>
          {sender && (
            <div className={styles.sender} style={{ color: senderInk[hashNameToIndex(sender.email, senderInk.length)] }}>
              {sender.name}
            </div>
          )}
          {deleted ? <em className={styles.gone}>Meldingen er slettet</em> : <MessageText text={textOf(row)} />}
          <span className={styles.meta}>
            {!isPendingRow(row) && row.edited_at && !deleted && 'redigert '}
            <time dateTime={rowTime(row)}>{formatClock(rowTime(row))}</time>
          </span>
        </div>
        {isPendingRow(row) && <PendingState entry={row} />}
      </article>
    )
  },
  (a, b) => a.row === b.row && a.mine === b.mine && a.leading === b.leading && a.sender?.name === b.sender?.name,
)

function textOf(row: Message | PendingMessage): string {
  if (!isPendingRow(row) && row.unreadable) return 'Kan ikke leses på denne enheten'
  return row.body
}

function MessageText({ text }: { text: string }) {
  return (
    <span className={styles.text}>
      {linkify(text).map((part, index) =>
        part.url ? (
          <a key={index} href={part.url} target="_blank" rel="noreferrer">{part.label ?? part.text}</a>
        ) : (
          part.text
        ),
      )}
    </span>
  )
}

function PendingState({ entry }: { entry: PendingMessage }) {
  const { chat } = useStores()
  if (!entry.failed) return <span className={styles.state}>Sender…</span>
  return (
    <Pressable
      className={classes(styles.state, styles.failed)}
      onPress={() => void chat.getState().retry(entry.clientToken)}
    >
      Ikke sendt. Prøv igjen
    </Pressable>
  )
}
