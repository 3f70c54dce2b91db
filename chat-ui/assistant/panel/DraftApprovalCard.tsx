import type { VoiceDraft } from '../../../chat-core/api/voice.ts'
import { PillButton, PrimaryPillButton } from '../../kit/index.ts'
import { useStores } from '../../stores.tsx'
import styles from './panel.module.css'

/** A message that Nuvra has written. It goes out after the person's yes alone. */
export function DraftApprovalCard({ draft, sending }: { draft: VoiceDraft; sending: boolean }) {
  const { voice } = useStores()
  const { body, company, recipient } = draft
  return (
    <section className={styles.draft} aria-label="Svar til godkjenning">
      <h3 className={styles.eyebrow}>SVAR TIL GODKJENNING</h3>
      <p className={styles.recipient}>{company && company !== 'direct' ? `${recipient} · ${company}` : recipient}</p>
      <p className={styles.body}>{body}</p>
      <p className={styles.hint}>Si «send», eller trykk Send.</p>
      <div className={styles.answer}>
        <PillButton
          label="Forkast"
          accessibilityLabel="Forkast utkastet"
          disabled={sending}
          onPress={voice.getState().discard}
        />
        <PrimaryPillButton
          label={sending ? 'Sender …' : 'Send'}
          aria-label={`Send til ${recipient}`}
          data-costly
          disabled={sending}
          onPress={() => void voice.getState().confirm()}
        />
      </div>
    </section>
  )
}
