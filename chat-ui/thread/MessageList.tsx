import {
  memo, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState, type KeyboardEvent, type RefObject,
} from 'react'
import { useStore } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import type { Conversation, ConversationRef, Message, Participant, ReadMark } from '../../chat-core/api/types.ts'
import { sentPendingAttachments, sentPendingKey, type AttachmentItem } from '../../chat-core/attachments/items.ts'
import { isPendingRow } from '../../chat-core/chat/merging.ts'
import { findRow } from '../../chat-core/chat/rows.ts'
import type { ChatState } from '../../chat-core/chat/state.ts'
import { otherParticipant } from '../../chat-core/chat/titles.ts'
import { isSecureConversation } from '../../chat-core/secure/conversations.ts'
import type { SecureState } from '../../chat-core/secure/store.ts'
import { useEachFrame } from '../eachFrame.ts'
import { Middle, Spinner, VirtualList, type ListView, type VirtualListHandle } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import { useToday } from '../useToday.ts'
import { MessageRow } from './bubble/MessageRow.tsx'
import { PendingUploadBubble } from './bubble/PendingUploadBubble.tsx'
import { createListView, DayLabel, ToEndButton } from './listView.tsx'
import styles from './MessageList.module.css'
import { createRowModel, eventsInTime, messageKey, type MessageListRow } from './messageRows.ts'
import { renderProbe } from '../renderProbe.ts'

/** The messages of one conversation. Give it another key for another conversation. */
export const MessageList = memo(function MessageList({ conversation }: { conversation: ConversationRef }) {
  renderProbe('MessageList')
  const { attachmentLinks, chat } = useStores()
  const isGroup = useChat(state => findRow(state.conversations, conversation)?.kind !== 'direct')
  const rows = useRows(conversation)
  const isLoading = useChat(state => !state.thread?.loaded)
  const list = useRef<VirtualListHandle>(null)
  const [view] = useState(createListView)
  useLandAtUnread(list, rows)
  useJumps(list, rows, conversation)
  useGoingToOwn(list, conversation)
  // The newest pictures are there before somebody scrolls to them.
  useEffect(() => attachmentLinks.installImagePrefetch(url => {
    new Image().src = url
  }), [attachmentLinks])

  const onView = useCallback((now: ListView) => {
    view.setState(now)
    chat.getState().setAtEnd(now.follows)
  }, [chat, view])
  const loadOlder = useCallback(() => void chat.getState().loadOlder(), [chat])
  const named = useChat(state => namedAbove(findRow(state.conversations, conversation), state.me))
  const drawRow = useCallback(
    (row: MessageListRow) => <Row row={row} isGroup={isGroup || (named !== undefined && isByAnother(row, named))} />,
    [isGroup, named],
  )

  return (
    <div className={styles.list} onKeyDown={walk}>
      {rows.length > 0 ? (
        <>
          <VirtualList
            ref={list}
            className={styles.messages}
            rows={rows}
            rowKey={keyOf}
            label="Meldinger"
            onView={onView}
            onNearStart={loadOlder}
          >
            {drawRow}
          </VirtualList>
          <DayLabel view={view} rows={rows} />
          <OlderSpinner />
          <ToEndButton view={view} onPress={() => list.current?.scrollToEnd({ smooth: true })} />
        </>
      ) : (
        <Middle>{isLoading ? <Spinner /> : 'Ingen meldinger her ennå.'}</Middle>
      )}
    </div>
  )
})

const keyOf = (row: MessageListRow) => row.key

function Row({ row, isGroup }: { row: MessageListRow; isGroup: boolean }) {
  switch (row.type) {
    case 'message':
      return <MessageRow item={row} isGroup={isGroup} />
    case 'upload':
      return <PendingUploadBubble id={row.id} leading={row.leading} trailing={row.trailing} />
    case 'day':
      return <div className={styles.day}><span className={styles.pill}>{row.day}</span></div>
    case 'unread':
      return <div className={styles.unread}>Uleste meldinger</div>
    case 'system':
      return <div className={row.warn ? styles.warning : styles.notice}>{row.text}</div>
  }
}

