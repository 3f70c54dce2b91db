import type { ReactNode } from 'react'
import styles from './DialogBody.module.css'
import { compactSheetContext } from './Sheet.tsx'

/** The parts of a long dialog, with rows that take little room and stand in line with its texts. */
export function DialogBody({ children }: { children: ReactNode }) {
  return <compactSheetContext.Provider value><div className={styles.body}>{children}</div></compactSheetContext.Provider>
}
