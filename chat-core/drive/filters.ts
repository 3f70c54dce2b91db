/** What lists of documents can be narrowed to, as the person reads it. */
import type { FileTone } from '../../common/fileKinds.ts'
import type { DriveFile, DriveGrant } from '../api/driveRecords.ts'
import { inNorwegianOrder } from '../text/names.ts'

export const fileTypeFilterLabels: Readonly<Record<FileTone, string>> = {
  pdf: 'PDF',
  sheet: 'Regneark',
  doc: 'Dokumenter',
  slides: 'Presentasjoner',
  image: 'Bilder',
  video: 'Video',
  audio: 'Lyd',
  archive: 'Arkiver',
  code: 'Kode og data',
  text: 'Tekst',
  other: 'Annet',
}

const DAY_MS = 86_400_000

/** `days` back from now; null is no limit. */
export const changedSincePresets = [
  { label: 'Når som helst', days: null },
  { label: 'I dag', days: 1 },
  { label: 'Siste 7 dager', days: 7 },
  { label: 'Siste 30 dager', days: 30 },
  { label: 'Siste år', days: 365 },
] as const
export type SincePreset = (typeof changedSincePresets)[number]

export const sinceOf = ({ days }: SincePreset, now = Date.now()): string | null =>
  days === null ? null : new Date(now - days * DAY_MS).toISOString()

/** The choice that a time came from; undefined when it was none of them. */
export function presetOf(since: string | null | undefined, now = Date.now()): SincePreset | undefined {
  if (!since) return changedSincePresets[0]
  const age = Math.round((now - Date.parse(since)) / DAY_MS)
  return changedSincePresets.find(({ days }) => days !== null && Math.abs(days - age) <= 1)
}

export function changedSinceLabel(since: string | null | undefined, now?: number): string {
  if (!since) return 'Endret'
  return `Endret · ${presetOf(since, now)?.label.toLowerCase() ?? 'valgt'}`
}

export type UploaderChoice = { id: string; label: string }

const unknownUser = 'Ukjent bruker'

/** Who may have uploaded something: those who have access, and those whom the listed documents name. */
export function uploaderChoices(
  files: readonly DriveFile[],
  grants: readonly DriveGrant[],
  names: ReadonlyMap<string, string>,
): UploaderChoice[] {
  const people = new Map<string, string>()
  const add = (id: string | null | undefined, label: string | null | undefined) => {
    if (id && !people.get(id)) people.set(id, label || names.get(id) || '')
  }
  for (const grant of grants) if (grant.principal_type === 'user') add(grant.principal_id, grant.principal_label)
  for (const file of files) {
    add(file.created_by, null)
    add(file.shared_by_user_id, file.shared_by)
  }
  return [...people]
    .map(([id, label]) => ({ id, label: label || unknownUser }))
    .sort((a, b) => Number(a.label === unknownUser) - Number(b.label === unknownUser) || inNorwegianOrder(a.label, b.label))
}
