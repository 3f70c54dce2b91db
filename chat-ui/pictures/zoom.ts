/** A picture in a frame: how much larger than fitting it is drawn, and how far its middle is from the frame's. */
export type Zoom = { scale: number; x: number; y: number }

export const fitted: Zoom = { scale: 1, x: 0, y: 0 }
const LARGEST = 3

type Size = { width: number; height: number }

/** Makes the picture larger or smaller, and keeps what is at `point` (from the frame's middle) where it is. */
export function zoomAt(zoom: Zoom, factor: number, point: { x: number; y: number }, frame: Size): Zoom {
  const scale = Math.max(1, Math.min(zoom.scale * factor, LARGEST))
  const grown = scale / zoom.scale
  return within(frame, { scale, x: point.x - (point.x - zoom.x) * grown, y: point.y - (point.y - zoom.y) * grown })
}

export const moveBy = (zoom: Zoom, x: number, y: number, frame: Size): Zoom =>
  within(frame, { ...zoom, x: zoom.x + x, y: zoom.y + y })

/** The picture never leaves its frame. */
function within({ width, height }: Size, { scale, x, y }: Zoom): Zoom {
  const clamp = (value: number, length: number) => {
    const most = ((scale - 1) * length) / 2
    return Math.max(-most, Math.min(value, most)) + 0
  }
  return { scale, x: clamp(x, width), y: clamp(y, height) }
}
