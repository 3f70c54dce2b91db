import { useImperativeHandle, useLayoutEffect, useRef, type ComponentProps } from 'react'
import { classes } from './classes.ts'
import styles from './ScrollArea.module.css'

export type ScrollAreaProps = ComponentProps<'div'> & {
  horizontal?: boolean
  /** Names the area, and lets people scroll it by keys when it holds nothing that takes the focus. */
  label?: string
  /** Says which list this is, with its search and order. Another one begins at its top. */
  shows?: string
}

/** Scrolls its content and never what is behind it. A horizontal one hides its scroll bar. */
export function ScrollArea({ horizontal, label, shows, ref, className, ...rest }: ScrollAreaProps) {
  const area = useRef<HTMLDivElement>(null)
  useImperativeHandle(ref, () => area.current!, [])
  const shown = useRef(shows)
  useLayoutEffect(() => {
    if (shown.current !== shows) area.current?.scrollTo(0, 0)
    shown.current = shows
  }, [shows])
  return (
    <div
      ref={area}
      className={classes(styles.area, horizontal ? styles.horizontal : styles.vertical, className)}
      role={label ? 'region' : undefined}
      aria-label={label}
      tabIndex={label ? 0 : undefined}
      {...rest}
    />
  )
}
