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
  /** The lines from here on that fit, as the test reads them. */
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
    const heading = /^#{1,6}(?= )/.exec(line)?.[0].length
    const listKind = listKindOf(line)
    if (line.startsWith('```')) {
      const language = line.replace(/[^A-Za-z0-9+#-]/g, '').slice(0, 20)
      at += 1
      const code = take(one => (one.startsWith('```') ? null : one)).join('\n')
      at += 1
      blocks.push(`<pre><code${language && ` class="language-${language}"`}>${escapeHtml(code)}</code></pre>`)
    } else if (heading) {
      at += 1
      blocks.push(`<h${heading}>${renderInlineMarkdown(line.slice(heading + 1))}</h${heading}>`)
    } else if (/^\s*(?:-{3,}|\*{3,})\s*$/.test(line)) {
      at += 1
      blocks.push('<hr>')
    } else if (isAlignmentRow(lines[at + 1]) && isTableRow(line)) {
      const head = lines.slice(at, at + 2)
      at += 2
      blocks.push(renderMarkdownTable([...head, ...take(one => (isTableRow(one) && !isAlignmentRow(one) ? one : null))]))
    } else if (depth < DEEPEST_QUOTE && withoutQuoteMark(line) !== null) {
      blocks.push(`<blockquote>${renderLines(take(withoutQuoteMark), depth + 1)}</blockquote>`)
    } else if (listKind) {
      const items = take(one => (listKindOf(one) === listKind ? one.slice(one.indexOf(' ', one.search(/\S/)) + 1) : null))
      const list = items.map(item => `<li>${renderInlineMarkdown(item)}</li>`).join('')
      blocks.push(`<${listKind} class="list">${list}</${listKind}>`)
    } else {
      at += 1
      if (/\S/.test(line)) blocks.push(`<p>${renderInlineMarkdown(line)}</p>`)
    }
  }
  return blocks.join('\n')
}

function withoutQuoteMark(line: string): string | null {
  const mark = /^\s*> ?/.exec(line)
  return mark && line.slice(mark[0].length)
}

function listKindOf(line: string): 'ul' | 'ol' | null {
  if (/^\s*[-*+] /.test(line)) return 'ul'
  return /^\s*\d{1,3}[.)] /.test(line) ? 'ol' : null
}

const isTableRow = (line: string) => line.includes('|')

const isAlignmentRow = (line: string | undefined) =>
  line !== undefined && /^[\s:|-]+$/.test(line) && isTableRow(line)
  && splitTableCells(line).every(cell => /^:?-+:?$/.test(cell))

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

/** These two mark the place of a finished piece, so no text may bring its own. */
const MARK = '\ue000'
const MARK_END = '\ue001'

/** One line, without block elements. */
export function renderInlineMarkdown(text: unknown): string {
  const source = String(text ?? '').replace(/[\ue000\ue001]/g, '')
  const pieces: string[] = []
  const keep = (html: string) => `${MARK}${pieces.push(html) - 1}${MARK_END}`
  const linkTo = (url: string, label: string) =>
    keep(`<a href="${escapeHtml(url)}" rel="noopener noreferrer">${escapeHtml(label)}</a>`)

  const withoutCode = source.replace(/`([^`\n]+)`/g, (_, code: string) => keep(`<code>${escapeHtml(code)}</code>`))
  const withoutLinks = replaceLinks(withoutCode, linkTo).replace(/https?:\/\/[^\s<>"'`)\ue000\ue001]*/g, run => {
    const url = withoutTrailingPunctuation(run, '.,;:!?')
    return isWebLink(url) ? linkTo(url, url) + run.slice(url.length) : run
  })
  let html = escapeHtml(withoutLinks)
    .replace(/\*\*([^*\n]+)\*\*/g, '<strong>$1</strong>')
    .replace(/(?<![*\p{L}\p{N}_])\*([^*\n]+)\*(?!\*)/gu, '<em>$1</em>')
  // A link's text may hold code, which comes back a round later.
  for (let round = 0; round < 5 && html.includes(MARK); round += 1) {
    html = html.replace(/\ue000(\d+)\ue001/g, (_, index: string) => pieces[Number(index)] ?? '')
  }
  return html
}

/** Hands every `[label](address)` with a web address in it to `link`. */
function replaceLinks(text: string, link: (url: string, label: string) => string): string {
  const labelEnd = finder(text, /[\]\n]/g)
  const addressEnd = finder(text, /[)\s\ue000]/g)
  let html = ''
  let done = 0
  let next = 0
  for (let open = text.indexOf('['); open >= 0; open = text.indexOf('[', next)) {
    const close = labelEnd(open + 1)
    const length = close - open - 1
    // A bracket nearer to the end may still begin a link.
    next = length > 300 ? open + 1 : close
    if (length < 1 || length > 300 || !text.startsWith('](', close)) continue
    const end = addressEnd(close + 2)
    if (text[end] !== ')') continue
    next = end + 1
    const url = text.slice(close + 2, end)
    if (!isWebLink(url)) continue
    html += text.slice(done, open) + link(url, text.slice(open + 1, close))
    done = next
  }
  return html + text.slice(done)
}

/** Answers where the pattern fits next. Asked from front to back, it reads the text once. */
function finder(text: string, pattern: RegExp): (from: number) => number {
  let found = -1
  return from => {
    if (found < from) {
      pattern.lastIndex = from
      found = pattern.exec(text)?.index ?? text.length
    }
    return found
  }
}
