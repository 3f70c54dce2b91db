/*
 * Shows the Slack conversation that the store has open, laid over the rest, with a way back.
 * Conversation, messages, loading and error are read from the store separately, and this view
 * fetches nothing itself. Each message becomes a row with its author, text, file names and a line
 * of details.
 */
import type { SlackMessage } from '../../chat-core/api/slack.ts'
import { slackTimeText, slackTitle } from '../../chat-core/slack/texts.ts'
import { BackHeader, classes, EmptyText, ErrorLine, Over, VirtualList } from '../kit/index.ts'
import { LinkifiedText } from '../markdown/MarkupText.tsx'
import { renderProbe } from '../renderProbe.ts'
import { useSlack, useStores } from '../stores.tsx'
import styles from './slack.module.css'

export function SlackConversationView() {
  const { slack } = useStores()
  const openId = useSlack(state => state.openId)
  // Undefined when the open id isn't among the listed conversations; the title then falls back to
  // `Slack`.
  const conversation = useSlack(state => state.conversations.find(({ id }) => id === state.openId))
  const messages = useSlack(state => state.messages)
  const isLoading = useSlack(state => state.messagesLoading)
  const error = useSlack(state => state.messagesError)
  const { close } = slack.getState()
  // Messages already there stay visible during loading and beside an error. The empty text is left
  // out when loading failed, so a failure doesn't read as an empty conversation. The key gives
  // each conversation a list of its own.
  return (
    <Over onClose={close}>
      <BackHeader title={conversation ? slackTitle(conversation) : 'Slack'} onBack={close} />
      <ErrorLine inset text={error} />
      {messages.length > 0
        ? <VirtualList key={openId} rows={messages} rowKey={idOf} label="Meldinger" className={styles.messages}>{drawMessage}</VirtualList>
        : (isLoading || !error) && <EmptyText loading={isLoading} text="Ingen meldinger her." />}
    </Over>
  )
}

/**
 * Both functions stand outside the component, so the list gets the same ones at every render.
 */
const idOf = ({ id }: SlackMessage) => id
const drawMessage = (message: SlackMessage) => <SlackMessageRow message={message} />

function SlackMessageRow({ message }: { message: SlackMessage }) {
  renderProbe('SlackMessageRow')
  const { author, edited, is_me: isMine, reply_count: replies, sent_at: sentAt, text } = message
  const files = message.files ?? []
  // Parts that don't apply are false and are filtered out before joining: an edited message with 3
  // replies ends in `endret · 3 svar i tråd`.
  const about = [slackTimeText(sentAt), edited && 'endret', (replies ?? 0) > 0 && `${replies} svar i tråd`]
  // The placeholder for an empty message appears only when there are no files either.
  return (
    <article className={classes(styles.message, isMine && styles.mine)}>
      {!isMine && <div className={styles.author}>{author || 'Ukjent'}</div>}
      {(text || files.length === 0) && <p className={styles.text}>{text ? <LinkifiedText text={text} /> : '(tom melding)'}</p>}
      {files.map(({ name }, index) => <p key={index} className={styles.text}>📎 {name}</p>)}
      <footer className={styles.about}>{about.filter(Boolean).join(' · ')}</footer>
    </article>
  )
}
