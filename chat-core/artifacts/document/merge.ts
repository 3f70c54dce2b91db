/** What a person writes in the editor, and what others save of the same page meanwhile. */
import { changedFields, sameValue } from '../../values.ts'
import { joinChapters, type Joined } from './chapters.ts'
import type { ArtifactDocument, ArtifactTask } from './types.ts'

/** `clash` names the chapter that others have changed, too; '' when it is another field, or the whole text. */
export type Merged = { document: ArtifactDocument } | { clash: string }

/** The newest document with what somebody has changed since they began, unless others have changed the same words. */
export function mergeEdits(begun: ArtifactDocument, written: ArtifactDocument, newest: ArtifactDocument): Merged {
  const content = mergeContent(begun, written, newest)
  if ('clash' in content) return content
  const [before, now, theirs] = [begun, written, newest].map(document => ({ ...document, content: content.text, tasks: [] }))
  const words = mergeFields(before!, now!, theirs!)
  const tasks = mergeTasks(begun.tasks, written.tasks, newest.tasks)
  return words && tasks ? { document: { ...words, tasks } } : { clash: '' }
}

/** Markdown has chapters. Half a change of anything else may draw nothing at all. */
function mergeContent(begun: ArtifactDocument, written: ArtifactDocument, newest: ArtifactDocument): Joined {
  const [before, own, theirs] = [begun.content, written.content, newest.content]
  if (own === before || own === theirs) return { text: theirs }
  if (theirs === before) return { text: own }
  const hasChapters = [begun, newest].every(({ format }) => format === 'markdown' || format === 'plan')
  return hasChapters ? joinChapters(before, own, theirs) : { clash: '' }
}

function mergeTasks(
  begun: readonly ArtifactTask[],
  written: readonly ArtifactTask[],
  newest: readonly ArtifactTask[],
): ArtifactTask[] | null {
  const before = new Map(begun.map(task => [task.id, task]))
  const merged = new Map(newest.map(task => [task.id, task]))
  for (const task of written) {
    const old = before.get(task.id)
    const theirs = merged.get(task.id)
    if (sameValue(old, task) || sameValue(theirs, task)) continue
    const isNew = !old && !theirs
    const next = isNew ? task : old && theirs ? mergeFields(old, task, theirs) : null
    if (!next) return null
    merged.set(task.id, next)
  }
  return [...merged.values()]
}

function mergeFields<Fields extends object>(begun: Fields, written: Fields, newest: Fields): Fields | null {
  const changed = changedFields(begun, written)
  const isFree = (Object.keys(changed) as (keyof Fields)[]).every(name =>
    sameValue(newest[name], begun[name]) || sameValue(newest[name], written[name]))
  return isFree ? { ...newest, ...changed } : null
}
