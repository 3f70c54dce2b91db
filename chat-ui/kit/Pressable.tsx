import { useRef, type ComponentProps, type MouseEvent, type PointerEvent } from 'react'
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
  /** The pointer was held down for a moment. Offer the same in another way too: by `onMenu`, or in a menu. */
  onLongPress?: (at: Point) => void
  /** How long that is. Longer where a slow press is to count as a press. */
  holdMs?: number
  /** Right click, or the keyboard's menu key: gets the place for the menu. */
  onMenu?: (at: Point) => void
  /** What a press does, for people who hear the page. */
  hint?: string
}

/** A native button without a look of its own. Never put one inside another: make them neighbours. */
export function Pressable({
  onPress, onLongPress, holdMs = 250, onMenu, hint, className, type = 'button', ...rest
}: PressableProps) {
  const long = useLongPress(onLongPress, holdMs)
  return (
    <button
      type={type}
      className={classes(styles.pressable, className)}
      aria-description={hint}
      onClick={onPress && (event => !long.tookClick() && onPress(pressOf(event)))}
      {...long.props}
      {...rightClickProps(onMenu)}
      {...rest}
    />
  )
}

/** The click that follows a long press is part of it. */
function useLongPress(onLongPress: PressableProps['onLongPress'], holdMs: number) {
  const hold = useRef<{ timer?: ReturnType<typeof setTimeout>; isOver: boolean }>({ isOver: false })
  const end = () => clearTimeout(hold.current.timer)
  return {
    tookClick: () => hold.current.isOver,
    props: onLongPress && {
      onPointerDown({ button, clientX: x, clientY: y }: PointerEvent) {
        end()
        hold.current.isOver = false
        if (button !== 0) return
        hold.current.timer = setTimeout(() => {
          hold.current.isOver = true
          onLongPress({ x, y })
        }, holdMs)
      },
      onPointerUp: end,
      onPointerLeave: end,
      onPointerCancel: end,
      // A key press after a long one is a press like any other.
      onKeyDown: () => {
        hold.current.isOver = false
      },
    },
  }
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
      // A menu of something inside goes first.
      if (event.defaultPrevented) return
      event.preventDefault()
      open({ x: event.clientX, y: event.clientY })
    },
  }
}
