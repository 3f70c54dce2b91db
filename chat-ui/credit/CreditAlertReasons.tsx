/*
 * Folds out the grounds an alert was sent on: its paragraphs, evidence and caveat. They are read
 * from the alert itself and not from live figures, so they don't change when the customer's status
 * does. It starts closed, with the number of evidence points as a hint when there are some.
 */
import type { CreditAlert } from '../../chat-core/credit/alerts.ts'
import { isRuleAlert } from '../../chat-core/credit/customers.ts'
import { CardBullets, CardEyebrow, CardNote } from '../cards/pieces.tsx'
import { useBegun } from '../cards/useBegun.ts'
import { Column, Text } from '../kit/index.ts'
import { CardToggle } from './CardToggle.tsx'

/** Why an alert was sent, as things stood then. */
export function CreditAlertReasons({ alert }: { alert: CreditAlert }) {
  const [isOpen, setIsOpen] = useBegun('reasons', false)
  const { caveat, evidence, paragraphs } = alert
  // Only a rule alert loses its paragraphs that begin with 'Regel:'. The test is exact, so
  // 'regel:' or a space in front would stay.
  const words = isRuleAlert(alert) ? paragraphs.filter(text => !text.startsWith('Regel:')) : paragraphs
  return (
    <Column gap={10}>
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
          {words.map((text, index) => <Text as="p" size="secondary" key={index}>{text}</Text>)}
          <CardBullets items={evidence} />
          {caveat && <CardNote tone="warn" text={caveat} />}
        </>
      )}
    </Column>
  )
}
