import { useState } from 'react'
import type { Message } from '../../../chat-core/api/types.ts'
import { PillButton, PrimaryPillButton, Sheet, Text, TextArea } from '../../kit/index.ts'
import { useStores } from '../../stores.tsx'
import styles from './sheets.module.css'

/** Asks what was wrong with the assistant's answer. */
export function AnswerFeedbackSheet({ message, onClose }: { message: Message; onClose: () => void }) {
  const { reactions } = useStores()
  const [comment, setComment] = useState('')
  const send = () => {
    void reactions.rateAssistantReply(message.message_seq, -1, comment.trim())
    onClose()
  }
  return (
    <Sheet dialog role="dialog" title="Hva ble feil?" onClose={onClose}>
      <Text as="p" tone="muted" size="secondary">
        Si hva Nuvra burde ha svart. Det du skriver leses av dem som lærer henne opp — ikke av kunden.
      </Text>
      <TextArea
        className={styles.comment}
        aria-label="Hva ble feil"
        placeholder="F.eks. «Pakken var levert, ikke på vei»"
        rows={3}
        autoFocus
        value={comment}
        onChange={setComment}
      />
      <div className={styles.buttons}>
        <PillButton label="Avbryt" onPress={onClose} />
        <PrimaryPillButton label="Send" aria-label="Send tilbakemeldingen" onPress={send} />
      </div>
    </Sheet>
  )
}
