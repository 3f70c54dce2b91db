/** The colour family of a file's badge, and what lists of files can be narrowed to. */
export type FileTone =
  | 'pdf' | 'doc' | 'sheet' | 'slides' | 'archive' | 'code' | 'text' | 'image' | 'video' | 'audio' | 'other'

/** `short` stands on the badge: four characters at most. */
export type FileKind = { tone: FileTone; short: string }

/** What systems run when somebody opens it. */
const PROGRAM = /\.(app|bat|cmd|com|cpl|exe|hta|jar|js|jse|lnk|msi|msp|pif|pkg|scr|vbe|vbs|wsf)$/i

/** The ending of a program's name in capitals, whatever its sender calls it; null for other files. */
export const programEnding = (fileName: string | null | undefined): string | null =>
  PROGRAM.exec(fileName ?? '')?.[1]!.toUpperCase() ?? null

/**
 * What kind of file this is, by its type and, where that says little, by the end of its name. The system goes by the name
 * when it runs a program, so there the type says nothing.
 */
export function fileKindOf(mimeType: string | null | undefined, fileName: string | null | undefined): FileKind {
  const type = (mimeType ?? '').toLowerCase().split(';')[0]!.trim()
  if (Object.hasOwn(fileKindTable, type) && !programEnding(fileName)) {
    const [tone, short] = fileKindTable[type]!
    return { tone, short }
  }
  const extension = /\.([a-z\d]{1,4})$/i.exec(fileName ?? '')?.[1]?.toUpperCase()
  const [family, subtype = ''] = type.split('/')
  switch (family) {
    case 'image':
      return { tone: 'image', short: extension || subtype.toUpperCase().slice(0, 4) || 'IMG' }
    case 'video':
      return { tone: 'video', short: extension || 'VID' }
    case 'audio':
      return { tone: 'audio', short: extension || 'AUD' }
    case 'text':
      return { tone: 'text', short: extension || 'TXT' }
    default:
      return { tone: 'other', short: extension || 'FIL' }
  }
}

const fileKindTable: Readonly<Record<string, [FileTone, string]>> = {
  'application/pdf': ['pdf', 'PDF'],
  'application/msword': ['doc', 'DOC'],
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document': ['doc', 'DOC'],
  'application/vnd.oasis.opendocument.text': ['doc', 'ODT'],
  'application/rtf': ['doc', 'RTF'],
  'application/vnd.ms-excel': ['sheet', 'XLS'],
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet': ['sheet', 'XLS'],
  'application/vnd.oasis.opendocument.spreadsheet': ['sheet', 'ODS'],
  'text/csv': ['sheet', 'CSV'],
  'application/vnd.ms-powerpoint': ['slides', 'PPT'],
  'application/vnd.openxmlformats-officedocument.presentationml.presentation': ['slides', 'PPT'],
  'application/zip': ['archive', 'ZIP'],
  'application/x-7z-compressed': ['archive', '7Z'],
  'application/gzip': ['archive', 'GZ'],
  'application/x-tar': ['archive', 'TAR'],
  'application/json': ['code', 'JSON'],
  'application/xml': ['code', 'XML'],
  'text/xml': ['code', 'XML'],
  'text/html': ['code', 'HTML'],
  'text/markdown': ['text', 'MD'],
  'text/plain': ['text', 'TXT'],
  'image/svg+xml': ['image', 'SVG'],
}
