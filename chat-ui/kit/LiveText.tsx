import type { ReactNode } from 'react'
import styles from './LiveText.module.css'

/**
 * A text that is read out whenever it changes. Leave it in the page while it is empty: a screen reader only
 * follows an element that it already knows.
 */
export function LiveText({ text, urgent, hidden }: { text: string; urgent?: boolean; hidden?: boolean }) {
  return (
    <span role={urgent ? 'alert' : 'status'} className={hidden ? styles.hidden : undefined}>
      {text}
    </span>
  )
}

/** For people who hear the page, in place of what others see. It isn't copied along with a selection. */
export const HiddenText = ({ children }: { children: ReactNode }) => <span className={styles.hidden}>{children}</span>
