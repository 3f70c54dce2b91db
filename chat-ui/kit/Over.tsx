import { useRef, type ComponentProps } from 'react'
import { classes } from './classes.ts'
import { useFocusInside } from './focus.ts'
import { useKeys } from './keys.ts'
import styles from './Over.module.css'

export type OverProps = ComponentProps<'section'> & {
  /** What Escape does. Left out where somebody around it listens. */
  onClose?: () => void
}

/**
 * What was opened from a list lies over it. The list keeps its place (`inert` meanwhile), and gets the focus back when this
 * goes.
 */
export function Over({ onClose, className, ...rest }: OverProps) {
  const layer = useRef<HTMLElement>(null)
  useFocusInside(layer)
  useKeys({ Escape: onClose }, { active: onClose !== undefined })
  return <section ref={layer} className={classes(styles.over, className)} tabIndex={-1} {...rest} />
}
