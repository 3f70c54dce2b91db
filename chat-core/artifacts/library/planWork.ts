/** Agents share the steps of a stored plan: each takes one, reports on it, and gives it back. */
import { isRecord } from '../../values.ts'
import { boardOf } from '../document/board.ts'
import { conflict, fail, isGiven } from '../document/fields.ts'
import { claimStep, leaseState, nextFreeStep, progressStep, releaseStep } from '../document/steps.ts'
import { taskStatuses, type ArtifactDocument, type ArtifactTask, type TaskStatus } from '../document/types.ts'
import { mergeAndSave, type Merging } from './merging.ts'

const need = 'Denne siden har ingen redigerbar plan. Åpne den i Zelto.'

type StepCall = { file_id: string; step: string; agent?: unknown; note?: string }

export async function setStepStatuses(
  merging: Merging,
  { revision, updates, status }: { file_id: string; revision?: unknown; updates?: unknown; status?: unknown },
) {
  if (!Array.isArray(updates) || updates.length < 1 || updates.length > 200) {
    fail('Oppgi mellom 1 og 200 statusendringer.')
  }
  const named = new Set(updates.filter(isRecord).map(({ id }) => id))
  const now = new Date().toISOString()
  const { saved, document, extra, merged } = await mergeAndSave(merging, {
    need,
    check({ file, document: { tasks } }) {
      if (tasks.length === 0) fail('Siden har ingen oppgaver å endre status på.')
      if (revision !== file.revision) fail('Les siste versjon før du endrer status.')
    },
    parts: ({ tasks }) => tasks.filter(({ id }) => named.has(id)).map(task => [task.id, JSON.stringify(task)]),
    moved: step =>
      conflict(`Steget «${step}» ble endret av noen andre mens du skrev. Les siden på nytt.`, { code: 'step_moved', step }),
    change(current) {
      const tasks = new Map(current.tasks.map(task => [task.id, task]))
      const changed = updates.map(update => {
        if (!isRecord(update)) fail('Ugyldig statusendring.')
        const task = tasks.get(update.id as string)
          ?? fail(`Ukjent oppgave-ID: ${String(update.id)}. Les siden for gjeldende ID-er.`)
        const next: ArtifactTask = { ...task, updated_at: now, status: stepStatus(update.status) ?? task.status }
        if (update.detail !== undefined && update.detail !== null) next.detail = String(update.detail)
        tasks.set(task.id, next)
        return { id: task.id, from: task.status, to: next.status }
      })
      const next = { ...current, tasks: [...tasks.values()] } as ArtifactDocument
      // The document's own rules judge it when the page is saved.
      if (isGiven(status)) next.status = status as ArtifactDocument['status']
      return { document: next, changed }
    },
  })
  const { tasks } = document
  const done = tasks.filter(task => task.status === 'done').length
  return { ...saved, ...extra, tasks: { total: tasks.length, done }, ...(merged && { merged }) }
}

/** Without a step, the first that is free. */
export async function claimPlanStep(
  merging: Merging,
  { step: wanted, agent, lease_minutes, note, steal, revision }:
    Omit<StepCall, 'step'> & { step?: string; lease_minutes?: unknown; steal?: unknown; revision?: unknown },
) {
  const { saved, document, extra } = await mergeAndSave(merging, {
    need,
    check({ file }) {
      if (isGiven(revision) && revision !== file.revision) fail('Les siste versjon før du tar et steg.')
    },
    change(current) {
      const step = wanted || nextFreeStep(current)?.id
      if (!step) throw conflict('Ingen ledige steg på denne siden.', { code: 'none_free' })
      return { document: claimStep(current, { step, agent, lease_minutes, note, steal: steal === true }), step }
    },
  })
  const { id: step, title, assignment } = stepOf(document, extra.step)
  return { ...saved, claimed: true, step, title, lease_until: assignment?.lease_until, board: boardOf(document) }
}

export async function releasePlanStep(merging: Merging, { step, agent, note, force }: StepCall & { force?: unknown }) {
  const { saved, document } = await mergeAndSave(merging, {
    need,
    change: current => ({ document: releaseStep(current, { step, agent, note, force: force === true }) }),
  })
  return { ...saved, released: step, board: boardOf(document) }
}

export async function reportProgress(
  merging: Merging,
  { step: id, agent, note, status: given, detail, lease_minutes }:
    StepCall & { status?: unknown; detail?: string; lease_minutes?: unknown },
) {
  const status = stepStatus(given)
  const { saved, document } = await mergeAndSave(merging, {
    need,
    change: current => ({ document: progressStep(current, { step: id, agent, note, status, detail, lease_minutes }) }),
  })
  const step = stepOf(document, id)
  return { ...saved, step: id, status: step.status, lease: leaseState(step.assignment), board: boardOf(document) }
}

const stepOf = ({ tasks }: ArtifactDocument, id: string) => tasks.find(task => task.id === id)!

function stepStatus(value: unknown): TaskStatus | undefined {
  if (!isGiven(value)) return undefined
  return taskStatuses.find(status => status === value) ?? fail('Ukjent oppgavestatus.')
}
