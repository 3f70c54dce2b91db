import { useCallback } from 'react'
import type { DriveFile, DriveVersion } from '../../chat-core/api/driveRecords.ts'
import { isArtifactFile } from '../../chat-core/artifacts/files.ts'
import { noPreviewText, previewKindFor } from '../../chat-core/documents/loading.ts'
import { loadDriveDocument } from '../../chat-core/drive/content.ts'
import { driveFileName } from '../../chat-core/drive/files.ts'
import { useStores } from '../stores.tsx'
import { ArtifactPreview } from './ArtifactPreview.tsx'
import { DocumentNote, DocumentView } from './DocumentView.tsx'

/** What is in a file, or in one of its versions; or why that can't be shown. Fills the place that it gets. */
export function DocumentPreview({ file, version, isSmall }: {
  file: DriveFile
  version?: DriveVersion
  isSmall?: boolean
}) {
  const { chat } = useStores()
  const { file_id: fileId, status } = file
  const versionId = version?.version_id ?? file.current_version_id
  const { filename, mime_type = file.mime_type, byte_size: size } = version ?? file
  const { kind, reason } = previewKindFor(mime_type, size)
  const load = useCallback(async (signal: AbortSignal) => {
    const document = await loadDriveDocument(chat, fileId, { versionId, signal })
    if (previewKindFor(document.type, 0).kind === kind) return document
    document.release()
    throw new Error('Dokumentet kom tilbake som en annen filtype og vises ikke her.')
  }, [chat, fileId, versionId, kind])

  if (status === 'trashed') {
    return <DocumentNote icon="delete" text="Dokumentet ligger i papirkurven. Gjenopprett det for å åpne innholdet." />
  }
  if (isArtifactFile({ status, filename, mime_type })) {
    return isSmall
      ? <DocumentNote text="Artifacten kan ennå ikke vises i appen på telefonen. Åpne den i Zelto på nett." />
      : <ArtifactPreview fileId={fileId} versionId={versionId} size={size} label={version ? filename : driveFileName(file)} />
  }
  if (kind === 'none') return <DocumentNote text={reason ?? noPreviewText} />
  return <DocumentView load={load} label={version ? filename : driveFileName(file)} isSmall={isSmall} />
}
