import type { ReactElement } from 'react'
import type { IconComponent, IconTable } from './Icon.tsx'
import { iconShapes, type IconPrimitive } from './iconShapes.ts'

/** The drawn icons, for `IconProvider`. */
export const iconComponents: IconTable = Object.fromEntries(
  Object.entries(iconShapes).map(([name, shapes]) => [name, drawIcon(shapes)]),
)

function drawIcon(shapes: readonly IconPrimitive[]): IconComponent {
  return ({ size, color }) => (
    <svg
      aria-hidden
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke={color}
      strokeWidth={2}
      strokeLinecap="round"
      strokeLinejoin="round"
      style={{ display: 'block', flexShrink: 0 }}
    >
      {shapes.map((shape, index) => renderIconPrimitive(shape, color, index))}
    </svg>
  )
}

export function renderIconPrimitive(shape: IconPrimitive, color: string, key: number): ReactElement {
  switch (shape.t) {
    case 'path':
      return <path key={key} d={shape.d} fill={shape.fill ? color : 'none'} />
    case 'line':
      return <line key={key} x1={shape.x1} y1={shape.y1} x2={shape.x2} y2={shape.y2} />
    case 'polyline':
      return <polyline key={key} points={shape.points} fill="none" />
    case 'polygon':
      return <polygon key={key} points={shape.points} fill={shape.fill ? color : 'none'} />
    case 'circle':
      return (
        <circle
          key={key}
          cx={shape.cx}
          cy={shape.cy}
          r={shape.r}
          fill={shape.fill ? color : 'none'}
          stroke={shape.fill ? 'none' : color}
        />
      )
    case 'rect':
      return (
        <rect
          key={key}
          x={shape.x}
          y={shape.y}
          width={shape.width}
          height={shape.height}
          rx={shape.rx}
          ry={shape.rx}
        />
      )
  }
}
