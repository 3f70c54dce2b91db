/*
 * Shows the open conversation: header, messages, and a footer with the error and the composer.
 * Messages go from the assistant store through `useEachFrame` and `threadOf` to `createRows`,
 * which makes a row for each and reuses unchanged ones, and then to the virtual list. Header and
 * footer read the store directly. The conversation is renewed when the app becomes active and on
 * reload, or opened again if its history failed to load.
 */
import { useCallback, useEffect, useMemo, useRef, useState, type ReactNode, type RefObject } from 'react'
import type { AssistantMessage } from '../../chat-core/api/assistant.ts'
import type { AssistantState } from '../../chat-core/assistant/state.ts'
import { useEachFrame } from '../eachFrame.ts'
import {
  BackHeader, ErrorLine, IconTile, LiveText, Middle, Over, PillButton, ScrollArea, Spinner, useFocusKept, VirtualList,
} from '../kit/index.ts'
import { useAppActive } from '../shell/activity.ts'
import { useRecovery, useReload } from '../shell/reload.ts'
import { useAssistant, useStores } from '../stores.tsx'
import styles from './assistant.module.css'
import { AssistantMessageBubble } from './AssistantMessageBubble.tsx'
import { Introduction, introduction } from './Introduction.tsx'
import { useWholeAnswer } from './wholeAnswer.ts'

/** The open conversation with the assistant. */
export function AssistantConversationView({ composer }: { composer: ReactNode }) {
  const { assistant } = useStores()
  const error = useAssistant(state => state.error)
  const history = useAssistant(state => state.history)
  const id = useAssistant(state => state.active?.id)
  const screen = useRef<HTMLElement>(null)
  // Does nothing without an open conversation. Recovery, reload and the retry in the footer share
  // it, so a failed history is fetched the same way from all three.
  const openAgain = () => id !== undefined && assistant.getState().open(id)
  useRecovery(() => history === 'failed', openAgain)
  useReload(() => (history === 'failed' ? openAgain() : assistant.getState().renew()))
  const isActive = useAppActive()
  // Runs on mount as well, if the app is active then, and once more each time it becomes active
  // again.
  useEffect(() => {
    if (isActive) void assistant.getState().renew()
  }, [assistant, isActive])
  return (
    <Over
      ref={screen}
      className={styles.over}
      aria-label="Samtale med Nuvra"
      onClose={() => assistant.getState().close()}
    >
      <Header />
      <Messages screen={screen} />
      <footer className={styles.foot}>
        <ErrorLine text={error} onRetry={history === 'failed' ? () => void openAgain() : undefined} />
        {composer}
      </footer>
    </Over>
  )
}

/**
 * The subtitle tells the most pressing thing first: writing, then who shared the conversation,
 * then the standing name. A shared conversation therefore shows its sharer again once the answer
 * has ended.
 */
function Header() {
  const { assistant } = useStores()
  const title = useAssistant(state => state.active?.title)
  const sharedBy = useAssistant(state => state.active?.sharedBy)
  const isStreaming = useAssistant(state => state.streaming)
  return (
    <BackHeader
      title={title || 'Nuvra'}
      subtitle={isStreaming ? 'skriver…' : sharedBy ? `delt av ${sharedBy}` : 'Zelto-assistenten'}
      badge={<IconTile round icon="nuvra" size={34} iconSize={18} />}
      onBack={() => assistant.getState().close()}
      right={isStreaming && <PillButton label="Stopp" onPress={() => assistant.getState().stop()} />}
    />
  )
}

/**
 * Picks only what the rows depend on. Its result is a new object each time, so what is built from
 * it must compare the fields and not the object.
 */
const threadOf = ({ active, applyingId, history, pressingOperation, streaming }: AssistantState) => ({
  messages: active?.messages ?? noMessages,
  isReadOnly: active?.readOnly === true,
  applyingId,
  history,
  pressingOperation,
  streaming,
})
/**
 * One constant array, because the memo of the rows compares `messages` by identity; a new empty
 * array each time would make them anew.
 */
const noMessages: readonly AssistantMessage[] = []

