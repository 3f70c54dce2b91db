import { useMemo, useState } from 'react'
import type { MailMessage } from '../../../chat-core/api/mail.ts'
import { splitQuotedTail } from '../../../chat-core/mail/quotedTail.ts'
import { mailBodyText } from '../../../chat-core/mail/texts.ts'
import { Pressable, Text } from '../../kit/index.ts'
import { LinkifiedText } from '../../markdown/MarkupText.tsx'
import { useMailHtmlRenderer } from '../MailHtmlRenderer.tsx'
import styles from './thread.module.css'

/** What the sender wrote: as HTML where the host can draw it, else as text with the older mail folded away. */
export function MailMessageBody({ message }: { message: MailMessage }) {
  const render = useMailHtmlRenderer()
  const html = message.body_html?.trim()
  if (render && html) return render(html, message.subject ?? '')
  return <PlainBody message={message} />
}

function PlainBody({ message }: { message: MailMessage }) {
  const [showsQuote, setShowsQuote] = useState(false)
  const { main, quote } = useMemo(() => splitQuotedTail(mailBodyText(message)), [message])
  if (!main && !quote) return <Text tone="muted">(tom melding)</Text>
  return (
    <>
      {main && <div className={styles.text}><LinkifiedText text={main} /></div>}
      {quote && <QuoteToggle isShown={showsQuote} onPress={() => setShowsQuote(!showsQuote)} />}
      {quote && showsQuote && <div className={styles.quote}><LinkifiedText text={quote} /></div>}
    </>
  )
}

export function QuoteToggle({ isShown, onPress }: { isShown: boolean; onPress: () => void }) {
  return (
    <Pressable
      className={styles.dots}
      aria-label={isShown ? 'Skjul sitert tekst' : 'Vis sitert tekst'}
      aria-expanded={isShown}
      onPress={onPress}
    >
      ···
    </Pressable>
  )
}
