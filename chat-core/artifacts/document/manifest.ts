/*
 * Condenses a document into a manifest that describes its parts without carrying their text.
 * Sections are given with size, token estimate and hash, decisions without their rationale, and
 * tasks as counts with a list of open ones. Empty optional fields are dropped through present,
 * while the core fields stay even when empty. manifestWithTabs builds on buildManifest and adds
 * the tab summaries when the document has tabs.
 */
import { fail, present } from './fields.ts'
import { productLabel } from './products.ts'
import { bodyTabTitle, tabSummaries } from './tabs.ts'
import { estimateTokens, utf8Length } from './text.ts'
import type { ArtifactDocument } from './types.ts'

/** The overview that an agent reads before anything else: what there is, how long it is, and the hashes to write with. */
export function buildManifest(document: ArtifactDocument | null, { revision }: { revision?: number | null } = {}) {
  // Throws BrokenRule, and because fail never returns, document counts as present from here on.
  // manifestWithTabs fails the same way.
  if (!document) fail('Ingen artifact å lage manifest av.')
  const { sections = [], decisions = [], tasks, content, product, status, archive } = document
  // The open list stops at 40, but total and done count every task: with 50 open, 10 are missing
  // from the list and still show in the numbers. Revision 0 is kept, as present drops just
  // undefined, '' and empty lists.
  return {
    schema: document.schema,
    contract: document.contract ?? 1,
    title: document.title,
    kind: document.kind,
    format: document.format,
    summary: document.summary,
    ...present({
      revision: revision ?? undefined,
      product,
      product_label: product && productLabel(product),
      area: document.area,
      task_key: document.task_key,
      epic: document.epic,
      owner: document.owner,
      status,
      archive,
      tags: document.tags,
      reviewed_at: document.reviewed_at,
      review_due: document.review_due,
    }),
    sections: sections.map(({ id, type, title, summary, text, content: markup = '', hash, reviewed_at }) => ({
      id,
      type,
      title,
      summary,
      bytes: utf8Length(text) + utf8Length(markup),
      tokens_estimated: estimateTokens(text + markup),
      hash,
      ...present({ reviewed_at }),
    })),
    decisions: decisions.map(({ id, decision, section_id, review_trigger, rejected_options, decided_at }) => ({
      id,
      decision,
      ...present({ section_id, review_trigger, rejected: rejected_options?.length, decided_at }),
    })),
    ...present({ relations: document.relations, open_questions: document.open_questions }),
    tasks: {
      total: tasks.length,
      done: tasks.filter(task => task.status === 'done').length,
      open: tasks
        .filter(task => task.status !== 'done')
        .slice(0, 40)
        .map(({ id, title, status: step }) => ({ id, title, status: step })),
    },
    body: sections.length > 0 ? 'sections' : 'content',
    body_tokens_estimated: estimateTokens(content),
    tokens_estimated: true,
  }
}

/** The manifest as agents get it: with the tabs of a page that has some. */
export const manifestWithTabs = (document: ArtifactDocument | null, options?: { revision?: number | null }) => ({
  ...buildManifest(document, options),
  ...(document?.tabs && { body_tab: bodyTabTitle(document), tabs: tabSummaries(document) }),
})
