import type { ReactNode } from 'react'
import { compactSheetContext } from '../kit/index.ts'
import styles from './dialogs.module.css'

/** The parts of a long dialog, with rows that take little room and stand in line with its texts. */
export function DialogBody({ children }: { children: ReactNode }) {
  return <compactSheetContext.Provider value><div className={styles.body}>{children}</div></compactSheetContext.Provider>
}
