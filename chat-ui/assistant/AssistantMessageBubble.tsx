import { useMemo, useState } from 'react'
import type { AssistantMessage } from '../../chat-core/api/assistant.ts'
import { hasAnswerAttachments } from '../../chat-core/assistant/attachments.ts'
import { readableText } from '../../chat-core/assistant/content.ts'
import { CardButton } from '../cards/controls.tsx'
import { classes, Spinner, TextButton } from '../kit/index.ts'
import { MarkdownView } from '../markdown/MarkdownView.tsx'
import { renderProbe } from '../renderProbe.ts'
import { useStores } from '../stores.tsx'
import styles from './AssistantMessageBubble.module.css'
import { AssistantAnswerAttachments } from './AssistantAnswerAttachments.tsx'

export type AssistantMessageBubbleProps = {
  message: AssistantMessage
  isStreaming: boolean
  canRetry: boolean
  /** Its proposal is being made true. */
  applying: boolean
  pressing: string | null
}

export function AssistantMessageBubble({
  message, isStreaming, canRetry, applying, pressing,
}: AssistantMessageBubbleProps) {
  renderProbe('AssistantMessageBubble')
  const { assistant } = useStores()
  // Tokens leave these parts as they are.
  const { artifacts, blocks, cancelled, charts, images, operations, proposal, research, screens } = message
  const hasCards = useMemo(
    () => hasAnswerAttachments({ artifacts, blocks, cancelled, charts, images, operations, proposal, research, screens }),
    [artifacts, blocks, cancelled, charts, images, operations, proposal, research, screens],
  )
  const text = readableText(message.text)
  if (message.role === 'user') {
    return (
      <div className={styles.row}>
        <article className={classes(styles.bubble, styles.mine)} aria-label="Du"><LongText text={text} plain /></article>
      </div>
    )
  }
  const activity = isStreaming || !text ? readableText(message.activity?.at(-1)) : ''
  const error = readableText(message.error)
  return (
    <div className={styles.row}>
      <article className={classes(styles.bubble, hasCards && styles.wide, error && styles.failed)} aria-label="Nuvra">
        {activity && <div className={styles.activity}>{activity}</div>}
        {text ? <LongText text={text} /> : isStreaming && <Spinner label="Nuvra svarer" />}
        {hasCards && <AssistantAnswerAttachments message={message} applying={applying} pressing={pressing} />}
        {error && <p className={styles.error} role={message.changeFailed ? 'alert' : undefined}>{error}</p>}
        {canRetry && <CardButton title="Prøv igjen" onPress={() => void assistant.getState().retry()} />}
        {message.stopped && <div className={styles.end}>stoppet</div>}
        {!isStreaming && typeof message.ms === 'number' && (
          <div className={styles.duration}>{(message.ms / 1000).toFixed(1)} s</div>
        )}
      </article>
    </div>
  )
}

/** More than anybody reads in one go, and about as much as the window can draw without a pause. */
const pageLength = 40_000

function LongText({ text, plain }: { text: string; plain?: boolean }) {
  const [pages, setPages] = useState(1)
  const shown = text.slice(0, pages * pageLength)
  return (
    <>
      {plain ? shown : <MarkdownView text={shown} />}
      {shown.length < text.length && (
        <TextButton onPress={() => setPages(pages + 1)}>… Vis mer</TextButton>
      )}
    </>
  )
}
