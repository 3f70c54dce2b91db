/** What can be read on a page: a search looks through that, and not through its styles, scripts and data. */
import type { Core } from '../../core/core.ts'
import { foldCase } from './nameKey.ts'

/** Larger pages are found by their names alone. */
const MOST_BYTES = 8 * 1024 * 1024
const SNIPPET = 140
const ENTITIES: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', '#39': "'", nbsp: ' ' }

export function keepPageText({ bodies, db }: Core, versionId: string, body: string, mimeType: string): void {
  if (!/^(text\/html|application\/xhtml)/i.test(mimeType) || bodies.size(body) > MOST_BYTES) return
  const text = visibleText(Buffer.from(bodies.bytes(body)).toString())
  db.run('INSERT INTO drive_page_texts (version_id, text, search) VALUES (?, ?, ?)', versionId, text, foldCase(text))
}

function visibleText(page: string): string {
  return page
    .replace(/<!--[\s\S]*?-->|<(script|style|head)\b[\s\S]*?<\/\1\s*>/gi, ' ')
    .replace(/<[^>]*>/g, ' ')
    .replace(/&(#?\w+);/g, (entity, name: string) => ENTITIES[name.toLowerCase()] ?? entity)
    .replace(/\s+/g, ' ')
    .trim()
}

/** The words around the first hit. */
export function snippetOf(text: string, query: string): string {
  const at = Math.max(0, foldCase(text).indexOf(query) - SNIPPET / 3)
  const start = at && text.indexOf(' ', at) + 1
  return `${start ? '… ' : ''}${text.slice(start, start + SNIPPET).trim()}${start + SNIPPET < text.length ? ' …' : ''}`
}
