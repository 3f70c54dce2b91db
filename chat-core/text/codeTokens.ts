/** Colours for code, one line at a time. It knows no language well and no language badly. */

export type CodeToken = { kind: 'keyword' | 'string' | 'number' | 'comment' | 'plain'; text: string }

export const codeKeywords: ReadonlySet<string> = new Set(
  (
    'and as async await break by case catch class const continue def default delete do elif else enum except export '
    + 'extends false finally for from function group if import in insert interface into is join lambda let limit new '
    + 'none not null on or order pass raise return select set static switch then this throw true try type update '
    + 'values var void where while with yield'
  ).split(' '),
)

/** The texts of the tokens together are the line again. */
export function tokenizeCodeLine(line: string, language = ''): CodeToken[] {
  const comment = commentStart(line, language)
  const tokens = tokenizeCode(line.slice(0, comment))
  if (comment < line.length) tokens.push({ kind: 'comment', text: line.slice(comment) })
  return tokens
}

/** Null where two are common; the first of them counts then. */
export function commentMarkerFor(language: string): '#' | '--' | null {
  if (language === 'sql') return '--'
  return ['py', 'python', 'sh', 'bash', 'yaml', 'yml', 'toml'].includes(language) ? '#' : null
}

function commentStart(line: string, language: string): number {
  const marker = commentMarkerFor(language)
  const at = marker ? line.indexOf(marker) : line.search(/\/\/|#/)
  return at < 0 || isInsideQuotes(line, at) ? line.length : at
}

export function isInsideQuotes(line: string, position: number): boolean {
  let open = ''
  for (let at = 0; at < position; at += 1) {
    const character = line[at]!
    if (character === '\\') at += 1
    else if (open) open = character === open ? '' : open
    else if ('"\'`'.includes(character)) open = character
  }
  return open !== ''
}

const WORD = /["'`]|\b\d+(?:[.,]\d+)?\b|\b[a-z_]\w*/gi

function tokenizeCode(code: string): CodeToken[] {
  const tokens: CodeToken[] = []
  /** Quotes that nothing closes any more; else a long line would be searched to its end for each of them. */
  const unclosed = new Set<string>()
  let end = 0
  const add = (kind: CodeToken['kind'], from: number, to: number) => {
    if (from > end) tokens.push({ kind: 'plain', text: code.slice(end, from) })
    tokens.push({ kind, text: code.slice(from, to) })
    end = to
  }
  for (const { 0: word, index } of code.matchAll(WORD)) {
    // Part of a string that is a token already.
    if (index < end) continue
    if ('"\'`'.includes(word)) {
      const closing = unclosed.has(word) ? -1 : closingQuote(code, index)
      if (closing < 0) unclosed.add(word)
      else add('string', index, closing + 1)
    } else if (/^\d/.test(word)) {
      add('number', index, index + word.length)
    } else {
      add(codeKeywords.has(word.toLowerCase()) ? 'keyword' : 'plain', index, index + word.length)
    }
  }
  if (end < code.length) tokens.push({ kind: 'plain', text: code.slice(end) })
  return tokens
}

function closingQuote(code: string, from: number): number {
  for (let at = from + 1; at < code.length; at += 1) {
    if (code[at] === '\\') at += 1
    else if (code[at] === code[from]) return at
  }
  return -1
}