/** Who writes in a secure direct conversation as far as anybody sees: its messages have no names. */
const namedAbove = (conversation: Conversation | undefined, me: string): string | undefined =>
  conversation?.kind === 'direct' && isSecureConversation(conversation)
    ? otherParticipant(conversation, me)?.member_email.toLowerCase()
    : undefined

/** A message of anybody else must not pass for one of theirs. */
const isByAnother = (row: MessageListRow, named: string) =>
  row.type === 'message' && !row.mine && !isPendingRow(row.row) && row.row.sender_email.toLowerCase() !== named

/** Stands over the list and takes no room in it: what is being read must not move. */
function OlderSpinner() {
  const isLoading = useChat(state => state.thread?.loadingOlder === true)
  return isLoading && <div className={styles.older}><Spinner label="Henter eldre meldinger" /></div>
}

const threadOf = ({ thread, pending }: ChatState) => ({
  messages: thread?.messages,
  loaded: thread?.loaded,
  hasMore: thread?.hasMore,
  readState: thread?.readState,
  pending,
})

function useRows(conversation: ConversationRef): MessageListRow[] {
  const { attachments, chat, secure: secureStore } = useStores()
  const me = useChat(state => state.me)
  const { messages = noItems, loaded, hasMore = false, readState = noItems, pending } = useEachFrame(chat, threadOf)
  // Opening marks the messages read, but the line above the new ones stays where it was.
  const [unreadFrom] = useState(() => {
    const row = findRow(chat.getState().conversations, conversation)
    return row?.unread_count ? (row.last_read_seq ?? 0) : null
  })
  const uploadsKey = useStore(attachments, state => sentPendingKey(state.items, conversation))
  const secure = useChat(state => isSecureConversation(findRow(state.conversations, conversation) ?? {}))
  const isDirect = useChat(state => findRow(state.conversations, conversation)?.kind === 'direct')
  const others = useChat(useShallow(state => othersIn(findRow(state.conversations, conversation)?.participants, state.me)))
  const eventsOf = (people: readonly string[]) => (state: SecureState) =>
    (secure ? people.flatMap(email => state.securityEventsFor(email)) : noItems)
  const events = useStore(secureStore, useShallow(eventsOf(isDirect ? others : noItems)))
  // My own devices read along everywhere, and so do all of a group.
  const eventsAnywhere = useStore(secureStore, useShallow(eventsOf(isDirect ? [me] : [...others, me])))
  const now = useToday()
  const [rowsOf] = useState(() => createRowModel(me))

  const readTo = readToByOthers(readState, me)
  return useMemo(
    () => rowsOf({
      conversation,
      messages,
      pending,
      uploads: notArrived(sentPendingAttachments(attachments.getState().items, conversation), messages),
      readTo,
      // The cache only has messages that were read already; where the new ones begin shows with the server's answer.
      unreadFrom: loaded ? unreadFrom : null,
      secure,
      events: [...events, ...eventsInTime(eventsAnywhere, { messages, hasMore })],
      now,
    }),
    // The key stands for the uploads: their progress is no reason to build the list again.
    // oxlint-disable-next-line react/exhaustive-deps
    [
      rowsOf, messages, hasMore, pending, conversation, uploadsKey, readTo, loaded, unreadFrom, secure, events,
      eventsAnywhere, now,
    ],
  )
}

const noItems: never[] = []

/** A file's message may come by the live stream before its upload has been answered. */
function notArrived(uploads: AttachmentItem[], messages: readonly Message[]): AttachmentItem[] {
  if (uploads.length === 0) return uploads
  const arrived = new Set(messages.slice(-50).map(message => message.client_token))
  return uploads.filter(item => !arrived.has(item.id))
}

