import { memo, type ReactNode } from 'react'
import { useStore } from 'zustand'
import type { Message, PendingMessage } from '../../../chat-core/api/types.ts'
import { presentationOfFencedBody } from '../../../chat-core/cards/fences.ts'
import { isPendingRow } from '../../../chat-core/chat/merging.ts'
import { hasPadlock } from '../../../chat-core/secure/conversations.ts'
import { formatClock } from '../../../chat-core/text/dates.ts'
import { linkInMessage, splitCodeFences } from '../../../chat-core/text/markup.ts'
import { displayNameFromEmail } from '../../../chat-core/text/names.ts'
import { answeredText, missingText } from '../../../chat-core/text/quoting.ts'
import { translationOf } from '../../../chat-core/translation/translations.ts'
import { Icon, type IconName } from '../../icons/index.ts'
import { classes, HiddenText, Pressable, Text } from '../../kit/index.ts'
import { MarkupText } from '../../markdown/MarkupText.tsx'
import { nameOf, usePeople } from '../../people/names.ts'
import { useChat, useStores } from '../../stores.tsx'
import { hashNameToIndex, useTheme } from '../../theme/index.ts'
import { AttachmentList } from '../attachments/AttachmentList.tsx'
import type { MessageRow } from '../messageRows.ts'
import { renderProbe } from '../../renderProbe.ts'
import { faceOf, fenceFaceOf } from './faces.tsx'
import styles from './MessageBubble.module.css'
import { NotSent } from './NotSent.tsx'
import { RatingChips } from './RatingChips.tsx'
import { ReactionChips } from './ReactionChips.tsx'
import { bubbleClasses } from './shape.ts'
import { TranslationNote } from './TranslationNote.tsx'

type MessageBubbleProps = { item: MessageRow; isGroup: boolean; isHighlighted: boolean }

export const MessageBubble = memo(function MessageBubble({ item, isGroup, isHighlighted }: MessageBubbleProps) {
  renderProbe('MessageBubble')
  const { row } = item
  return isPendingRow(row)
    ? <PendingBubble item={item} entry={row} />
    : <SentBubble item={item} message={row} isGroup={isGroup} isHighlighted={isHighlighted} />
})

function SentBubble({ item, message, isGroup, isHighlighted }: MessageBubbleProps & { message: Message }) {
  const { preferences: preferencesStore, translations } = useStores()
  const preferences = useStore(preferencesStore, state => state.composer)
  const onDemand = useStore(translations, state => translationOf(message, state).translation)
  const showsOriginal = useStore(translations, state => translationOf(message, state).showingOriginal)
  const baseUrl = useChat(state => state.session?.baseUrl ?? '')
  const { mine, quoted, seen } = item
  const gone = missingText(message)

  const text = onDemand && !showsOriginal ? onDemand.body : message.body
  const face = gone
    ? { text: '', view: null }
    : faceOf({ message, text, link: linkInMessage(text), mine, baseUrl, preferences })
  const words = wordsOf(face.text, baseUrl)
  const isTranslated = !message.deleted && (onDemand !== null || Boolean(message.translation))
  const isPlain = !gone && words.isPlain && !face.view && !isTranslated
  const meta = (
    <Meta isBeside={isPlain} time={message.created_at} mark={mine && !message.deleted && <SentMark seen={seen} />}>
      {message.edited_at && !message.deleted && 'endret'}
      {mine && message.nuvra?.['suggested'] === true && <Icon name="nuvra" size={10} />}
      {hasPadlock(message) && <Icon name="lock" size={10} />}
    </Meta>
  )
  return (
    <>
      <div
        className={classes(
          bubbleClasses(item),
          (face.wide || words.isWide) && styles.wide,
          isHighlighted && styles.highlighted,
        )}
      >
        <SenderName email={message.sender_email} mine={mine} isShown={isGroup && !mine && item.leading} />
        {message.forwarded_from && <Forwarded from={message.forwarded_from} />}
        {quoted && <Quote message={quoted} />}
        {!message.deleted && <AttachmentList message={message} mine={mine} />}
        {gone && <div className={styles.gone}>{gone}</div>}
        {words.draw(isPlain && meta)}
        {isTranslated && (
          <TranslationNote message={message} mine={mine} showsOriginal={showsOriginal} />
        )}
        {/* A report that was typed stands alone. */}
        {face.view && !words.isWide && <div className={styles.face}>{face.view}</div>}
        {!isPlain && meta}
      </div>
      <ReactionChips message={message} />
      <RatingChips message={message} />
    </>
  )
}

