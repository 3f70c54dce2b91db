import type { CSSProperties, HTMLAttributes, Ref } from 'react'
import type { Space } from '../theme/theme.ts'

export type StackProps = HTMLAttributes<HTMLDivElement> & {
  gap?: Space | number
  align?: CSSProperties['alignItems']
  justify?: CSSProperties['justifyContent']
  wrap?: boolean
  /** Takes the free space of the row or column that it stands in. */
  grow?: boolean
  ref?: Ref<HTMLDivElement>
}

/** Children side by side, centred on one line. */
export function Row({ align = 'center', ...rest }: StackProps) {
  return <Stack direction="row" align={align} {...rest} />
}

/** Children one under another, as wide as the column. */
export function Column(props: StackProps) {
  return <Stack direction="column" {...props} />
}

function Stack({
  direction, gap, align, justify, wrap, grow, style, ...rest
}: StackProps & { direction: 'row' | 'column' }) {
  return (
    <div
      {...rest}
      style={{
        display: 'flex',
        flexDirection: direction,
        gap: typeof gap === 'string' ? `var(--space-${gap})` : gap,
        alignItems: align,
        justifyContent: justify,
        flexWrap: wrap ? 'wrap' : undefined,
        ...(grow && { flex: '1 1 0', minHeight: 0 }),
        ...style,
      }}
    />
  )
}
