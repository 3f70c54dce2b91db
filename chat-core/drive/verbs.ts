/** What can be done with documents and folders, how it is called, and when it is offered. */
import type { DriveFile, DriveFolder, DriveSpace, FileRight } from '../api/driveRecords.ts'
import { formatFileSize } from '../text/fileTypes.ts'
import { hasPermission } from './spaces.ts'
import type { PathEntry } from './state.ts'

export type FileVerb =
  | 'open' | 'preview' | 'download' | 'share' | 'grant' | 'link' | 'move' | 'rename' | 'favorite' | 'versions' | 'trash'
  | 'restore'
export type FolderVerb = 'open' | 'rename' | 'move' | 'trash' | 'restore'

export type VerbLabel = {
  label: string
  /** The key that does the same. */
  hint?: string
  icon: 'clock' | 'compose' | 'copy' | 'delete' | 'download' | 'file' | 'folder' | 'invite' | 'send' | 'spotlight' | 'star'
    | 'star-filled' | 'unarchive'
  danger?: boolean
}

const fileVerbLabels: Readonly<Record<FileVerb, VerbLabel>> = {
  open: { label: 'Åpne', hint: '⌘↓', icon: 'file' },
  preview: { label: 'Forhåndsvis', hint: 'Space', icon: 'spotlight' },
  download: { label: 'Last ned', icon: 'download' },
  share: { label: 'Del i samtalen…', icon: 'send' },
  grant: { label: 'Gi tilgang…', icon: 'invite' },
  link: { label: 'Kopier lenke', icon: 'copy' },
  move: { label: 'Flytt til…', icon: 'folder' },
  rename: { label: 'Gi nytt navn', hint: '↩', icon: 'compose' },
  favorite: { label: 'Favoritt', hint: '⌘D', icon: 'star' },
  versions: { label: 'Vis versjoner', icon: 'clock' },
  trash: { label: 'Legg i papirkurv', hint: '⌘⌫', icon: 'delete', danger: true },
  restore: { label: 'Gjenopprett', icon: 'unarchive' },
}

export const folderVerbLabels: Readonly<Record<FolderVerb, VerbLabel>> = {
  open: { label: 'Åpne', icon: 'folder' },
  rename: fileVerbLabels.rename,
  move: fileVerbLabels.move,
  trash: { label: 'Legg i papirkurv', icon: 'delete', danger: true },
  restore: fileVerbLabels.restore,
}

export type VerbConditions = {
  /** The room's trash is shown. */
  trashed: boolean
  canCopy?: boolean
}

/** In the order of the menus. */
export function fileActionsFor(files: readonly DriveFile[], { trashed, canCopy = true }: VerbConditions): FileVerb[] {
  const isOne = files.length === 1
  const all = (right: FileRight) => files.every(file => hasPermission(file, right))
  if (files.length === 0) return []
  if (trashed) return all('delete') ? ['restore'] : []
  const offered: [FileVerb, boolean][] = [
    ['open', isOne],
    ['preview', isOne],
    ['download', all('read')],
    ['share', all('read')],
    ['grant', isOne && all('share')],
    ['link', isOne && canCopy],
    ['move', all('write')],
    ['rename', isOne && all('write')],
    ['favorite', all('read')],
    ['versions', isOne],
    ['trash', all('delete')],
  ]
  return offered.filter(([, isOffered]) => isOffered).map(([verb]) => verb)
}

/** Decided by the room that the folder lies in. */
export function folderActionsFor(
  space: DriveSpace | null,
  { trashed, locked }: { trashed: boolean; locked: boolean },
): FolderVerb[] {
  if (!space) return []
  if (trashed) return hasPermission(space, 'delete') ? ['restore'] : []
  return [
    ...(locked ? [] : ['open' as const]),
    ...(hasPermission(space, 'write') ? ['rename' as const, 'move' as const] : []),
    ...(hasPermission(space, 'delete') ? ['trash' as const] : []),
  ]
}

/** On a row, while the pointer is there. */
export const quickFileVerbs: readonly FileVerb[] = ['download', 'share', 'favorite']

const oneFileVerbs: readonly FileVerb[] = ['open', 'preview', 'grant', 'link', 'rename', 'versions']

/** In the bar above a selection, also of one document. */
export const multiSelectionActions = (verbs: readonly FileVerb[]) => verbs.filter(verb => !oneFileVerbs.includes(verb))

export function fileActionLabel(verb: FileVerb, files: readonly DriveFile[]): VerbLabel {
  const plain = fileVerbLabels[verb]
  if (verb === 'favorite' && files.length > 0 && files.every(file => file.favorite)) {
    return { ...plain, label: 'Fjern favoritt', icon: 'star-filled' }
  }
  const versions = files.length === 1 ? (files[0]!.version_no ?? 1) : 1
  return verb === 'versions' && versions > 1 ? { ...plain, label: `Vis versjoner (${versions})` } : plain
}

/** "3 valgt · 2 MB". */
export function selectionSummary(files: readonly DriveFile[]): string {
  const size = formatFileSize(files.reduce((sum, file) => sum + (file.byte_size ?? 0), 0))
  return [`${files.length} valgt`, size].filter(Boolean).join(' · ')
}

const results = {
  trash: 'lagt i papirkurven',
  restore: 'gjenopprettet',
  move: 'flyttet',
  download: 'lastet ned',
  favorite: 'lagt til i Favoritter',
}

/** What the person reads when it is done. */
export const bulkResultText = (verb: keyof typeof results, count: number) =>
  `${count === 1 ? 'Ett dokument' : `${count} dokumenter`} ${results[verb]}`

/** "1 dokument". */
export const countDocuments = (count: number) => `${count} ${count === 1 ? 'dokument' : 'dokumenter'}`

export type MoveTarget = { folderId: string | null; name: string; kind: 'root' | 'parent' | 'folder' }

/** The folders above the one that is listed, and those in it. */
export function moveTargetsFor(
  space: DriveSpace | null,
  path: readonly PathEntry[],
  folders: readonly DriveFolder[],
): MoveTarget[] {
  const target = (kind: MoveTarget['kind']) => ({ folder_id: folderId, name }: PathEntry) => ({ folderId, name, kind })
  const root: MoveTarget = { folderId: null, name: space?.name ?? 'Roten', kind: 'root' }
  return [...(path.length > 0 ? [root] : []), ...path.slice(0, -1).map(target('parent')), ...folders.map(target('folder'))]
}
