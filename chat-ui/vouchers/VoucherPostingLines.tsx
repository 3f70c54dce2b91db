import type { VoucherCard, VoucherLine } from '../../chat-core/api/vouchers.ts'
import { formatVoucherAmount, sourceTone } from '../../chat-core/vouchers/texts.ts'
import { classes, Row, Text } from '../kit/index.ts'
import styles from './card.module.css'
import { toneClass, VoucherPill } from './pieces.tsx'

export function VoucherPostingLines({ card: { balance, lines } }: { card: VoucherCard }) {
  const isBalanced = balance?.balanced === true
  return (
    <section aria-label="Kontering">
      {lines?.length
        ? <ol className={styles.lines}>{lines.map((line, index) => <PostingLine key={line.line_id || index} line={line} />)}</ol>
        : <Text as="p" tone="muted">Bilaget har ingen linjer.</Text>}
      {balance && (
        <div className={classes(styles.balance, toneClass(isBalanced ? 'green' : 'red'))} aria-live="polite">
          <span>Debet {formatVoucherAmount(balance.debit)}</span>
          <span>Kredit {formatVoucherAmount(balance.credit)}</span>
          <strong>{isBalanced ? '✓ I balanse' : `Differanse ${formatVoucherAmount(balance.difference)}`}</strong>
        </div>
      )}
      {balance?.rounding?.note && <Text as="p" size="meta" tone="muted">{balance.rounding.note}</Text>}
    </section>
  )
}

function PostingLine({ line }: { line: VoucherLine }) {
  const { account_name, account_no, amount, line_no, side, source, suggestion, text, vat_code, vat_code_name } = line
  const vat = vat_code && ['mva', vat_code, vat_code_name].filter(Boolean).join(' ')
  const proposed = !account_no && suggestion?.account_no
    ? [suggestion.account_no, suggestion.account_name].filter(Boolean).join(' ')
    : null
  return (
    <li className={styles.posting}>
      <Text size="meta" tone="muted" className={styles.number}>{line_no}</Text>
      <div className={styles.words}>
        <Row gap={10}>
          {account_no
            ? <Text weight="600" className={styles.grow}>{[account_no, account_name].filter(Boolean).join(' ')}</Text>
            : <Text weight="600" className={classes(styles.grow, styles.late)}>Mangler konto</Text>}
          <span className={styles.figure}>{side === 'credit' && '−'}{formatVoucherAmount(amount)}</span>
        </Row>
        <Text as="p" size="secondary" tone="muted">{[vat, text].filter(Boolean).join(' · ')}</Text>
        <div className={styles.source}>
          {source?.label && <VoucherPill label={source.label} tone={sourceTone(source.kind)} />}
          {proposed && (
            <Text size="meta" tone="muted">
              Forslag: {proposed}{suggestion?.source?.label && ` (${suggestion.source.label})`} · rett på web
            </Text>
          )}
        </div>
      </div>
    </li>
  )
}
