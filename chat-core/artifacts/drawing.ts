import { BrokenRule } from './document/fields.ts'
import { normalizeArtifact } from './document/normalize.ts'
import type { ArtifactDocument } from './document/types.ts'
import { renderArtifactPage } from './page/page.ts'

/** A document that keeps the rules, and its page, or the rule that the page breaks: '' when something else went wrong. */
export type DrawnPage = { document: ArtifactDocument } & ({ html: string } | { html: null; problem: string })

/** Rejects, with a text for the writer, what breaks the rules. A large page takes tenths of a second. */
export type DrawPage = (document: unknown) => Promise<DrawnPage>

export const drawPage: DrawPage = async written => {
  const document = normalizeArtifact(written)
  try {
    return { document, html: renderArtifactPage(document) }
  } catch (error) {
    return { document, html: null, problem: error instanceof BrokenRule ? error.message : '' }
  }
}
