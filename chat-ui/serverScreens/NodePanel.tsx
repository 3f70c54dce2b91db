/*
 * Frames its children as a section of a screen, without a heading when `title` is missing or
 * empty.
 */
import type { ReactNode } from 'react'
import styles from './nodes.module.css'

export function NodePanel({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <section className={styles.panel}>
      {title && <h3 className={styles.panelTitle}>{title}</h3>}
      {children}
    </section>
  )
}
