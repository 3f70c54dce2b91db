/** What a new version would drop, in words for whoever is about to save it. */
import { countMissing, removedParts } from './diff.ts'
import { productLabel } from './products.ts'
import { clipText, cutText, distinctLines } from './text.ts'
import type { ActivityEvent, ArtifactDocument } from './types.ts'

/** A rewrite counts as a loss from this many lines or rows on, when they are at least half of all. */
const MANY = 10
const HALF = 0.5

/**
 * Collects one sentence for each kind of loss, and an empty list means nothing to warn about. With
 * either side missing there is nothing to compare, so a first version gives no losses, and neither
 * does a null after.
 */
export function contentLosses(before: ArtifactDocument | null, after: ArtifactDocument | null): string[] {
  if (!before || !after) return []
  const losses: string[] = []
  // Matched by id: a renamed step isn't lost, but one that comes back under a new id is.
  const steps = removedParts(before.tasks, after.tasks)
  if (steps.length > 0) {
    losses.push(`${steps.length} steg forsvinner: ${nameSome(steps.map(({ title }) => clipText(title, 60)))}`)
  }
  const lines = distinctLines(before.content)
  const linesGone = countMissing(lines, distinctLines(after.content))
  // Both limits must be met. Losing 12 of 20 lines is reported, 12 of 30 is too small a share, and
  // 9 of 9 is too few. Lines that merely move don't count.
  if (linesGone >= MANY && linesGone >= HALF * lines.size) {
    losses.push(`${linesGone} av ${lines.size} innholdslinjer forsvinner`)
  }
  const [rows, rowsLeft] = [before.rows?.length ?? 0, after.rows?.length ?? 0]
  // Rows are compared by number, not by content. From 30 rows, 14 left is reported and 15 left
  // isn't, since what remains must be under half.
  if (rows - rowsLeft >= MANY && rowsLeft < HALF * rows) {
    losses.push(`${rows - rowsLeft} av ${rows} tabellrader forsvinner`)
  }
  // Tells of fields that are emptied; a new value in place of the old one is no loss.
  for (const field of ['summary', 'task_key', 'epic', 'owner'] as const) {
    if (before[field] && !after[field]) losses.push(`${field} tømmes («${clipText(before[field])}»)`)
  }
  // Reported when the whole list goes, not when it gets shorter.
  if (before.resource_links && !after.resource_links) {
    losses.push(`${before.resource_links.length} lenker til bevis forsvinner`)
  }
  // Without data in the new version the lookup gives undefined, so all the old bindings count as
  // lost.
  const numbers = (before.data?.bindings ?? []).filter(name => !after.data?.bindings.includes(name))
  if (numbers.length > 0) losses.push(`${numbers.length} levende tall forsvinner: ${numbers.join(', ')}`)
  return [
    ...losses,
    ...sectionLosses(before, after),
    ...changeLosses(before, after),
    ...boardLosses(before, after),
    ...tabLosses(before, after, { minLines: MANY, share: HALF }),
  ]
}

/**
 * Judges sections, decisions and relations one by one, but product and open questions just by
 * whether they are still there.
 */
export function sectionLosses(before: ArtifactDocument, after: ArtifactDocument): string[] {
  const losses: string[] = []
  const sections = removedParts(before.sections, after.sections)
  if (sections.length > 0) {
    losses.push(`${countOf(sections, 'seksjon', 'seksjoner')} forsvinner: ${nameSome(sections.map(({ title }) => title))}`)
  }
  const decisions = removedParts(before.decisions, after.decisions)
  if (decisions.length > 0) {
    const named = decisions.slice(0, 5).map(({ decision }) => `«${cutText(decision, 60)}»`)
    losses.push(`${countOf(decisions, 'beslutning', 'beslutninger')} forsvinner: ${named.join(', ')}`)
  }
  // Relations have no id, so kind and target stand in for it. A new label is no loss, but a new
  // kind for the same target is.
  const left = new Set(after.relations?.map(({ kind, target }) => `${kind}:${target}`))
  const relations = (before.relations ?? []).filter(({ kind, target }) => !left.has(`${kind}:${target}`))
  if (relations.length > 0) losses.push(`${countOf(relations, 'relasjon', 'relasjoner')} forsvinner`)
  if (before.product && !after.product) {
    losses.push(`produkttilhørigheten tømmes («${productLabel(before.product)}»)`)
  }
  if (before.open_questions && !after.open_questions) {
    losses.push(`${before.open_questions.length} åpne spørsmål forsvinner`)
  }
  return losses
}

