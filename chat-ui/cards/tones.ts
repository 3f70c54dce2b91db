import type { CardTone } from '../../chat-core/cards/card.ts'

/** What a tone looks like as a line or a surface. */
export function toneColor(tone: CardTone = 'neutral'): string {
  switch (tone) {
    case 'ok':
    case 'bad':
      return `var(--${tone})`
    case 'warn':
    case 'brand':
      return 'var(--brand)'
    case 'neutral':
      return 'var(--mut2)'
  }
}

/** The same as small letters, which need more contrast than a surface. */
export function toneInk(tone: CardTone = 'neutral'): string {
  switch (tone) {
    case 'ok':
      return 'color-mix(in srgb, var(--ok) 60%, var(--txt))'
    case 'bad':
      return 'color-mix(in srgb, var(--bad) 80%, var(--txt))'
    case 'warn':
    case 'brand':
      return 'var(--accText)'
    case 'neutral':
      return 'var(--mut2)'
  }
}

/** For words that keep the text's own colour unless their tone says something. */
export const valueInk = (tone: CardTone | undefined) => (tone && tone !== 'neutral' ? toneInk(tone) : undefined)
