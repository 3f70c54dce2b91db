/** Typed sections as agents use them: read within a budget, written one by one. */
import { normalizeSections } from './contract.ts'
import { checkRecord, checkPartId, checkText, checkWord, fail, isGiven, present, readIds } from './fields.ts'
import { cutText, estimateTokens, utf8Length } from './text.ts'
import type { ArtifactDocument, PartChange, SectionType } from './types.ts'

/**
 * Used when max_tokens is missing or not a whole number, so 12.5 and the text '500' both end up
 * here.
 */
const USUAL_BUDGET = 3000

/**
 * The unknown fields are checked in readSections; `revision` is only passed on to the answer.
 */
export type SectionQuery = { section_ids?: unknown; max_tokens?: unknown; cursor?: unknown; revision?: number | null }

/** Section texts up to a number of tokens. A first section that alone is too long is cut. */
export function readSections(document: ArtifactDocument | null, query: SectionQuery = {}) {
  if (!document) fail('Ingen artifact å lese seksjoner fra.')
  const { sections = [] } = document
  if (sections.length === 0) {
    fail('Denne siden har ingen typede seksjoner. Les hele dokumentet, eller legg til seksjoner med artifacts_save.')
  }
  // Whole numbers are moved into the range instead of refused: 50 becomes 100, and 50,000 becomes
  // 20,000.
  const budget = Number.isInteger(query.max_tokens)
    ? Math.min(20_000, Math.max(100, query.max_tokens as number))
    : USUAL_BUDGET
  const { requested, found, missing } = readIds(query.section_ids, sections, {
    noList: 'section_ids: forventet en liste med seksjons-ID-er.',
    empty: 'section_ids: oppgi minst én seksjons-ID, eller utelat feltet for alle.',
  })
  // The cursor is a section id, looked up among the sections asked for. A follow-up call must
  // therefore request the same ids, or the cursor may not be found.
  const start = isGiven(query.cursor) ? found.findIndex(({ id }) => id === query.cursor) : 0
  if (start < 0) fail(`cursor: «${String(query.cursor)}» er ikke blant seksjonene som ble spurt om.`)

  const read = []
  let spent = 0
  let next: string | undefined
  for (const { id, type, title, hash, text, summary } of found.slice(start)) {
    const cost = estimateTokens(text)
    // With a budget of 3000 and costs of 1200, 1500 and 700, the first two make 2700 and the third
    // would make 3400, so its id becomes the next cursor. Reading stops there even if a later
    // section would fit, which keeps the answer an unbroken run.
    if (spent + cost <= budget) {
      read.push({ id, type, title, hash, text, ...present({ summary }) })
      spent += cost
      continue
    }
    next = id
    if (read.length === 0) {
      // The cut reckons with four units of text per token, so a budget of 3000 allows 12,000. The
      // two byte counts tell the reader how much of the section was returned.
      const beginning = cutText(text, budget * 4)
      const bytes = { bytes_total: utf8Length(text), bytes_returned: utf8Length(beginning) }
      read.push({ id, type, title, hash, text: beginning, truncated: true, ...bytes })
      spent = estimateTokens(beginning)
    }
    break
  }
  // A null or missing revision is left out here and in every citation.
  const version = present({ revision: query.revision ?? undefined })
  return {
    ...version,
    sections: read,
    citations: read.map(({ id, title, hash }) => ({ section_id: id, title, hash, ...version })),
    requested,
    returned: read.length,
    ...present({ missing }),
    truncated: next !== undefined,
    ...present({ next_cursor: next }),
    tokens_estimated: spent,
    budget,
    estimated: true,
    ...present({
      note: next
        && 'Svaret er avkuttet. Les videre med next_cursor, eller hev max_tokens — ikke gjett på det som mangler.',
    }),
  }
}

export type SectionOperation = {
  op?: 'set' | 'append' | 'remove'
  id: string
  /** Refuses the operation when somebody has changed the section since it was read. */
  expected_hash?: string
  type?: SectionType
  title?: string
  summary?: string
  text?: string
  content?: string
}

/**
 * Runs the operations in order on a working map, so a later one sees what earlier ones did. Any
 * failure throws before a document is returned, and the one passed in stays as it was.
 */
export function applySectionOperations(
  document: ArtifactDocument | null,
  operations: readonly SectionOperation[],
): { document: ArtifactDocument; changed: PartChange[] } {
  if (!document) fail('Ingen artifact å endre.')
  if (!Array.isArray(operations) || operations.length < 1 || operations.length > 200) {
    fail('section_operations: oppgi mellom 1 og 200 operasjoner.')
  }
  // Kept unchanged while operations run. Hashes are compared with this state, so a set and an
  // append on the same section can both send the hash that was read.
  const asRead = new Map((document.sections ?? []).map(section => [section.id, section]))
  // The copy shares its section objects with the document, so each operation must put in a new
  // object and not alter one in place.
  const sections = new Map<string, Record<string, unknown>>(asRead)
  const changed = operations.map((value, index): PartChange => {
    const field = `section_operations[${index}]`
    const operation = checkRecord(value, `Ugyldig ${field}.`)
    const op = checkWord(operation.op, `${field}.op`, ['set', 'append', 'remove'], 'set')
    const id = checkPartId(operation.id, `${field}.id`)
    const hash = asRead.get(id)?.hash
    // A hash sent for a section that does not exist is refused too, whereas leaving it out skips
    // the comparison.
    if (isGiven(operation.expected_hash) && operation.expected_hash !== hash) {
      fail(
        `${field}: seksjonen «${id}» har endret seg siden du leste den `
        + `(${hash ? `hash ${hash}` : 'seksjonen finnes ikke'}). Les seksjonen igjen før du skriver.`,
      )
    }
    const section = sections.get(id)
    if (op === 'set') {
      // Null or a missing field keeps the old value, while an empty string replaces it. An
      // existing section keeps its place in the map, and a new one goes last.
      sections.set(id, {
        ...section,
        id,
        type: isGiven(operation.type) ? operation.type : section?.type,
        title: operation.title ?? section?.title,
        summary: operation.summary ?? section?.summary,
        text: operation.text ?? section?.text,
        content: operation.content ?? section?.content,
      })
      return { id, op: section ? 'set' : 'add' }
    }
    if (op === 'remove') {
      // `delete` answers false when nothing was there, which also catches a second removal in the
      // same batch.
      if (!sections.delete(id)) fail(`${field}: seksjonen «${id}» finnes ikke.`)
      return { id, op }
    }
    if (!section) fail(`${field}: kan ikke legge til i «${id}», som ikke finnes. Bruk op=set for en ny seksjon.`)
    // The limit here is for the added piece alone, and an append without text is refused.
    const text = checkText(operation.text, `${field}.text`, 204_800, true)
    // 'A' and 'B' are joined with a blank line between them; a section without text gets 'B' with
    // no blank line before it.
    sections.set(id, { ...section, text: section.text ? `${String(section.text)}\n\n${text}` : text })
    return { id, op }
  })
  // Sections are checked together at the end, so one may be incomplete between two operations as
  // long as the last state is valid.
  return { document: { ...document, sections: normalizeSections([...sections.values()]) }, changed }
}
