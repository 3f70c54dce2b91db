import type { CSSProperties, ReactNode } from 'react'

export type LineIconName =
  | 'search' | 'menu' | 'plus' | 'close' | 'back' | 'send' | 'chat' | 'mail' | 'video' | 'spark' | 'admin'

/** Icons made of nothing but bordered boxes, so that they show even where no drawings were provided. */
export function LineIcon({ name, color, size = 22 }: { name: LineIconName; color: string; size?: number }) {
  const turn = name === 'close' ? 'rotate(45deg)' : name === 'send' ? 'rotate(90deg)' : ''
  return (
    <span
      aria-hidden
      style={{ position: 'relative', display: 'block', flexShrink: 0, width: size, height: size, pointerEvents: 'none' }}
    >
      <span
        style={{
          position: 'absolute',
          left: (size - 24) / 2,
          top: (size - 24) / 2,
          width: 24,
          height: 24,
          transform: `scale(${size / 24}) ${turn}`,
        }}
      >
        {drawings[name](color)}
      </span>
    </span>
  )
}

type Box = CSSProperties & { left: number; top: number; width: number; height: number }

function box(style: Box, key?: number): ReactNode {
  return <span key={key} style={{ position: 'absolute', boxSizing: 'border-box', ...style }} />
}

const stroke = (color: string) => `1.8px solid ${color}`

/** A stroke is a box as thick as every line. */
const bar = (color: string, left: number, top: number, width: number, height: number) =>
  box({ left, top, width, height, borderRadius: 2, background: color })

const cross = (color: string) => (
  <>
    {bar(color, 4, 11, 16, 1.8)}
    {bar(color, 11, 4, 1.8, 16)}
  </>
)

const arrow = (color: string) => (
  <>
    {box({ left: 6, top: 7, width: 10, height: 10, borderLeft: stroke(color), borderBottom: stroke(color), transform: 'rotate(45deg)' })}
    {bar(color, 6, 12, 15, 1.8)}
  </>
)

const frame = (color: string, width: number, borderRadius: number) =>
  box({ left: 3, top: 5, width, height: 14, borderRadius, border: stroke(color) })

const drawings: Record<LineIconName, (color: string) => ReactNode> = {
  search: color => (
    <>
      {box({ left: 3, top: 3, width: 13, height: 13, borderRadius: 9, border: stroke(color) })}
      {box({ left: 15, top: 16, width: 7, height: 1.8, background: color, transform: 'rotate(45deg)' })}
    </>
  ),
  menu: color => (
    <>
      {bar(color, 3, 6, 18, 1.8)}
      {bar(color, 3, 12, 13, 1.8)}
      {bar(color, 3, 18, 18, 1.8)}
    </>
  ),
  plus: cross,
  close: cross,
  back: arrow,
  send: arrow,
  chat: color => (
    <>
      {frame(color, 18, 5)}
      {box({ left: 6, top: 16, width: 5, height: 5, borderLeft: stroke(color), transform: 'skewX(-35deg)' })}
    </>
  ),
  mail: color => (
    <>
      {frame(color, 18, 3)}
      {box({ left: 7, top: 3, width: 10, height: 10, borderRight: stroke(color), borderBottom: stroke(color), transform: 'rotate(45deg)' })}
    </>
  ),
  video: color => (
    <>
      {frame(color, 13, 3)}
      {box({ left: 18, top: 8, width: 4, height: 8, borderRadius: 1, border: stroke(color) })}
    </>
  ),
  spark: color => (
    <>
      {[0, 45, 90, 135].map(turn => {
        const long = turn % 90 === 0
        return box(
          {
            left: 11,
            top: long ? 2 : 6,
            width: 2,
            height: long ? 20 : 12,
            borderRadius: 2,
            background: color,
            transform: `rotate(${turn}deg)`,
          },
          turn,
        )
      })}
    </>
  ),
  admin: color => (
    <>
      {box({ left: 5, top: 3, width: 14, height: 18, borderRadius: '3px 3px 9px 9px', border: stroke(color) })}
      {box({ left: 9, top: 8, width: 6, height: 4, borderLeft: stroke(color), borderBottom: stroke(color), transform: 'rotate(-45deg)' })}
    </>
  ),
}
