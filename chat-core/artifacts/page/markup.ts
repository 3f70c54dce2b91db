const ENTITIES: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

/** Every text of a document goes into its page through here. What isn't there is ''. */
export function escapeHtml(value: unknown): string {
  const text = String(value ?? '')
  return /[&<>"']/.test(text) ? text.replace(/[&<>"']/g, character => ENTITIES[character]!) : text
}

/**
 * Puts the pieces that there are below each other. They are added up, since `join` copies a long page each time, and
 * pages are put together in several steps.
 */
export function joinLines(pieces: readonly (string | false | null | undefined)[]): string {
  let lines = ''
  for (const piece of pieces) if (piece) lines += lines ? `\n${piece}` : piece
  return lines
}
