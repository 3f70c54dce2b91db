/** How libraries are laid out in rooms, and what things in them may be called. */
import type { DriveFile } from '../../api/driveRecords.ts'
import { foldCase } from '../../text/fold.ts'
import { compareTexts } from '../../values.ts'
import { fail, present } from '../document/fields.ts'
import { normalizeProduct } from '../document/products.ts'
import type { ArtifactDocument } from '../document/types.ts'

/** The folder at the top of a room that holds its library. */
export const LIBRARY_FOLDER = 'Artifacts'
export const ARCHIVE_FOLDER = 'Arkiv'
const TASKS_FOLDER = 'Utviklingsoppgaver'
export const DEEPEST_PATH = 20
export const MOST_FOLDERS = 1000
export const tooManyFoldersText = 'Artifact-biblioteket har for mange mappenivåer eller mapper.'

const LONGEST_FILE_NAME = 120
const MOST_TERMS = 4

const fold = (name: string) => foldCase(name.trim())

/** Folders are found by name, whatever the case and the blanks around it. */
export const hasName = (folder: { name: string }, name: string) => fold(folder.name) === fold(name)

export const isArtifactsFolder = (folder: { name: string }) => hasName(folder, LIBRARY_FOLDER)

export const hasArchiveFolder = (path: readonly string[]) => path.some(name => hasName({ name }, ARCHIVE_FOLDER))

/** Answers the id as it stands in a path. */
export function checkDriveId(value: unknown): string {
  if (typeof value !== 'string' || !/^[\w-]{1,128}$/.test(value)) fail('Ugyldig Drive-ID.')
  return encodeURIComponent(value)
}

export function checkFolderName(value: unknown): string {
  const name = typeof value === 'string' ? value.trim() : ''
  const isPlain = [...name].every(character => character >= ' ' && character !== '/' && character !== '\\')
  if (!name || name.length > 120 || !isPlain || name === '.' || name === '..') {
    fail('Mappenavn må være 1–120 tegn uten skråstrek.')
  }
  return name
}

/**
 * The folders at the top of a library are products and modules of the company's menu, so that everybody finds their way.
 * `loadModules` is asked only for other names.
 */
export async function checkTopLevelFolder(name: string, loadModules: () => Promise<{ name: string }[]>): Promise<void> {
  if (hasName({ name }, TASKS_FOLDER) || isProduct(name)) return
  const modules = await loadModules().catch((): { name: string }[] => [])
  if (modules.some(module => hasName(module, name))) return
  const names = [...new Set([...modules.map(module => module.name), TASKS_FOLDER])].join(', ')
  fail(
    `«${name}» er ikke et produkt eller en modul, og kan ikke ligge rett under Artifacts. `
    + `Velg en av: ${names} — og lag «${name}» som en undermappe der.`,
  )
}

function isProduct(name: string): boolean {
  try {
    return Boolean(normalizeProduct(name))
  } catch {
    return false
  }
}

export function artifactFileName({ title, task_key: key }: Pick<ArtifactDocument, 'title' | 'task_key'>): string {
  const whole = key && !title.includes(key) ? `${title} ${key}` : title
  const plain = [...whole.replace(/[^\p{L}\p{Nd} ._-]/gu, '')].slice(0, LONGEST_FILE_NAME).join('').trim()
  return `${plain || 'artifact'}.html`
}

export function searchTerms(query: unknown): string[] {
  const words = String(query ?? '').split(/[\s,;/]+/).map(fold).filter(word => word.length > 1)
  const terms = [...new Set(words)].slice(0, MOST_TERMS)
  return terms.length > 0 ? terms : fail('Søket trenger minst ett ord på to tegn.')
}

export type SearchHit = DriveFile & { matched?: unknown; snippet?: string }
export type RankedHit = { file: DriveFile; matched: string[]; inside?: true; snippet?: string }

/** Those with more of the words first, then those that have them in their name, then the newest. */
export function rankSearchHits(files: readonly SearchHit[], terms: readonly string[]): RankedHit[] {
  const hits = files.map(({ matched: where, snippet, ...file }): RankedHit => {
    const name = foldCase(`${file.title ?? ''} ${file.filename}`)
    const matched = terms.filter(term => name.includes(term))
    const inside = matched.length === 0 && Array.isArray(where) && where.includes('content')
    return { file, matched, ...(inside && { inside, snippet: snippet ?? '' }) }
  })
  return hits.sort((a, b) =>
    b.matched.length - a.matched.length
    || Number(a.inside ?? false) - Number(b.inside ?? false)
    || newestFirst(a.file, b.file)
    || compareTexts(a.file.title ?? '', b.file.title ?? ''))
}

export const timeOf = ({ updated_at: updated, created_at: created }: DriveFile) => updated || created || ''
export const newestFirst = (a: DriveFile, b: DriveFile) => compareTexts(timeOf(b), timeOf(a))

/** What a list of pages says about one. */
export function documentSummary(document: ArtifactDocument | null) {
  if (!document) return null
  const { title, kind, format, summary, task_key, status, epic, tasks } = document
  const done = tasks.filter(task => task.status === 'done').length
  return {
    title,
    kind,
    format,
    summary,
    ...present({ task_key, status, epic }),
    ...(tasks.length > 0 && { tasks: { total: tasks.length, done } }),
  }
}
