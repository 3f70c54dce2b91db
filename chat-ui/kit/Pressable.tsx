import type { ComponentProps, MouseEvent } from 'react'
import { classes } from './classes.ts'
import styles from './Pressable.module.css'

/** A place in the window, in pixels from its top left corner. */
export type Point = { x: number; y: number }

export type Press = {
  /** Where the pointer pressed; null when a key did. */
  point: Point | null
  /** Just under the pressed element's right end: where its menu opens. */
  anchor: Point
}

export type PressableProps = Omit<ComponentProps<'button'>, 'onClick' | 'onContextMenu'> & {
  onPress?: (press: Press) => void
  /** Right click, or the keyboard's menu key: gets the place for the menu. */
  onMenu?: (at: Point) => void
  /** What a press does, for people who hear the page. */
  hint?: string
}

/** A native button without a look of its own. Never put one inside another: make them neighbours. */
export function Pressable({ onPress, onMenu, hint, className, type = 'button', ...rest }: PressableProps) {
  return (
    <button
      type={type}
      className={classes(styles.pressable, className)}
      aria-description={hint}
      onClick={onPress && (event => onPress(pressOf(event)))}
      {...rightClickProps(onMenu)}
      {...rest}
    />
  )
}

export function pressOf(event: MouseEvent): Press {
  const { right, bottom } = event.currentTarget.getBoundingClientRect()
  return { point: pressPoint(event), anchor: { x: Math.round(right), y: Math.round(bottom) + 4 } }
}

/** Null for the click that a key press causes: it counts no clicks and has no place. */
export function pressPoint(event: MouseEvent): Point | null {
  return event.detail > 0 ? { x: event.clientX, y: event.clientY } : null
}

/** Gives any element a menu of ours in place of the window's own. */
export function rightClickProps(open: ((at: Point) => void) | undefined) {
  if (!open) return {}
  return {
    onContextMenu(event: MouseEvent) {
      event.preventDefault()
      open({ x: event.clientX, y: event.clientY })
    },
  }
}
