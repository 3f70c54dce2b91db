import { programEnding } from '../../common/fileKinds.ts'

const LABELS: Readonly<Record<string, string>> = {
  'application/pdf': 'PDF-dokument',
  'application/msword': 'Word-dokument',
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document': 'Word-dokument',
  'application/vnd.ms-excel': 'Excel-ark',
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet': 'Excel-ark',
  'application/vnd.ms-powerpoint': 'PowerPoint-presentasjon',
  'application/vnd.openxmlformats-officedocument.presentationml.presentation': 'PowerPoint-presentasjon',
  'application/zip': 'Zip-arkiv',
  'application/json': 'JSON-fil',
  'application/xml': 'XML-fil',
  'text/xml': 'XML-fil',
  'text/csv': 'CSV-fil',
  'text/plain': 'Tekstfil',
  'text/html': 'HTML-fil',
  'text/markdown': 'Markdown-fil',
  'image/svg+xml': 'SVG-bilde',
}

/** What a person calls this kind of file. */
export function fileTypeLabel(mimeType: string | null | undefined, fileName = ''): string {
  const program = programEnding(fileName)
  if (program) return `${program}-fil`
  const mime = (mimeType ?? '').split(';')[0]!.trim().toLowerCase()
  if (Object.hasOwn(LABELS, mime)) return LABELS[mime]!
  const subtype = mime.split('/')[1]
  if (subtype && mime.startsWith('image/')) return `${subtype.toUpperCase()}-bilde`
  if (mime.startsWith('video/')) return 'Videofil'
  if (mime.startsWith('audio/')) return 'Lydfil'
  const extension = /\.([a-z\d]{1,5})$/i.exec(fileName)?.[1] ?? subtype
  return extension ? `${extension.toUpperCase()}-fil` : mime || 'Ukjent filtype'
}

export function formatFileSize(bytes: number | null | undefined): string {
  if (!bytes || bytes <= 0) return ''
  if (bytes < 1024) return `${bytes} B`
  if (bytes < 1_048_576) return `${Math.round(bytes / 1024)} kB`
  return `${(bytes / 1_048_576).toFixed(bytes < 10_485_760 ? 1 : 0)} MB`
}
