import type { CSSProperties } from 'react'
import { fontStacks, radii, spacing, typeScale, type Theme } from './theme.ts'

/**
 * The theme for style sheets: `var(--panel)`, `var(--senderInk-2)`, `var(--fileTone-pdf)`, `var(--space-md)`, `var(--radius-lg)`,
 * `font: var(--text-body)` and `var(--font-code)`. Colours keep the names of the `Theme` record.
 */
export function themeVariables(theme: Theme): CSSProperties {
  const variables: Record<string, string> = {}
  for (const [name, value] of Object.entries(theme)) {
    if (typeof value === 'string') variables[`--${name}`] = value
    else for (const [key, colour] of Object.entries(value)) variables[`--${name}-${key}`] = colour
  }
  for (const [name, pixels] of Object.entries(spacing)) variables[`--space-${name}`] = `${pixels}px`
  for (const [name, pixels] of Object.entries(radii)) variables[`--radius-${name}`] = `${pixels}px`
  for (const [name, stack] of Object.entries(fontStacks)) variables[`--font-${name}`] = stack
  for (const [name, { fontSize, lineHeight }] of Object.entries(typeScale)) {
    variables[`--text-${name}`] = `${fontSize}px/${lineHeight}px ${fontStacks.body}`
  }
  return variables
}
