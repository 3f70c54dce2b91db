import { useRef, useState } from 'react'
import { notSavedText } from '../../chat-core/documents/saving.ts'
import { classes, Spinner, TextButton } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import styles from './documents.module.css'

const zooms = [50, 75, 100, 125, 150, 200, 300] as const
const fitted = zooms.indexOf(100)

export type PdfViewProps = {
  url: string
  label: string
  /** There is no room for buttons. */
  isSmall?: boolean
  /** The name under which it can be saved from here. */
  saveAs?: string
  onError: () => void
}

/**
 * The engine's own viewer, below a bar of ours: its own bar knows a document on an object address by a random name, also
 * when it saves it, and offers to put it into a cloud.
 */
export function PdfView({ url, label, isSmall, saveAs, onError }: PdfViewProps) {
  const { notices, saveDocument } = useStores()
  const frame = useRef<HTMLIFrameElement>(null)
  const [isLoaded, setLoaded] = useState(false)
  const [isCovered, setCovered] = useState(true)
  const [isPale, setPale] = useState(true)
  const [zoom, setZoom] = useState(fitted)
  const [isSaving, setSaving] = useState(false)
  const zoomTo = (next: number) => next in zooms && setZoom(next)
  async function save(name: string) {
    if (isSaving) return
    setSaving(true)
    const tell = (text: string, tone: 'info' | 'error') =>
      notices.getState().show({ key: 'document-saved', text, tone, retrying: false })
    await saveDocument(url, name).then(
      () => tell(`${name} er lastet ned.`, 'info'),
      (error: unknown) => tell(notSavedText(error, `Kunne ikke laste ned ${name}.`), 'error'),
    )
    setSaving(false)
  }
  return (
    <div className={styles.pdf}>
      {!isSmall && (
        <div className={styles.tools} role="toolbar" aria-label="PDF">
          <TextButton className={styles.zoom} aria-label="Forminsk" onPress={() => zoomTo(zoom - 1)}>−</TextButton>
          <span role="status">{zooms[zoom]} %</span>
          <TextButton className={styles.zoom} aria-label="Forstørr" onPress={() => zoomTo(zoom + 1)}>+</TextButton>
          <TextButton className={styles.print} onPress={() => frame.current?.contentWindow?.print()}>Skriv ut</TextButton>
          {saveAs && <TextButton aria-busy={isSaving} onPress={() => void save(saveAs)}>Last ned</TextButton>}
        </div>
      )}
      <div className={styles.pages}>
        {/* Pages are as wide as their frame. */}
        <iframe
          ref={frame}
          style={{ width: `${zooms[zoom]}%` }}
          src={`${url}#navpanes=0&view=FitH&toolbar=0`}
          aria-label={label}
          referrerPolicy="no-referrer"
          onLoad={() => setLoaded(true)}
          onError={onError}
        />
        {isPale && isLoaded && <div className={styles.pale} onAnimationEnd={() => setPale(false)} />}
      </div>
      {isCovered && <Waiting isOver={isLoaded} onGone={() => setCovered(false)} />}
    </div>
  )
}

/** Covers the document until it is there, and a moment longer: the viewer is black before it has drawn the first page. */
export const Waiting = ({ isOver, onGone }: { isOver?: boolean; onGone?: () => void }) => (
  <div
    className={classes(styles.waiting, isOver && styles.over)}
    onAnimationEnd={event => event.target === event.currentTarget && onGone?.()}
  >
    <Spinner size={24} />
  </div>
)
