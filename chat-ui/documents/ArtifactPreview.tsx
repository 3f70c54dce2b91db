import { useEffect, useState } from 'react'
import { artifactErrorText, downloadArtifactText } from '../../chat-core/artifacts/opening.ts'
import { Spinner } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import { ArtifactFrame } from './ArtifactFrame.tsx'
import styles from './documents.module.css'
import { DocumentNote } from './DocumentView.tsx'

type Loaded = { of: string; html?: string; error?: string; isReady?: boolean }

/** An artifact page among other documents, without live numbers. */
export function ArtifactPreview({ fileId, versionId, size, label }: {
  fileId: string
  versionId: string | null | undefined
  size: number | null | undefined
  label: string
}) {
  const { chat } = useStores()
  const [page, setPage] = useState<Loaded | null>(null)
  const wanted = `${fileId}:${versionId}`
  useEffect(() => {
    const left = new AbortController()
    const { signal } = left
    const show = (loaded: Omit<Loaded, 'of'>) => signal.aborted || setPage({ of: wanted, ...loaded })
    downloadArtifactText(chat.getState().client, fileId, { versionId, byteSize: size, signal }).then(
      html => show({ html }),
      (error: unknown) => show({ error: artifactErrorText(error, 'Kunne ikke hente artifacten.') }),
    )
    return () => left.abort()
  }, [chat, fileId, versionId, size, wanted])

  const { html, error, isReady } = page?.of === wanted ? page : {}
  if (error) return <DocumentNote text={error} />
  return (
    <div className={styles.view}>
      {html !== undefined && (
        <ArtifactFrame
          html={html}
          title={label}
          onReady={() => setPage({ of: wanted, html, isReady: true })}
          onError={() => setPage({ of: wanted, error: 'Kunne ikke vise artifacten her. Åpne den under «Artifacts».' })}
        />
      )}
      {!isReady && <div className={styles.waiting}><Spinner size={24} /></div>}
    </div>
  )
}
