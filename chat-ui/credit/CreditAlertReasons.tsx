import type { CreditAlert } from '../../chat-core/credit/alerts.ts'
import { isRuleAlert } from '../../chat-core/credit/customers.ts'
import { CardBullets, CardEyebrow, CardNote } from '../cards/pieces.tsx'
import { useBegun } from '../cards/useBegun.ts'
import { CardToggle } from './CardToggle.tsx'
import styles from './credit.module.css'

/** Why an alert was sent, as things stood then. */
export function CreditAlertReasons({ alert }: { alert: CreditAlert }) {
  const [isOpen, setIsOpen] = useBegun('reasons', false)
  const { caveat, evidence, paragraphs } = alert
  const words = isRuleAlert(alert) ? paragraphs.filter(text => !text.startsWith('Regel:')) : paragraphs
  return (
    <div className={styles.stack}>
      <CardToggle
        isOpen={isOpen}
        title={isOpen ? 'Skjul hvorfor varselet kom' : 'Hvorfor kom varselet?'}
        label={isOpen ? 'Skjul hvorfor varselet kom' : 'Vis hvorfor varselet kom'}
        hint={evidence.length > 0 && `${evidence.length} punkter`}
        onPress={() => setIsOpen(!isOpen)}
      />
      {isOpen && (
        <>
          <CardEyebrow text="Grunnlag da varselet ble sendt" />
          {words.map((text, index) => <p key={index} className={styles.text}>{text}</p>)}
          <CardBullets items={evidence} />
          {caveat && <CardNote tone="warn" text={caveat} />}
        </>
      )}
    </div>
  )
}
