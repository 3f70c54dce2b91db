/*
 * Puts the title bar of the section above the mail screen, which gets no brand here.
 */
import { SectionTitleBar } from '../shell/TopBar.tsx'
import styles from './mail.module.css'
import { MailScreen } from './MailScreen.tsx'

/** The section "Arbeid". */
export function InboxScreen() {
  return (
    <div className={styles.section}>
      <SectionTitleBar title="Arbeid" />
      <MailScreen />
    </div>
  )
}
