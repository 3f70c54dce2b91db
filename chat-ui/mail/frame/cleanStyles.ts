type AddressOf = (address: string) => string | null

/** A style sheet without what it would load unasked. */
export function cleanStyleSheet(text: string, addressOf: AddressOf): string {
  const sheet = new CSSStyleSheet()
  // The engine drops imports here.
  sheet.replaceSync(text.replace(/<!--|-->/g, ''))
  return escapeTags(cleanRules(sheet.cssRules, addressOf, 0))
}

/** The declarations of a `style` attribute, whose text is given too. Null: nothing is left. */
export function cleanDeclarations(style: CSSStyleDeclaration, text: string, addressOf: AddressOf): string | null {
  // Only functions load anything, and only a backslash can hide one.
  if (!/[(\\<]/.test(text)) return text
  return escapeTags(declarationsOf(style, addressOf)) || null
}

/** Mails need no more, and strangers nest what they like. */
const DEEPEST = 8

function cleanRules(rules: CSSRuleList, addressOf: AddressOf, depth: number): string {
  if (depth > DEEPEST) return ''
  return [...rules].map(rule => {
    if (rule instanceof CSSStyleRule) {
      return `${rule.selectorText} { ${declarationsOf(rule.style, addressOf)} ${cleanRules(rule.cssRules, addressOf, depth + 1)} }`
    }
    if (rule instanceof CSSMediaRule) return `@media ${rule.conditionText} { ${cleanRules(rule.cssRules, addressOf, depth + 1)} }`
    if (rule instanceof CSSSupportsRule) return cleanRules(rule.cssRules, addressOf, depth + 1)
    return ''
  }).join('\n')
}

function declarationsOf(style: CSSStyleDeclaration, addressOf: AddressOf): string {
  return Array.from(style, name => {
    const value = name.startsWith('--') ? null : cleanValue(name, style.getPropertyValue(name), addressOf)
    return value ? `${name}: ${value}${style.getPropertyPriority(name) && ' !important'};` : ''
  }).join(' ')
}

/**
 * Takes a value as the engine writes it: without escapes, and with every address as `url("…")`. Only values that depend on others
 * keep the text of the mail, so they go.
 */
function cleanValue(name: string, value: string, addressOf: AddressOf): string | null {
  if (!value.includes('(') && !value.includes('\\')) return value
  if (/\\|(?:^|[^\w-])(?:var|env|attr|if|inherit|src|--[\w-]*)\(/i.test(value)) return null
  let isSafe = PICTURES.has(name) || !/url\(/i.test(value)
  const cleaned = value.replace(/url\("([^"]*)"\)/gi, (_url, address: string) => {
    const known = addressOf(address)
    if (!known) isSafe = false
    return `url(${known})`
  })
  return isSafe && !/["']/.test(cleaned) ? cleaned : null
}

/** What else takes an address fetches whole documents, and no policy for pictures stops that. */
const PICTURES = new Set(['background-image', 'border-image-source', 'content', 'cursor', 'list-style-image'])

/** Text in a style sheet could end it and go on as HTML. */
const escapeTags = (css: string) => css.replaceAll('<', '\\3c ')
