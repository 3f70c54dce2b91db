/*
 * Shows one artifact page at a time in a sandboxed frame and answers it in place of the app. The
 * chosen tab's key becomes the end of the frame's address. The page asks through `postMessage`,
 * and the listener on this window replies with a greeting or with the sample sales.
 */
import { useEffect, useRef, useState } from 'react'
import { TabStrip } from '../kit/index.ts'
import styles from './gallery.module.css'

const pages = [
  { key: 'plan', label: 'Plan' },
  { key: 'design', label: 'Design med faner' },
  { key: 'document', label: 'Dokument' },
  { key: 'diagram', label: 'Diagram' },
  { key: 'code', label: 'Kode' },
  { key: 'table', label: 'Tabell' },
  { key: 'changes', label: 'Endringer' },
  { key: 'numbers', label: 'Levende tall' },
  { key: 'archived', label: 'Arkivert' },
] as const

const sales = [{ name: 'Ålesund', amount: 412_900 }, { name: 'Molde', amount: 287_350 }]

/** An artifact page of each kind, in a frame as the app shows them. */
export function Artifacts() {
  const [page, setPage] = useState<(typeof pages)[number]['key']>('plan')
  const frame = useRef<HTMLIFrameElement>(null)

  // Answers for the app, which has the numbers of the company.
  useEffect(() => {
    const answer = ({ source, data }: MessageEvent) => {
      const host = frame.current?.contentWindow
      // A window hears messages from many senders, so only those from this very frame with the
      // right mark are answered.
      if (source !== host || data?.__zelto !== 'zelto.artifact.data') return
      const more = data.type === 'hello'
        ? { type: 'ready', company: 'solbakken' }
        : { ok: true, rows: sales, as_of: new Date().toISOString() }
      // The request is sent back with the answer laid over it, so its other fields return
      // unchanged while `hello` turns into `ready`. Without `allow-same-origin` the frame has an
      // opaque origin, which can't be named as a target, hence the star.
      host?.postMessage({ ...data, ...more }, '*')
    }
    addEventListener('message', answer)
    return () => removeEventListener('message', answer)
  }, [])

  return (
    <main className={styles.artifacts}>
      <TabStrip tabs={pages} value={page} onChange={setPage} dense />
      <iframe
        ref={frame}
        className={styles.frame}
        title={pages.find(({ key }) => key === page)!.label}
        src={`/artifact-pages/${page}`}
        sandbox="allow-scripts allow-popups allow-forms allow-modals"
      />
    </main>
  )
}
