import type { Point } from './Pressable.tsx'
import type { Size } from './windowSize.ts'

export const popoverWidth = 260

/** Opens right of and below the point, turns to the other side where there is no room, and stays in the window. */
export function placePopover(anchor: Point, size: Size, window: Size, margin = 8): { left: number; top: number } {
  return {
    left: place(anchor.x, size.width, window.width, margin),
    top: place(anchor.y, size.height, window.height, margin),
  }
}

function place(at: number, length: number, room: number, margin: number): number {
  const start = at + length + margin > room ? at - length : at
  return Math.round(Math.max(margin, Math.min(start, room - length - margin)))
}
