/**
 * The markdown of artifact pages. It is safe by itself: every character of the text comes out escaped, or in markup that
 * is written here, and the only addresses are web links. The chat has a dialect of its own (`text/markdown.ts`); stored
 * pages rely on this one.
 *
 * Texts come from anybody and may be long, so none may take more than one reading from front to back.
 */
import { splitTableCells } from '../../text/markdown.ts'
import { withoutTrailingPunctuation } from '../../text/links.ts'
import { isWebLink } from '../document/fields.ts'
import { escapeHtml } from './markup.ts'

const DEEPEST_QUOTE = 100

export const renderMarkdown = (text: unknown): string => renderLines(String(text ?? '').split('\n'), 0)

function renderLines(lines: readonly string[], depth: number): string {
  const blocks: string[] = []
  let at = 0
  /** The lines from here on that fit, as `read` answers them. */
  const take = (read: (line: string) => string | null) => {
    const taken: string[] = []
    for (; at < lines.length; at += 1) {
      const text = read(lines[at]!)
      if (text === null) break
      taken.push(text)
    }
    return taken
  }

  while (at < lines.length) {
    const line = lines[at]!
    const kind = kindOf(line, lines[at + 1], depth)
    switch (kind) {
      case 'quote':
        blocks.push(`<blockquote>${renderLines(take(one => withoutMark(one, QUOTE)), depth + 1)}</blockquote>`)
        break
      case 'ul':
      case 'ol': {
        const from = at
        const texts = take(one => withoutMark(one, ITEM[kind]))
        const numbers = kind === 'ol' ? numbersOf(lines.slice(from, at)) : []
        const items = texts.map((item, index) => `<li${numbers[index] ?? ''}>${renderInlineMarkdown(item)}</li>`)
        blocks.push(`<${kind} class="list">${items.join('')}</${kind}>`)
        break
      }
      case 'table': {
        at += 2
        const rows = take(one => (isTableRow(one) && !isAlignmentRow(one) ? one : null))
        blocks.push(renderMarkdownTable([line, lines[at - rows.length - 1]!, ...rows]))
        break
      }
      case 'code': {
        at += 1
        const language = line.replace(/[^A-Za-z0-9+#-]/g, '').slice(0, 20)
        const code = escapeHtml(take(one => (one.startsWith('```') ? null : one)).join('\n'))
        at += 1
        blocks.push(`<pre><code${language && ` class="language-${language}"`}>${code}</code></pre>`)
        break
      }
      default:
        at += 1
        if (kind === 'rule') blocks.push('<hr>')
        else if (kind === 'heading') blocks.push(headingHtml(line))
        else if (/\S/.test(line)) blocks.push(`<p>${renderInlineMarkdown(line)}</p>`)
    }
  }
  return blocks.join('\n')
}

const QUOTE = /^\s*> ?/
const ITEM = { ul: /^\s*[-*+] /, ol: /^\s*\d{1,3}[.)] / }

type BlockKind = 'code' | 'heading' | 'rule' | 'table' | 'quote' | 'ul' | 'ol' | 'text'

/** The first form that fits wins. */
function kindOf(line: string, next: string | undefined, depth: number): BlockKind {
  const hasTableBelow = next !== undefined && isAlignmentRow(next)
  // Most lines are text, which shows at once.
  if (!hasTableBelow && !/^\s*[-*+>`#\d]/.test(line)) return 'text'
  if (line.startsWith('```')) return 'code'
  if (/^#{1,6} /.test(line)) return 'heading'
  if (/^\s*(?:-{3,}|\*{3,})\s*$/.test(line)) return 'rule'
  if (hasTableBelow && isTableRow(line)) return 'table'
  if (QUOTE.test(line) && depth < DEEPEST_QUOTE) return 'quote'
  if (ITEM.ul.test(line)) return 'ul'
  return ITEM.ol.test(line) ? 'ol' : 'text'
}

/**
 * The attributes that number items as they were written, since "17. mai" is no first of May. A number that is repeated
 * counts on, if it is no date.
 */
function numbersOf(items: readonly string[]): string[] {
  let before = NaN
  let shown = 0
  return items.map(item => {
    const written = Number.parseInt(item.trimStart(), 10)
    const next = shown + 1
    shown = written === before && !DATE.test(item) ? next : written
    before = written
    return shown === next ? '' : ` value="${shown}"`
  })
}

const MONTHS = 'jan(?:uar)?|feb(?:ruar)?|mars|apr(?:il)?|mai|juni?|juli?|aug(?:ust)?|sep(?:t|tember)?|okt(?:ober)?|nov(?:ember)?|des(?:ember)?'
const DATE = new RegExp(`^\\s*\\d+\\. (?:${MONTHS})\\b`, 'i')

function withoutMark(line: string, mark: RegExp): string | null {
  const found = mark.exec(line)
  return found && line.slice(found[0].length)
}

function headingHtml(line: string): string {
  const level = line.indexOf(' ')
  return `<h${level}>${renderInlineMarkdown(line.slice(level + 1))}</h${level}>`
}

const isTableRow = (line: string) => line.includes('|')

const isAlignmentRow = (line: string) =>
  /^[\s:|-]+$/.test(line) && isTableRow(line) && splitTableCells(line).every(cell => /^:?-+:?$/.test(cell))

/** Takes the header, the alignment row and the rows below. */
export function renderMarkdownTable([head = '', alignment = '', ...rows]: readonly string[]): string {
  const styles = splitTableCells(alignment).map(alignStyle)
  const rowOf = (row: string, tag: string, attributes = '') => {
    const cells = splitTableCells(row).map((cell, column) =>
      `<${tag}${attributes}${styles[column] ?? ''}>${renderInlineMarkdown(cell)}</${tag}>`)
    return `<tr>${cells.join('')}</tr>`
  }
  return `<div class="scroll"><table><thead>${rowOf(head, 'th', ' scope="col"')}</thead>`
    + `<tbody>${rows.map(row => rowOf(row, 'td')).join('')}</tbody></table></div>`
}

function alignStyle(cell: string): string {
  const [first, last] = [cell.startsWith(':'), cell.endsWith(':')]
  if (!first && !last) return ''
  return ` style="text-align:${first && last ? 'center' : last ? 'right' : 'left'}"`
}

/**
 * These two mark the place of a finished piece, so no text may bring its own. They need one byte: with a wider character
 * in a single line, the engine keeps the whole page in twice the memory.
 */
const MARK = '\x80'
const MARK_END = '\x81'
/** The private-use characters were marks in former versions. */
const MARKS = /[\x80\x81\ue000\ue001]/g

const SIGNS = /[&<>"'`[*\x80\x81\ue000\ue001]/

/** One line, without block elements. */
export function renderInlineMarkdown(text: unknown): string {
  const source = String(text ?? '')
  // Most lines are text alone, with nothing to escape.
  if (!SIGNS.test(source) && !source.includes('http')) return source
  const pieces: string[] = []
  const keep = (html: string) => `${MARK}${pieces.push(html) - 1}${MARK_END}`
  const linkTo = (url: string, label: string) =>
    keep(`<a href="${escapeHtml(url)}" rel="noopener noreferrer">${escapeHtml(label)}</a>`)

  let html = source.replace(MARKS, '')
  // Each rule runs only on lines with its sign: with all of them on every line, pages would take twice the time.
  if (html.includes('`')) html = html.replace(/`([^`\n]+)`/g, (_, code: string) => keep(`<code>${escapeHtml(code)}</code>`))
  if (html.includes('[')) html = replaceLinks(html, linkTo)
  if (html.includes('http')) html = replaceAddresses(html, linkTo)
  // A star with blanks on both sides, or between digits, is a star. Patterns that begin with one are found fastest, so they
  // look at what stands before it afterwards.
  if (html.includes('*')) html = html.replace(/\*(?:(?<=\s\*)(?=\s)|(?<=\d\*)(?=\d))/g, () => keep('*'))
  html = escapeHtml(html)
  if (html.includes('**')) html = html.replace(/\*\*([^*\n]+)\*\*/g, '<strong>$1</strong>')
  if (html.includes('*')) html = html.replace(/\*(?<![*\p{L}\p{N}_]\*)([^*\n]+)\*(?!\*)/gu, '<em>$1</em>')
  // A link's text may hold code, which comes back a round later.
  for (let round = 0; round < 5 && html.includes(MARK); round += 1) {
    html = html.replace(/\x80(\d+)\x81/g, (_, index: string) => pieces[Number(index)] ?? '')
  }
  return html
}

type Link = (url: string, label: string) => string

const replaceAddresses = (text: string, link: Link) =>
  // Up to a bracket that nothing in the address has opened.
  text.replace(/https?:\/\/(?:[^\s<>"'`()\x80\x81]+|\([^\s<>"'`()\x80\x81]*\)|\()*/g, run => {
    const url = withoutTrailingPunctuation(run, '.,;:!?')
    return isWebLink(url) ? link(url, url) + run.slice(url.length) : run
  })

/** Hands every `[label](address)` with a web address in it to `link`. */
function replaceLinks(text: string, link: Link): string {
  const labelEnd = finder(text, LABEL_END)
  const addressEnd = finder(text, ADDRESS_END)
  let pairs: Map<number, number> | undefined
  let html = ''
  let done = 0
  let next = 0
  for (let open = text.indexOf('['); open >= 0; open = text.indexOf('[', next)) {
    const close = labelEnd(open + 1)
    const length = close - open - 1
    // A bracket nearer to the end may still begin a link.
    next = length > 300 ? open + 1 : close
    if (length < 1 || length > 300 || !text.startsWith('](', close)) continue
    let end = addressEnd(close + 2)
    if (text[end] !== ')') continue
    if (text.slice(close + 2, end).includes('(')) {
      pairs ??= bracketPairs(text)
      end = pairs.get(close + 1) ?? end
    }
    next = end + 1
    const url = text.slice(close + 2, end)
    if (!isWebLink(url)) continue
    html += text.slice(done, open) + link(url, text.slice(open + 1, close))
    done = next
  }
  return html + text.slice(done)
}

/** Where each bracket is closed, if that is in the same word. */
function bracketPairs(text: string): Map<number, number> {
  const pairs = new Map<number, number>()
  let opened: number[] = []
  for (const { 0: found, index } of text.matchAll(/[()\s\x80]/g)) {
    if (found === '(') opened.push(index)
    else if (found !== ')') opened = []
    else if (opened.length > 0) pairs.set(opened.pop()!, index)
  }
  return pairs
}

const LABEL_END = /[\]\n]/g
const ADDRESS_END = /[)\s\x80]/g

/** Answers where one of the characters comes next. Asked from front to back, it reads the text once. */
function finder(text: string, characters: RegExp): (from: number) => number {
  let found = -1
  return from => {
    if (found < from) {
      characters.lastIndex = from
      found = characters.test(text) ? characters.lastIndex - 1 : text.length
    }
    return found
  }
}
