import type { CSSProperties, HTMLAttributes, ReactNode, Ref } from 'react'
import { withoutDirectionMarks } from '../../common/fileNames.ts'
import type { FontWeight, TypeStep } from '../theme/theme.ts'
import { classes } from './classes.ts'
import styles from './Text.module.css'

export type TextTone = 'muted' | 'faint' | 'accent' | 'danger' | 'ok'

export type TextProps = HTMLAttributes<HTMLElement> & {
  /** The element to draw; choose a heading or paragraph where the text is one. */
  as?: 'span' | 'div' | 'p' | 'h1' | 'h2' | 'h3' | 'h4' | 'strong' | 'time'
  size?: TypeStep
  weight?: FontWeight
  tone?: TextTone
  /** Cuts the text with "…" after so many lines. */
  lines?: number
  ref?: Ref<HTMLElement>
}

export function Text({ as = 'span', size, weight, tone, lines, className, style, ref, children, ...rest }: TextProps) {
  const Element = as as 'span'
  return (
    <Element
      ref={ref as Ref<HTMLSpanElement>}
      className={classes(
        size && styles[size],
        tone && styles[tone],
        lines === 1 && styles.oneLine,
        lines !== undefined && lines > 1 && styles.clamp,
        className,
      )}
      style={textStyle(style, weight, lines)}
      {...rest}
    >
      {readable(children)}
    </Element>
  )
}

/** Much of what stands here are names that others gave: no file may look like another one. */
function readable(children: ReactNode): ReactNode {
  if (typeof children === 'string') return withoutDirectionMarks(children)
  return Array.isArray(children) ? children.map(readable) : children
}

function textStyle(style: CSSProperties | undefined, fontWeight: FontWeight | undefined, lines: number | undefined) {
  if (!fontWeight && !(lines && lines > 1)) return style
  return { fontWeight, WebkitLineClamp: lines && lines > 1 ? lines : undefined, ...style }
}