/** An answer comes faster than anybody reads, so it is drawn once a frame. */
function Messages({ screen }: { screen: RefObject<HTMLElement | null> }) {
  const { assistant } = useStores()
  // "Stopp" and "Prøv igjen" go with the press.
  useFocusKept(screen)
  const { history, messages, streaming, ...thread } = useEachFrame(assistant, threadOf)
  // A boolean, so typing redraws this only when the draft becomes empty or stops being so. Spaces
  // alone don't count as a draft.
  const hasDraft = useAssistant(state => state.draft.trim() !== '')
  // React calls `createRows` once and keeps the function it returns, so the remembered rows last
  // as long as this view.
  const [rowsOf] = useState(createRows)
  const rows = useMemo(
    () => rowsOf(messages, { ...thread, streaming }),
    // oxlint-disable-next-line react/exhaustive-deps -- The fields of `thread`, which is made anew each time.
    [rowsOf, messages, streaming, thread.isReadOnly, thread.applyingId, thread.pressingOperation],
  )
  // Kept the same between renders, so the list doesn't get a new drawing function with every frame
  // of an answer.
  const draw = useCallback((row: Row) => <AssistantMessageBubble {...row} />, [])
  // Called before the early returns below, as hooks must run in the same order on each render.
  const heard = useWholeAnswer(messages, streaming)
  if (history === 'coming') return <Middle><Spinner size={28} label="Henter samtalen" /></Middle>
  // The introduction waits for `history` to be 'here'. After a failed load the space stays empty,
  // and the footer has the error and the retry.
  if (rows.length === 0) {
    const text = hasDraft
      ? 'Se gjennom meldingen nedenfor. Du kan redigere den før du sender til Nuvra.'
      : introduction
    return (
      <ScrollArea className={styles.scroller}>
        <div className={styles.first}>{history === 'here' && <Introduction text={text} />}</div>
      </ScrollArea>
    )
  }
  return (
    <>
      <LiveText hidden text={heard} />
      <VirtualList rows={rows} rowKey={keyOf} label="Meldinger" className={styles.messages}>{draw}</VirtualList>
    </>
  )
}

/**
 * `createRows` compares these fields by identity. A field that is made anew each time, such as a
 * function or an object literal, would make every row count as changed.
 */
export type Row = {
  key: string
  message: AssistantMessage
  isStreaming: boolean
  canRetry: boolean
  applying: boolean
  pressing: string | null
}
const keyOf = (row: Row) => row.key

type Thread = { isReadOnly: boolean; applyingId: string | null; pressingOperation: string | null; streaming: boolean }

/** Rows keep their objects while nothing in them changed: only those that did are drawn. */
function createRows() {
  let last: Row[] = []
  return (messages: readonly AssistantMessage[], thread: Thread): Row[] => {
    const { applyingId, isReadOnly, pressingOperation, streaming } = thread
    // Keys must differ within the list. Ids "a", "b", "a" give the keys "a", "b" and "a 2", the
    // repeated one with its position added.
    const keys = new Set<string>()
    // Inside the callback `last` is still the previous list, since the assignment happens after
    // `map` is done. The comparison below relies on that.
    last = messages.map((message, index) => {
      const isLast = index === messages.length - 1
      // What was asked on another device may come in between. Stored messages may have any id, also the same.
      const key = keys.has(message.id) ? `${message.id} ${index}` : String(message.id)
      keys.add(key)
      // Only the last message can stream or be retried, and retrying also needs an error, an ended
      // stream and a conversation that isn't read-only. The null check on `applyingId` keeps a
      // stored message whose id is null from counting as being applied. `pressing` is passed on
      // only to messages with operations, so a press leaves the other rows unchanged.
      const row: Row = {
        key,
        message,
        isStreaming: isLast && streaming,
        canRetry: isLast && !streaming && !isReadOnly && Boolean(message.error) && !message.changeFailed,
        applying: applyingId !== null && applyingId === message.id,
        pressing: message.operations ? pressingOperation : null,
      }
      // Compared with the row at the same position. During streaming just the last message is
      // replaced, so the earlier rows keep their objects; a message put in between shifts the ones
      // after it, and those get new rows. A message changed in place would go unnoticed, so a
      // change needs a new message object.
      const before = last[index]
      const isSame = before && (Object.keys(row) as (keyof Row)[]).every(name => row[name] === before[name])
      return isSame ? before : row
    })
    return last
  }
}
