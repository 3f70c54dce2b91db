import { useStore } from 'zustand'
import { Icon } from '../icons/index.ts'
import { useStores } from '../stores.tsx'
import styles from './DropOverlay.module.css'

/** Lies over the conversation while files are dragged over the window. */
export function DropOverlay({ title }: { title: string }) {
  const { composer } = useStores()
  const isDragging = useStore(composer, state => state.dragging)
  return (
    <div aria-live="polite">
      {isDragging && (
        <div className={styles.veil}>
          <div className={styles.panel}>
            <Icon name="attach" size={34} />
            <strong>Slipp for å legge ved</strong>
            <span className={styles.title}>i {title}</span>
          </div>
        </div>
      )}
    </div>
  )
}
