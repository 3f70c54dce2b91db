import { useEffect, useState } from 'react'
import { errorText } from '../../chat-core/api/errorText.ts'
import { noPreviewText, type LoadedDocument } from '../../chat-core/documents/loading.ts'
import { Icon, type IconName } from '../icons/index.ts'
import { LargePicture } from '../pictures/PictureViewer.tsx'
import styles from './documents.module.css'
import { PdfView, Waiting, type PdfViewProps } from './PdfView.tsx'

export type LoadDocument = (signal: AbortSignal) => Promise<LoadedDocument>

const unreadableText = 'Kunne ikke vise PDF-en her. Bruk «Last ned» for å åpne den.'

/**
 * A stored picture or PDF, as large as the place that it gets. `load` fetches it and rejects with a text for the person;
 * pass the same function for as long as the same document shall be shown.
 */
export function DocumentView({ load, label, isSmall, saveAs, unreadable = unreadableText }: {
  load: LoadDocument
  label: string
  /** The name for a PDF that can be saved from here. */
  saveAs?: string
  /** In place of a PDF that is none. */
  unreadable?: string
  /** There is no room for buttons that zoom and turn pages. */
  isSmall?: boolean
}) {
  const { document, error } = useLoadedDocument(load)
  if (error) return <DocumentNote text={error} />
  return (
    <div className={styles.view}>
      {!document && <Waiting />}
      {document?.type === 'application/pdf' && <Pdf key={document.url} {...{ document, unreadable, label, isSmall, saveAs }} />}
      {document?.type.startsWith('image/') && <Picture key={document.url} {...{ document, label, isSmall }} />}
    </div>
  )
}

/** In place of a document that can't be shown. */
export function DocumentNote({ text, icon = 'file' }: { text: string; icon?: IconName }) {
  return (
    <div className={styles.view}>
      <div className={styles.note}><Icon name={icon} size={28} /><p>{text}</p></div>
    </div>
  )
}

function Picture({ document: { url }, label, isSmall }: { document: LoadedDocument; label: string; isSmall?: boolean }) {
  // The engine can't draw every kind of picture.
  const [failed, setFailed] = useState(false)
  if (failed) return <DocumentNote text={noPreviewText} />
  if (!isSmall) {
    return <LargePicture url={url} failed={false} name={label} onError={() => setFailed(true)} onSwipe={() => undefined} />
  }
  // Dragged, a picture counts as a file, and the place where it is dropped would store it once more.
  return <img src={url} alt={label} draggable={false} onError={() => setFailed(true)} />
}

function Pdf({ document: { url, isSound }, unreadable, ...rest }: Omit<PdfViewProps, 'url' | 'onError'> & {
  document: LoadedDocument
  unreadable: string
}) {
  const [failed, setFailed] = useState(!isSound)
  return failed ? <DocumentNote text={unreadable} /> : <PdfView url={url} onError={() => setFailed(true)} {...rest} />
}

/** Loads again for another `load`, and gives back what isn't shown any more. */
function useLoadedDocument(load: LoadDocument): { document?: LoadedDocument; error?: string } {
  const [state, setState] = useState<{ load: LoadDocument; document?: LoadedDocument; error?: string }>({ load })
  useEffect(() => {
    const left = new AbortController()
    let shown: LoadedDocument | null = null
    load(left.signal).then(
      document => {
        if (left.signal.aborted) return document.release()
        shown = document
        setState({ load, document })
      },
      (failure: unknown) => {
        if (!left.signal.aborted) setState({ load, error: errorText(failure, noPreviewText) })
      },
    )
    return () => {
      left.abort()
      shown?.release()
    }
  }, [load])
  return state.load === load ? state : {}
}
