import type { PickedFile } from '../api/types.ts'

/** The files of a drop or a paste, without empty ones and doubles. */
export function filesFromTransfer(transfer: Pick<DataTransfer, 'files' | 'items'> | null): PickedFile[] {
  if (!transfer) return []
  const listed = Array.from(transfer.files ?? [])
  const files = listed.length > 0
    ? listed
    : Array.from(transfer.items ?? []).flatMap(item => (item.kind === 'file' ? (item.getAsFile() ?? []) : []))
  return [...new Set(files)].filter(file => file.size > 0).map(pickedFile)
}

/** Nobody can read a folder's bytes, and it looks like a file until somebody tries. */
export const holdsFolder = (transfer: Pick<DataTransfer, 'items'> | null) =>
  Array.from(transfer?.items ?? []).some(item => item.kind === 'file' && item.webkitGetAsEntry()?.isDirectory)

export const FOLDER_REFUSED = 'Mapper kan ikke lastes opp ennå. Slipp filene i mappen i stedet.'

/** Also for a file input's files. */
export const pickedFile = (file: File): PickedFile => ({
  blob: file,
  name: file.name || attachmentFileName(file.type),
  type: file.type || 'application/octet-stream',
  size: file.size,
})

/** For a file that came without a name, such as a pasted picture. */
export function attachmentFileName(type: string): string {
  const subtype = type.split(';')[0]!.split('/')[1]?.trim()
  return subtype ? `vedlegg.${subtype}` : 'vedlegg'
}
