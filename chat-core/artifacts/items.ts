/** How pages, and the rooms that they come from, are named and ordered in lists. */
import type { DriveSpace } from '../api/driveRecords.ts'
import { hasPermission } from '../drive/spaces.ts'
import { inNorwegianOrder } from '../text/names.ts'
import { compareTexts } from '../values.ts'
import { timeOf } from './library/rules.ts'
import type { LibraryItem, RootedSource } from './library/walk.ts'

export function artifactItemTitle({ file }: Pick<LibraryItem, 'file'>): string {
  return file.title?.trim() || file.filename.replace(/\.(htm|html|xhtml)$/i, '').trim() || 'Artifact'
}

export const artifactItemTime = ({ file }: Pick<LibraryItem, 'file'>): string | null => timeOf(file) || null

/** Newest first. */
export const sortArtifactItems = (items: readonly LibraryItem[]): LibraryItem[] =>
  items.toSorted((a, b) =>
    compareTexts(timeOf(b.file), timeOf(a.file)) || inNorwegianOrder(artifactItemTitle(a), artifactItemTitle(b)))

/** First the rooms where the person may publish, then personal ones. */
export const sortLibrarySources = (sources: readonly RootedSource[]): RootedSource[] =>
  sources.toSorted(({ space: a }, { space: b }) =>
    rankOf(a) - rankOf(b) || inNorwegianOrder(a.name, b.name) || compareTexts(a.space_id, b.space_id))

const rankOf = (space: DriveSpace) => (hasPermission(space, 'publish') ? 0 : space.kind === 'personal' ? 1 : 2)
