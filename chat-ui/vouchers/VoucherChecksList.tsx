import type { VoucherCheck } from '../../chat-core/api/vouchers.ts'
import { checkLook } from '../../chat-core/vouchers/texts.ts'
import { classes, Text } from '../kit/index.ts'
import styles from './card.module.css'
import { toneClass } from './pieces.tsx'

export function VoucherChecksList({ checks, error }: { checks: readonly VoucherCheck[]; error: string | null }) {
  if (error) return <Text as="p" role="alert" tone="danger">{error}</Text>
  if (checks.length === 0) return <Text as="p" tone="muted">Ingen kontroller er kjørt for dette bilaget.</Text>
  return <ul className={styles.lines}>{checks.map((check, index) => <Check key={check.id || index} check={check} />)}</ul>
}

function Check({ check }: { check: VoucherCheck }) {
  const { blocks_approval, detail, outcome, suggestion, title } = check
  const { glyph, tone } = checkLook(check)
  return (
    <li className={classes(styles.check, toneClass(tone), outcome !== 'ok' && styles.toned)}>
      <span className={styles.glyph}>{glyph}</span>
      <div className={styles.words}>
        <Text as="p" weight="600">
          {title}
          {blocks_approval && <span className={styles.stops}>{'  · stopper godkjenning'}</span>}
        </Text>
        {detail && <Text as="p" size="secondary" tone="muted">{detail}</Text>}
        {suggestion && <Text as="p" size="secondary">→ {suggestion}</Text>}
      </div>
    </li>
  )
}
