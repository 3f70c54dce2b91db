import { useRef, type ComponentProps, type RefObject } from 'react'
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
  useKeys({ Escape: onClose }, { active: onClose !== undefined })
  return <section ref={layer} className={classes(styles.over, className)} tabIndex={-1} {...rest} />
}
