/*
 * Shows a card with the unread messages in one sentence and, when some rooms are busy, an offer to
 * have them summarised. The summary is requested only when the button is pressed; until then the
 * sentence from the digest stands alone.
 */
import { busyRooms, unreadDigestText, type UnreadDigest, type UnreadRoom } from '../../chat-core/assistant/digest.ts'
import { ErrorLine, PillButton, Spinner, Text } from '../kit/index.ts'
import { MarkdownView } from '../markdown/MarkdownView.tsx'
import { useStores } from '../stores.tsx'
import styles from './AwaySummaryCard.module.css'
import { useSummary } from './useSummary.ts'

/** What is unread, in one sentence; the assistant tells more where much was said. */
export function AwaySummaryCard({ digest }: { digest: UnreadDigest }) {
  const busy = busyRooms(digest)
  return (
    <section className={styles.card} aria-label="Mens du var borte">
      <Text as="h2" size="label" tone="muted">Mens du var borte</Text>
      <Text as="p" weight="600">{unreadDigestText(digest)}</Text>
      {busy.length > 0 && <Summary key={busy.map(keyOf).join()} rooms={busy} />}
    </section>
  )
}

/**
 * The unread count is part of the key on purpose. When a busy room goes from 5 to 6 unread, the
 * joined key changes, the summary is mounted afresh and the text about the older state disappears.
 */
const keyOf = ({ conversation, unread }: UnreadRoom) => `${conversation.conversation_id} ${unread}`

/**
 * The button stays for another try once there is a text or an error, and gives way to the spinner
 * while a request runs. An error takes precedence over a text in choosing its label.
 */
function Summary({ rooms }: { rooms: readonly UnreadRoom[] }) {
  const { catchUp } = useStores()
  const { text, error, busy, start } = useSummary(options =>
    catchUp.conversations(rooms.map(room => room.conversation), options))
  // Used only for the spoken label before the first summary: one room gives 'samtalen', three give
  // '3 samtaler'.
  const about = rooms.length === 1 ? 'samtalen' : `${rooms.length} samtaler`
  return (
    <>
      {text && <MarkdownView text={text} />}
      <ErrorLine text={error} />
      {busy ? <Spinner label="Nuvra oppsummerer" /> : (
        <PillButton
          small
          icon="nuvra"
          label={error ? 'Prøv igjen' : text ? 'På nytt' : 'Oppsummer'}
          accessibilityLabel={text || error ? 'Oppsummer på nytt' : `Oppsummer de uleste i ${about}`}
          onPress={() => void start()}
        />
      )}
    </>
  )
}
