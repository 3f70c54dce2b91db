import type { BankNotice } from '../../chat-core/bank/bankStore.ts'
import { bankConnectionState, bankConnectionTexts } from '../../chat-core/bank/formats.ts'
import { classes, ErrorLine } from '../kit/index.ts'
import { useBank, useStores } from '../stores.tsx'
import styles from './bank.module.css'

export function BankNoticeBanner({ text, tone }: BankNotice) {
  return <p className={classes(styles.banner, tone === 'error' && styles.badBanner)}>{text}</p>
}

/** Stands above every view: whether the bank still tells the company anything, and what went wrong. */
export function BankConnectionNote() {
  const { bank } = useStores()
  // Until the bank has answered, nobody knows.
  const connection = useBank(({ summary }) => summary && bankConnectionState(summary))
  const error = useBank(state => state.error)
  const text = connection && bankConnectionTexts[connection]
  return (
    <>
      {text && <BankNoticeBanner text={text} tone={connection === 'unconfigured' ? 'error' : 'info'} />}
      <ErrorLine inset text={error} onRetry={() => void bank.getState().refresh()} />
    </>
  )
}
