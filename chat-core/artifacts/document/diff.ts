/** What differs between two versions of a document. */
import { present } from './fields.ts'
import { distinctLines } from './text.ts'
import type { ArtifactDecision, ArtifactDocument, ArtifactSection, ArtifactTab, ArtifactTask } from './types.ts'

/**
 * Follows the object that diffDocuments returns. The groups that go through whenAny are optional
 * in it, so readers must expect them to be missing.
 */
export type DocumentDiff = ReturnType<typeof diffDocuments>

/** A side that isn't there counts as an empty document. */
type Side = Partial<ArtifactDocument> | null | undefined

/**
 * Fields compared as plain text, where a missing value equals ''. Archive and tags aren't plain
 * text and get their own entries in diffDocuments.
 */
const COMPARED = [
  'title', 'summary', 'status', 'owner', 'epic', 'task_key', 'format', 'kind', 'language', 'product', 'area',
  'reviewed_at', 'review_due',
] as const

/**
 * Matches tasks, sections, decisions, changes and tabs by id, so moving a part without editing it
 * shows no difference. Fields, steps, content and progress are in the answer even when nothing
 * differs; the other groups appear when they have something to tell.
 */
export function diffDocuments(before: Side, after: Side) {
  const [old, next] = [before ?? {}, after ?? {}]
  const values = (side: Partial<ArtifactDocument>): [string, string][] => [
    ...COMPARED.map((name): [string, string] => [name, side[name] ?? '']),
    ['archive', side.archive?.reason ?? ''],
    ['tags', side.tags?.join(', ') ?? ''],
  ]
  // Both sides get their names from the same function, which is why the lookup below can't miss.
  // Tags are compared as joined text: "a, b" against "b, a" counts as a change.
  const newValues = new Map(values(next))
  const changedValues = values(old)
    .map(([name, from]) => [name, { from, to: newValues.get(name)! }] as const)
    .filter(([, { from, to }]) => from !== to)
  const steps = compareParts(old.tasks, next.tasks)
  const changes = compareParts(old.changes, next.changes)
  const [oldLines, newLines] = [distinctLines(old.content ?? ''), distinctLines(next.content ?? '')]
  // One step can stand under both status and edited. Sections and decisions share one whenAny, so
  // a single changed decision brings an empty set of section lists along.
  return {
    fields: Object.fromEntries(changedValues),
    steps: {
      added: steps.added.map(stepOf),
      removed: steps.removed.map(stepOf),
      status: steps.kept
        .filter(([from, to]) => from.status !== to.status)
        .map(([from, { id, title, status }]) => ({ id, title, from: from.status, to: status })),
      edited: steps.kept
        .filter(([from, to]) => from.title !== to.title || from.detail !== to.detail)
        .map(([, { id, title }]) => ({ id, title })),
    },
    ...whenAny({
      sections: listParts(old.sections, next.sections, sectionOf, ({ hash }) => hash),
      // Every record has its fields in one order.
      decisions: listParts(old.decisions, next.decisions, decisionOf, JSON.stringify),
    }),
    ...whenAny({
      changes: {
        added: changes.added.map(({ id, state, doc }) => ({ id, state, doc })),
        removed: changes.removed.map(({ id, state }) => ({ id, state })),
        documented: changes.kept
          .filter(([from, to]) => from.doc !== to.doc || from.state !== to.state)
          .map(([from, { id, doc, state }]) => ({ id, from: from.doc, to: doc, state })),
      },
    }),
    ...whenAny({ tabs: diffTabs(old, next) }),
    content: { added: countMissing(newLines, oldLines), removed: countMissing(oldLines, newLines) },
    progress: { before: progressOf(old), after: progressOf(next) },
  }
}

/** `by` is who changed it last. */
export function diffTabs(before: Side, after: Side) {
  // Takes missing sides itself, as it can be called without diffDocuments. The stored hashes
  // decide what changed; the contents aren't read.
  const { added, removed, kept } = compareParts(before?.tabs, after?.tabs)
  return {
    added: added.map(tabOf),
    removed: removed.map(tabOf),
    changed: kept
      .filter(([from, to]) => from.hash !== to.hash)
      .map(([, tab]) => ({ ...tabOf(tab), ...present({ by: tab.updated_by }) })),
  }
}

const stepOf = ({ id, title, status }: ArtifactTask) => ({ id, title, status })
const sectionOf = ({ id, title, type }: ArtifactSection) => ({ id, title, type })
const decisionOf = ({ id, decision }: ArtifactDecision) => ({ id, decision })
const tabOf = ({ id, title }: ArtifactTab) => ({ id, title })

/**
 * A side without tasks gives 0 of 0, so check total before dividing by it.
 */
function progressOf({ tasks = [] }: Partial<ArtifactDocument>) {
  return { done: tasks.filter(({ status }) => status === 'done').length, total: tasks.length }
}

type Parts<Part> = readonly Part[] | undefined

/** `kept` has each part as it was and as it is. */
function compareParts<Part extends { id: string }>(before: Parts<Part>, after: Parts<Part>) {
  // A missing list makes an empty map. Should an id occur twice in the old list, the last one
  // wins.
  const old = new Map(before?.map(part => [part.id, part]))
  // Added is the removal seen from the other side. Before [a, b] and after [b, c] give added c,
  // removed a, and kept with the old and the new b. Kept and added follow the new order, removed
  // the old one.
  return {
    added: removedParts(after, before),
    removed: removedParts(before, after),
    kept: (after ?? []).filter(({ id }) => old.has(id)).map((part): [Part, Part] => [old.get(part.id)!, part]),
  }
}

/** The parts whose id is gone. */
export function removedParts<Part extends { id: string }>(before: Parts<Part>, after: Parts<Part>): Part[] {
  // Without a new list this set is empty, and every old part counts as gone.
  const left = new Set(after?.map(({ id }) => id))
  return (before ?? []).filter(({ id }) => !left.has(id))
}

/**
 * contentOf decides whether a kept part changed, entryOf what is told about it. Changed parts are
 * described as they are now, so a retitled section appears under its new title.
 */
function listParts<Part extends { id: string }, Entry>(
  before: Parts<Part>,
  after: Parts<Part>,
  entryOf: (part: Part) => Entry,
  contentOf: (part: Part) => string,
) {
  const { added, removed, kept } = compareParts(before, after)
  return {
    added: added.map(entryOf),
    removed: removed.map(entryOf),
    changed: kept.filter(([from, to]) => contentOf(from) !== contentOf(to)).map(([, part]) => entryOf(part)),
  }
}

/** The groups, when one of their lists has something in it. */
function whenAny<Groups extends Record<string, Record<string, readonly unknown[]>>>(groups: Groups): Partial<Groups> {
  // All or nothing: one filled list keeps all the groups, otherwise {} adds no keys when it is
  // spread.
  return Object.values(groups).some(group => Object.values(group).some(list => list.length > 0)) ? groups : {}
}

/**
 * Works in one direction, so callers swap the sets to get the other count. From {a, b, c} to {a,
 * x, c}, one entry is missing each way: an edited line counts as both added and removed.
 */
export function countMissing(from: ReadonlySet<string>, other: ReadonlySet<string>): number {
  let count = 0
  for (const entry of from) if (!other.has(entry)) count += 1
  return count
}
