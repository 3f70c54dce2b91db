import { useLayoutEffect, useRef, useState, type ComponentProps, type RefObject } from 'react'
import { classes } from './classes.ts'
import { useFocusInside } from './focus.ts'
import { useKeys } from './keys.ts'
import styles from './Over.module.css'

export type OverProps = Omit<ComponentProps<'section'>, 'ref'> & {
  ref?: RefObject<HTMLElement | null>
  /** What Escape does. Left out where somebody around it listens. */
  onClose?: () => void
}

/** What was opened from the list of a `ListScreen` lies over it. The focus goes back to the list when this goes. */
export function Over({ onClose, ref, className, ...rest }: OverProps) {
  const own = useRef<HTMLElement>(null)
  const layer = ref ?? own
  useFocusInside(layer)
  useSectionKept(layer)
  useKeys({ Escape: onClose }, { active: onClose !== undefined })
  return <section ref={layer} className={classes(styles.over, className)} tabIndex={-1} {...rest} />
}

/** In a low window the whole section scrolls, and there is less to scroll while something lies over its list. */
function useSectionKept(layer: RefObject<HTMLElement | null>): void {
  // Read while rendering: once the list is covered, it is too late.
  const [top] = useState(() => document.querySelector('main')?.scrollTop ?? 0)
  useLayoutEffect(() => {
    const section = layer.current?.closest('main')
    const screen = layer.current?.parentElement
    return () => {
      // Once the list is there again. Another section begins at its top.
      if (section && top > 0) queueMicrotask(() => screen?.isConnected && section.scrollTo({ top }))
    }
  }, [layer, top])
}
