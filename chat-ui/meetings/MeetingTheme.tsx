import type { ReactNode } from 'react'
import { ThemeProvider } from '../theme/index.ts'
import styles from './MeetingTheme.module.css'

/** Meetings are always dark, whatever the app's theme: pictures look best there. */
export function MeetingTheme({ children }: { children: ReactNode }) {
  return (
    <ThemeProvider force="dark">
      <div className={styles.surface}>{children}</div>
    </ThemeProvider>
  )
}
