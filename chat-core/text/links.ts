/** A piece of a message's text; with a `url` it is a link, and a `label` shows in place of its address. */
export type TextPart = { text: string; url?: string; label?: string }

/** Splits a text at its links. The parts cover it in order. */
export function linkify(text: string): TextPart[] {
  const parts: TextPart[] = []
  let end = 0
  for (const match of text.matchAll(/(?:https?:\/\/|www\.)[^\s<>"'«»]+/gi)) {
    const link = withoutTrailingPunctuation(match[0])
    if (!link) continue
    if (match.index > end) parts.push({ text: text.slice(end, match.index) })
    const url = /^www\./i.test(link) ? `https://${link}` : link
    const label = codeHostLinkLabel(url)
    const before = parts.at(-1)
    // Whoever pastes such a link often types its short name in front of it.
    if (label && before && !before.url) before.text = stripTrailingText(before.text, label)
    parts.push(label ? { text: link, url, label } : { text: link, url })
    end = match.index + link.length
  }
  if (end < text.length) parts.push({ text: text.slice(end) })
  return parts
}

/** The first `https` address in a text, or ''. */
export const firstLink = (text: string): string => withoutTrailingPunctuation(/https:\/\/[^\s<>]+/.exec(text)?.[0] ?? '')

/** What a text says around a link that is shown by other means. Brackets that held nothing else go with it. */
export function withoutLink(text: string, link: string): string {
  const at = link ? text.indexOf(link) : -1
  if (at < 0) return text
  let before = text.slice(0, at)
  let after = text.slice(at + link.length)
  if (/[([]$/.test(before) && /^[)\]]/.test(after)) [before, after] = [before.slice(0, -1), after.slice(1)]
  if (/^[.,;:!?]/.test(after)) before = before.trimEnd()
  const rest = `${before}${after}`.trim()
  return /^[.,;:!?]*$/.test(rest) ? '' : rest
}

/** `app#42` for a pull request or an issue on GitHub. */
export function codeHostLinkLabel(url: string): string | undefined {
  const path = /^https?:\/\/(?:www\.)?github\.com\/([^?#\s]+)(?:[?#]\S*)?$/i.exec(url)?.[1] ?? ''
  const match = /^[^/]+\/([^/]+)\/(?:pull|issues)\/(\d+)\/?$/i.exec(path)
  return match ? `${match[1]}#${match[2]}` : undefined
}

/** Takes a trailing copy of `tail` off the text and leaves one blank in its place. */
export function stripTrailingText(text: string, tail: string): string {
  const trimmed = text.trimEnd()
  if (!trimmed.toLowerCase().endsWith(tail.toLowerCase())) return text
  return `${trimmed.slice(0, trimmed.length - tail.length).trimEnd()} `
}

/**
 * A bracket that was opened inside the link belongs to it, as in ".../Brød_(mat)".
 * A loop and no pattern: on a long run of "!" a pattern would start again at each of them.
 */
export function withoutTrailingPunctuation(link: string, marks = '.,;:!?)]'): string {
  const paired = Math.max(lastPairEnd(link, '(', ')'), lastPairEnd(link, '[', ']'))
  let end = link.length
  while (end > paired && marks.includes(link[end - 1]!)) end -= 1
  return link.slice(0, end)
}

/** Where the last pair of brackets ends, or 0. */
function lastPairEnd(text: string, open: string, close: string): number {
  let opened = 0
  let end = 0
  for (let at = text.indexOf(open); at >= 0 && at < text.length; at += 1) {
    if (text[at] === open) opened += 1
    else if (text[at] === close && opened > 0) [opened, end] = [opened - 1, at + 1]
  }
  return end
}