export function changeLosses(before: ArtifactDocument, after: ArtifactDocument): string[] {
  const losses: string[] = []
  const gone = removedParts(before.changes, after.changes)
  if (gone.length > 0) {
    losses.push(`${countOf(gone, 'endring', 'endringer')} forsvinner fra feeden: ${nameSome(gone.map(({ id }) => id))}`)
  }
  // Switching to another mode isn't a loss; dropping the setting is.
  if (before.doc_sync && !after.doc_sync) losses.push(`doc_sync tømmes (siden sto på «${before.doc_sync.mode}»)`)
  return losses
}

/** Steps that lose their holder without an event that says so, and a trail that gets shorter. */
export function boardLosses(before: ArtifactDocument, after: ArtifactDocument): string[] {
  const losses: string[] = []
  const [trail, newTrail] = [before.activity ?? [], after.activity ?? []]
  // Old events are left out below, so that a release from long ago can't excuse a holder who
  // disappears now.
  const known = new Set(trail.map(eventKey))
  const givenUp = new Set(
    newTrail
      .filter(event => ['released', 'finished', 'blocked'].includes(event.event) && !known.has(eventKey(event)))
      .map(({ step }) => step),
  )
  const steps = new Map(after.tasks.map(task => [task.id, task]))
  // A step is orphaned when it had a holder, still exists with the same status, has no holder now,
  // and got no new event that gives it up. A step that is removed doesn't count here, as
  // contentLosses already names it, and a changed status explains the missing holder.
  const orphans = before.tasks.filter(({ id, status, assignment }) => {
    const step = steps.get(id)
    return assignment && step?.status === status && !step.assignment && !givenUp.has(id)
  })
  if (orphans.length > 0) {
    const named = orphans.map(({ id, assignment }) => `«${id}» (${assignment!.agent.id})`)
    losses.push(`${orphans.length} steg mister ${orphans.length === 1 ? 'eieren sin' : 'eierne sine'}: ${firstFive(named)}`)
  }
  // Compares lengths alone: 40 events against 37 gives 3 lost, while events swapped for others in
  // equal number go unnoticed.
  const lost = trail.length - newTrail.length
  if (lost > 0) losses.push(`${lost} av ${trail.length} hendelser forsvinner fra sporet`)
  return losses
}

/**
 * An event has no id, so these four values identify it. A missing agent becomes null in the JSON,
 * which lets two events without one match.
 */
const eventKey = ({ at, event, step, agent }: ActivityEvent) => JSON.stringify([at, event, step, agent?.id])

/**
 * Names the tabs that are gone, then those that stay but lose much of their content. The caller
 * sets the limits, and both must be reached. Keep minLines at 1 or more: with 0, an empty tab
 * would be reported as losing 0 of 0 lines.
 */
export function tabLosses(
  before: ArtifactDocument,
  after: ArtifactDocument,
  { minLines, share }: { minLines: number; share: number },
): string[] {
  const gone = removedParts(before.tabs, after.tabs)
  const tabs = new Map(after.tabs?.map(tab => [tab.id, tab]))
  return [
    ...(gone.length > 0
      ? [`${countOf(gone, 'fane', 'faner')} forsvinner: ${nameSome(gone.map(({ title }) => title))}`]
      : []),
    ...(before.tabs ?? []).flatMap(({ id, title, content }) => {
      // Tabs that are gone have been named above.
      const tab = tabs.get(id)
      if (!tab) return []
      const lines = distinctLines(content)
      const lost = countMissing(lines, distinctLines(tab.content))
      return lost >= minLines && lost >= share * lines.size ? [`fanen «${title}» mister ${lost} av ${lines.size} linjer`] : []
    }),
  ]
}

const countOf = (things: readonly unknown[], one: string, many: string) =>
  `${things.length} ${things.length === 1 ? one : many}`

const nameSome = (names: readonly string[]) => firstFive(names.map(name => `«${name}»`))

/**
 * Seven names become five and " …". The messages put the full number in front, so the reader still
 * learns how many there are.
 */
const firstFive = (texts: readonly string[]) => texts.slice(0, 5).join(', ') + (texts.length > 5 ? ' …' : '')
