import { useLayoutEffect, useRef, type ReactNode } from 'react'
import { EmptyText, IconButton, ScrollArea, Text, useFocusInside, useKeys } from '../kit/index.ts'
import styles from './Panel.module.css'

/** What stands beside the pictures, or under them in a narrow window. */
export function Panel({ title, closeLabel, onClose, action, footer, children }: {
  title: string
  closeLabel: string
  onClose: () => void
  action?: ReactNode
  footer?: string
  children: ReactNode
}) {
  const panel = useRef<HTMLElement>(null)
  useFocusInside(panel)
  useKeys({ Escape: onClose })
  return (
    <section ref={panel} className={styles.panel} aria-label={title} tabIndex={-1}>
      <header className={styles.header}>
        <Text as="h2" weight="600" lines={1} className={styles.title}>{title}</Text>
        {action}
        <IconButton icon="close" label={closeLabel} onPress={onClose} />
      </header>
      {children}
      {footer && <Text as="p" size="meta" tone="muted" className={styles.footer}>{footer}</Text>}
    </section>
  )
}

/** Stays at its end, whatever comes or takes some of its height, unless somebody reads further up. */
export function FollowingList({ count, empty, live, children }: {
  count: number
  empty: string
  /** New lines are read out. */
  live?: boolean
  children: ReactNode
}) {
  const list = useRef<HTMLDivElement>(null)
  const isAtEnd = useRef(true)
  useLayoutEffect(() => {
    const element = list.current
    if (element && isAtEnd.current) element.scrollTop = element.scrollHeight
  })
  return (
    <ScrollArea
      ref={list}
      className={styles.list}
      role={live ? 'log' : undefined}
      tabIndex={0}
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        isAtEnd.current = scrollHeight - scrollTop - clientHeight < 40
      }}
    >
      {count === 0 ? <EmptyText text={empty} /> : children}
    </ScrollArea>
  )
}
