import { LiveText } from '../kit/index.ts'
import styles from './credit.module.css'

/** What was done last, if anything. */
export function Receipt({ text = '' }: { text?: string }) {
  return (
    <>
      <LiveText hidden text={text} />
      {text && <p className={styles.receipt} aria-hidden>✓ {text}</p>}
    </>
  )
}
