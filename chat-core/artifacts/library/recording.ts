import { isRecord } from '../../values.ts'
import { changeSummary, markDocumented, normalizeDocSync, upsertChange } from '../document/changes.ts'
import { fail } from '../document/fields.ts'
import type { DocumentationMark } from '../document/types.ts'
import { mergeAndSave, type Merging } from './merging.ts'

export type RecordArguments = {
  file_id: string
  revision?: unknown
  change?: unknown
  /** Marks the page as brought up to date with the change, or as something else. */
  documented?: { status?: DocumentationMark; note?: string } | null
  /** Null takes it away. */
  doc_sync?: unknown
}

/** Puts a code change into a page's feed. */
export async function recordPageChange(merging: Merging, { revision, change, documented, doc_sync }: RecordArguments) {
  if (!isRecord(change)) fail('Oppgi endringen som skal registreres.')
  const { saved, document, extra } = await mergeAndSave(merging, {
    need: 'Denne siden har ingen redigerbart dokument. Åpne den i Zelto.',
    // Nothing but the feed changes here, and a full one has to let go of its oldest entry.
    allow_loss: true,
    check({ file }) {
      if (revision !== file.revision) fail('Les siste versjon før du registrerer en endring.')
    },
    change(current) {
      let next = upsertChange(current, change)
      const id = String(change.id).trim()
      // Older than everything that is kept, it fell out at once.
      if (!next.changes?.some(entry => entry.id === id)) fail(`changes: «${id}» finnes ikke på siden.`)
      if (documented) {
        const { status, note } = documented
        next = markDocumented(next, id, { status: status || 'updated', note: note ?? '' })
      }
      if (doc_sync !== undefined) {
        const sync = normalizeDocSync(doc_sync)
        next = { ...next, doc_sync: sync && { ...sync, updated_at: new Date().toISOString() } }
      }
      return { document: next, id }
    },
  })
  return { ...saved, change: document.changes!.find(({ id }) => id === extra.id), changes: changeSummary(document) }
}
