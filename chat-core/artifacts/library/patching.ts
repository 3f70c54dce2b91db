/** Changes of single sections and tabs, beside others who write elsewhere on the page. */
import { recordOf } from '../../values.ts'
import { checkWord, conflict, fail, isGiven } from '../document/fields.ts'
import { contentLosses } from '../document/losses.ts'
import { manifestWithTabs } from '../document/manifest.ts'
import { normalizeArtifact } from '../document/normalize.ts'
import { applySectionOperations, type SectionOperation } from '../document/sections.ts'
import { applyTabOperations, tabConflict, type TabOperation } from '../document/tabs.ts'
import { documentStatuses, type ArtifactDocument, type PartChange } from '../document/types.ts'
import { mergeAndSave, type Merging } from './merging.ts'
import { mayWrite } from './saving.ts'

export type PatchArguments = {
  file_id: string
  expected_revision?: unknown
  section_operations?: SectionOperation[] | null
  tab_operations?: TabOperation[] | null
  status?: unknown
  agent?: unknown
}

/** What an operation aims at, read before anybody has checked it. */
type Aim = { key: string; id: string; op: unknown; isGuarded: boolean }

export async function patchPage(merging: Merging, given: PatchArguments) {
  const { expected_revision: expected, agent } = given
  const sections = given.section_operations ?? []
  const tabs = given.tab_operations ?? []
  if (!Array.isArray(sections) || !Array.isArray(tabs) || sections.length + tabs.length < 1) {
    fail('Oppgi section_operations, tab_operations eller begge.')
  }
  const status = isGiven(given.status) ? checkWord(given.status, 'status', documentStatuses) : undefined
  const aims = [...sections.map(aimOf('section')), ...tabs.map(aimOf('tab'))]
  const rewrites = aims.filter(({ op }) => op !== 'append')
  const at = new Date()
  let rebasedFrom: unknown

  const { saved, document, extra, merged } = await mergeAndSave(merging, {
    need: 'Denne siden har ingen redigerbart dokument å endre. Åpne den i Zelto.',
    // What a patch may drop is judged below, where it is known what it meant to remove.
    allow_loss: true,
    check({ file, document: current }) {
      if (!mayWrite(file)) fail('Du kan ikke endre denne artifacten.')
      const { revision } = file
      if (expected === revision) return
      const hashes = hashesOf(current)
      const isKnown = Number.isInteger(expected)
      if (!isKnown || rewrites.some(({ key, isGuarded }) => !isGuarded && hashes.has(key))) {
        fail(`Siden står på revisjon ${revision}${isKnown ? `, ikke ${String(expected)}` : ''}. Les manifestet på nytt `
          + 'før du skriver — eller oppgi expected_hash for delen du skriver, så flettes skrivet inn.')
      }
      rebasedFrom = expected
    },
    parts(current) {
      const hashes = hashesOf(current)
      return rewrites.map(({ key }) => [key, hashes.get(key) ?? 'absent'])
    },
    moved: (key, current) => partMoved(key, current),
    change(current) {
      const bySection = sections.length > 0
        ? applySectionOperations(current, sections)
        : { document: current, changed: [] as PartChange[] }
      const byTab = tabs.length > 0 ? applyTabOperations(bySection.document, tabs, { agent, at }) : null
      const next = normalizeArtifact({ ...(byTab ?? bySection).document, ...(status && { status }) })
      refuseLosses(current, next, aims)
      return { document: next, changed: bySection.changed, changedTabs: byTab?.changed }
    },
  })
  const revision = saved.file?.revision ?? null
  return {
    file: saved.file,
    new_revision: revision,
    changed: extra.changed,
    ...(extra.changedTabs && { changed_tabs: extra.changedTabs }),
    ...(rebasedFrom !== undefined && { rebased_from: rebasedFrom }),
    ...(merged && { merged }),
    manifest: manifestWithTabs(document, { revision }),
  }
}

const aimOf = (kind: 'section' | 'tab') => (operation: unknown): Aim => {
  const { id, op, expected_hash: hash } = recordOf(operation)
  const name = String(id ?? '').trim()
  return { key: `${kind}:${name}`, id: name, op, isGuarded: isGiven(hash) }
}

const hashesOf = ({ sections = [], tabs = [] }: ArtifactDocument) =>
  new Map<string, string>([
    ...sections.map(({ id, hash }) => [`section:${id}`, hash] as const),
    ...tabs.map(({ id, hash }) => [`tab:${id}`, hash] as const),
  ])

function partMoved(key: string, { sections, tabs }: ArtifactDocument): Error {
  const id = key.slice(key.indexOf(':') + 1)
  if (key.startsWith('tab:')) return tabConflict(tabs?.find(tab => tab.id === id), id)
  const title = sections?.find(section => section.id === id)?.title ?? id
  return conflict(
    `Seksjonen «${title}» ble endret av noen andre mens du skrev. Les seksjonen på nytt før du skriver.`,
    { code: 'section_moved' as const, section: id },
  )
}

/** Tabs that were written, and sections that were removed by name, are as their writer wants them. */
function refuseLosses(before: ArtifactDocument, after: ArtifactDocument, aims: readonly Aim[]): void {
  const written = new Set(aims.filter(({ key }) => key.startsWith('tab:')).map(({ id }) => id))
  const removed = new Set(aims.filter(({ key, op }) => key.startsWith('section:') && op === 'remove').map(({ id }) => id))
  const otherTabs = ({ tabs }: ArtifactDocument) => tabs?.filter(({ id }) => !written.has(id))
  const losses = contentLosses(
    { ...before, tabs: otherTabs(before), sections: before.sections?.filter(({ id }) => !removed.has(id)) },
    { ...after, tabs: otherTabs(after) },
  )
  if (losses.length > 0) {
    fail(`Endringen ville fjernet innhold: ${losses.join('; ')}. Les siden og ta med det som skal bli stående.`)
  }
}