function PendingBubble({ item, entry }: { item: MessageRow; entry: PendingMessage }) {
  const { chat } = useStores()
  const baseUrl = useChat(state => state.session?.baseUrl ?? '')
  const words = wordsOf(entry.body, baseUrl)
  const meta = (
    <Meta isBeside={words.isPlain} time={entry.createdAt} mark={!entry.failed && <Mark icon="clock" text="Venter" />} />
  )
  return (
    <>
      <div
        className={classes(
          bubbleClasses(item),
          words.isWide && styles.wide,
          entry.failed ? styles.failed : styles.waiting,
        )}
      >
        <HiddenText>Du: </HiddenText>
        {item.quoted && <Quote message={item.quoted} />}
        {words.draw(words.isPlain && meta)}
        {!words.isPlain && meta}
      </div>
      {entry.failed && (
        <NotSent
          name="meldingen"
          onRetry={() => void chat.getState().retry(entry.clientToken)}
          onRemove={() => chat.getState().discard(entry.clientToken)}
        />
      )}
    </>
  )
}

/** Thousands of them in one message would take the page seconds. */
const mostBlocks = 40

/** A text as its blocks of words and code. `draw` puts what it is given beside the end of the last line. */
function wordsOf(text: string, baseUrl: string) {
  const parts = splitCodeFences(text, mostBlocks)
  return {
    isPlain: parts.length === 1 && parts[0]!.kind === 'text',
    isWide: presentationOfFencedBody(parts, baseUrl) !== null,
    draw: (beside: ReactNode) =>
      parts.map((part, index) =>
        part.kind === 'code' ? (
          <div key={index} className={styles.code}>{fenceFaceOf(part, baseUrl)}</div>
        ) : (
          <div key={index} className={styles.text}>
            <MarkupText text={part.text} />
            {beside}
          </div>
        ),
      ),
  }
}

type MetaProps = { isBeside: boolean; time: string; mark: ReactNode; children?: ReactNode }

/** When it was written and what became of it. Stands `beside` the last words where there is room, else below all. */
function Meta({ isBeside, time, mark, children }: MetaProps) {
  return (
    <span className={classes(styles.meta, isBeside && styles.beside)}>
      {children}
      <time dateTime={time}>{formatClock(time)}</time>
      {mark}
    </span>
  )
}

const SentMark = ({ seen }: { seen: boolean }) => (
  <span className={classes(seen && styles.seen)}>
    {seen ? <Mark icon="check-double" text="Lest" /> : <Mark icon="check" text="Sendt" />}
  </span>
)

const Mark = ({ icon, text }: { icon: IconName; text: string }) => (
  <>
    <HiddenText>{text}</HiddenText>
    <Icon name={icon} size={13} />
  </>
)

/** Whoever sees the page knows it from the side, and in a group from the first message of several. */
function SenderName({ email, mine, isShown }: { email: string; mine: boolean; isShown: boolean }) {
  const people = usePeople()
  const { senderInk } = useTheme()
  if (!isShown) return <HiddenText>{mine ? 'Du' : nameOf(people, email)}: </HiddenText>
  const color = senderInk[hashNameToIndex(email.toLowerCase(), senderInk.length)]
  return <Text as="div" lines={1} weight="600" size="secondary" style={{ color }}><bdi>{nameOf(people, email)}</bdi></Text>
}

function Forwarded({ from }: { from: NonNullable<Message['forwarded_from']> }) {
  const name = from.sender_name || displayNameFromEmail(from.sender_email ?? '')
  return <div className={styles.forwarded}>↪ Videresendt fra <bdi>{name}</bdi></div>
}

function Quote({ message }: { message: Message }) {
  const { chat, messageActions } = useStores()
  const people = usePeople()
  const jump = () => {
    const { activeId } = chat.getState()
    if (activeId) void messageActions.jumpToMessage(activeId, message.message_seq)
  }
  return (
    <Pressable className={styles.quote} aria-label="Gå til meldingen det svares på" onPress={jump}>
      <Text as="div" lines={1} size="meta" weight="600"><bdi>{nameOf(people, message.sender_email)}</bdi></Text>
      <Text as="div" lines={1} size="meta" tone="muted">
        {answeredText(message)}
      </Text>
    </Pressable>
  )
}