const readToByOthers = (marks: readonly ReadMark[], me: string) =>
  marks.reduce((most, mark) => (mark.member_email === me ? most : Math.max(most, mark.last_read_seq)), 0)

/** For whom messages are encrypted beside me; in a conversation that everybody else has left, those who were there. */
function othersIn(participants: readonly Participant[] = [], me: string): string[] {
  const others = participants.filter(member => member.member_email !== me)
  const present = others.filter(member => !member.left_at)
  return (present.length > 0 ? present : others).map(member => member.member_email)
}

/** So few new messages show without going anywhere. */
const nearEnd = 6

/** Goes to the first unread message, once, before anything of the new ones is painted. */
function useLandAtUnread(list: RefObject<VirtualListHandle | null>, rows: readonly MessageListRow[]): void {
  const isDone = useRef(false)
  useLayoutEffect(() => {
    if (isDone.current) return
    const index = rows.findIndex(row => row.type === 'unread')
    if (index < 0) return
    isDone.current = true
    if (rows.length - 1 - index >= nearEnd) list.current?.scrollToRow('unread', { at: 0.4 })
  }, [list, rows])
}

/** What is sent from this window shows, however far up somebody is reading. */
function useGoingToOwn(list: RefObject<VirtualListHandle | null>, conversation: ConversationRef): void {
  const { attachments, chat } = useStores()
  useEffect(() => {
    let latest = new Date().toISOString()
    function look() {
      const texts = chat.getState().pending.filter(entry => entry.conversationId === conversation)
      const files = sentPendingAttachments(attachments.getState().items, conversation)
      const sentAt = [...texts.map(entry => entry.createdAt), ...files.map(item => item.sentAt!)]
      const newest = sentAt.reduce((last, at) => (at > last ? at : last), latest)
      if (newest === latest) return
      latest = newest
      list.current?.scrollToEnd({ smooth: true })
    }
    const stops = [
      chat.subscribe(({ pending }, before) => {
        if (pending !== before.pending) look()
      }),
      attachments.subscribe(look),
    ]
    return () => stops.forEach(stop => stop())
  }, [attachments, chat, conversation, list])
}

const highlightMs = 2500

/** Follows jumps to a message as soon as it is among the rows. */
function useJumps(
  list: RefObject<VirtualListHandle | null>,
  rows: readonly MessageListRow[],
  conversation: ConversationRef,
): void {
  const { composer, threadOverlays } = useStores()
  const jump = useStore(composer, state => (state.jump?.conversationId === conversation ? state.jump : null))
  useEffect(() => {
    if (!jump || !list.current?.scrollToRow(messageKey(jump.messageSeq), { smooth: true })) return
    composer.getState().clearJump()
    threadOverlays.getState().highlight(jump.messageSeq, highlightMs)
  }, [composer, threadOverlays, list, rows, jump])
}

/** Arrows go from message to message, so that each can be reached and answered without a mouse. */
function walk(event: KeyboardEvent<HTMLElement>): void {
  const step = event.key === 'ArrowUp' ? -1 : event.key === 'ArrowDown' ? 1 : 0
  const target = event.target as HTMLElement
  const at = target.matches(choice) ? target.parentElement! : target
  const isMessage = at.matches('[data-message]')
  if (!step || event.defaultPrevented || !(isMessage || at.matches('[role=region]'))) return
  const messages = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-message]')]
  const { bottom } = event.currentTarget.getBoundingClientRect()
  const next = isMessage
    ? messages[messages.indexOf(at) + step]
    : messages.findLast(message => message.getBoundingClientRect().bottom <= bottom)
  if (!next) return
  event.preventDefault()
  const box = next.querySelector<HTMLElement>(choice)
  ;(box ?? next).focus()
}

/** Stands in each message while some are being chosen. */
const choice = '[data-message] > [role=checkbox]'
