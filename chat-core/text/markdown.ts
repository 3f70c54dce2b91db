/**
 * The small markdown of the assistant's answers, the feed and the server's screens. Chat messages have a markup of
 * their own (`markup.ts`), in which `__` is italic; here it is bold. Nothing nests, and nothing can be escaped.
 */

export type MarkdownSpan =
  | { kind: 'text' | 'bold' | 'italic' | 'strike' | 'code'; text: string }
  | { kind: 'link'; text: string; href: string }

export type CellAlignment = 'left' | 'center' | 'right'

export type MarkdownTable = {
  kind: 'table'
  header: MarkdownSpan[][]
  /** May be shorter than the header; the rest is `left`. */
  align: CellAlignment[]
  /** Each with as many cells as the header. */
  rows: MarkdownSpan[][][]
}

export type MarkdownBlock =
  | { kind: 'code'; code: string; language: string }
  | { kind: 'heading'; level: number; inline: MarkdownSpan[] }
  | { kind: 'rule' }
  | MarkdownTable
  | { kind: 'item'; ordered: boolean; index: number | null; depth: number; inline: MarkdownSpan[] }
  | { kind: 'quote'; inline: MarkdownSpan[] }
  | { kind: 'blank' }
  | { kind: 'paragraph'; inline: MarkdownSpan[] }

const HEADING = /^(#{1,6})\s+(.*)$/s
const RULE = /^\s*(?:-{3,}|\*{3,}|_{3,})\s*$/
const ITEM = /^(\s*)(?:[-*•]|(\d+)[.)])\s+(.*)$/s
const QUOTE = /^\s*>\s?(.*)$/s
const PIPE = /^\s*\|/
// What repeats has an end, so that no line can hold up the page.
const SEPARATOR = /^\s{0,20}\|?\s{0,20}:?-+:?\s{0,20}(?:\|\s{0,20}:?-+:?\s{0,20})*\|?\s{0,20}$/

/** A text that is still coming reads well too: an open fence is code, and a table's first line is a table. */
export function parseMarkdownBlocks(text: string): MarkdownBlock[] {
  const lines = text.replaceAll('\r', '').split('\n')
  const blocks: MarkdownBlock[] = []
  let at = 0
  /** The lines from here on for which the test holds. */
  const take = (holds: (line: string) => boolean) => {
    const from = at
    while (at < lines.length && holds(lines[at]!)) at += 1
    return lines.slice(from, at)
  }

  while (at < lines.length) {
    const line = lines[at]!
    const next = lines[at + 1]
    const language = fenceLanguage(line)
    const heading = HEADING.exec(line)
    const item = ITEM.exec(line)
    at += 1
    if (language !== null) {
      const code = take(one => fenceLanguage(one) === null).join('\n')
      at += 1
      blocks.push({ kind: 'code', code, language })
    } else if (heading) {
      blocks.push({ kind: 'heading', level: heading[1]!.length, inline: parseInlineMarkdown(heading[2]!) })
    } else if (RULE.test(line)) {
      blocks.push({ kind: 'rule' })
    } else if (PIPE.test(line) && (next === undefined || SEPARATOR.test(next))) {
      at += 1
      blocks.push(tableOf(line, next, take(one => PIPE.test(one))))
    } else if (item) {
      const [, indent, number, rest] = item
      blocks.push({
        kind: 'item',
        ordered: number !== undefined,
        index: number === undefined ? null : Number(number),
        depth: Math.min(3, Math.floor(indent!.replaceAll('\t', '  ').length / 2)),
        inline: parseInlineMarkdown(rest!),
      })
    } else if (QUOTE.test(line)) {
      const quoted = [line, ...take(one => QUOTE.test(one))].map(one => QUOTE.exec(one)![1])
      blocks.push({ kind: 'quote', inline: parseInlineMarkdown(quoted.join(' ')) })
    } else if (!line.trim()) {
      blocks.push({ kind: 'blank' })
    } else {
      const words = [line, ...take(one => !startsMarkdownBlock(one))].join(' ')
      blocks.push({ kind: 'paragraph', inline: parseInlineMarkdown(words) })
    }
  }
  return blocks
}

/** Whether a line ends the paragraph before it. */
export const startsMarkdownBlock = (line: string) =>
  !line.trim() || fenceLanguage(line) !== null || [HEADING, ITEM, QUOTE, RULE, PIPE].some(form => form.test(line))

/** '' for a fence that names none, null for any other line. */
const fenceLanguage = (line: string) => /^```\s*([\w+-]*)$/.exec(line.trim())?.[1]!.toLowerCase() ?? null

function tableOf(head: string, separator: string | undefined, lines: readonly string[]): MarkdownTable {
  const header = splitTableCells(head).map(parseInlineMarkdown)
  return {
    kind: 'table',
    header,
    align: separator === undefined ? [] : splitTableCells(separator).map(cellAlignment),
    rows: lines.map(line => {
      const cells = splitTableCells(line)
      return header.map((_, column) => parseInlineMarkdown(cells[column] ?? ''))
    }),
  }
}

export const splitTableCells = (line: string): string[] =>
  line.trim().replace(/^\|/, '').replace(/\|$/, '').split('|').map(cell => cell.trim())

export function cellAlignment(cell: string): CellAlignment {
  const text = cell.trim()
  if (!text.endsWith(':')) return 'left'
  return text.startsWith(':') ? 'center' : 'right'
}

/** A star between letters or digits, or between blanks, is a star: "2*3*4 brett, 5 * 2 ovner". */
const STAR = /(?<=[\p{L}\p{N}])\*(?=[\p{L}\p{N}])|(?<=\s)\*(?=\s)/u.source
const STARRED = `(?:[^*\\n]|${STAR}){1,400}`

/** The first form that fits at a place wins. */
const SPANS = new RegExp(
  [
    `\\*\\*(?<bold>${STARRED})\\*\\*`,
    /__(?<bolder>[^_\n]{1,400})__/.source,
    /~~(?<strike>[^~\n]{1,400})~~/.source,
    /`(?<code>[^`\n]{1,400})`/.source,
    // A bracket that was opened inside the address belongs to it.
    /\[(?<link>[^\]\n]{1,200})\]\((?<href>(?:https?:\/\/|\/(?!\/))(?:\([^()\s]{0,2000}\)|[^)\s]){0,2000})\)/.source,
    `(?!${STAR})\\*(?!\\s)(?<italic>${STARRED})(?<!\\s)(?!${STAR})\\*`,
  ].join('|'),
  'gu',
)

export function parseInlineMarkdown(text: string): MarkdownSpan[] {
  const spans: MarkdownSpan[] = []
  let end = 0
  for (const { 0: whole, index, groups = {} } of text.matchAll(SPANS)) {
    if (index > end) spans.push({ kind: 'text', text: text.slice(end, index) })
    spans.push(spanOf(groups))
    end = index + whole.length
  }
  if (end < text.length) spans.push({ kind: 'text', text: text.slice(end) })
  return spans
}

function spanOf({ bold, bolder, strike, code, link, href, italic }: Record<string, string | undefined>): MarkdownSpan {
  if (link !== undefined) return { kind: 'link', text: link, href: href! }
  if (strike !== undefined) return { kind: 'strike', text: strike }
  if (code !== undefined) return { kind: 'code', text: code }
  if (italic !== undefined) return { kind: 'italic', text: italic }
  return { kind: 'bold', text: (bold ?? bolder)! }
}
