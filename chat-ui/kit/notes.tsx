import styles from './notes.module.css'

/** In place of a list that is empty, or not here yet. */
export function EmptyText({ text, loading }: { text: string; loading?: boolean }) {
  return <p className={styles.empty}>{loading ? 'Henter…' : text}</p>
}

export function ErrorLine({ text }: { text?: string | null }) {
  return text ? <p role="alert" className={styles.error}>{text}</p> : null
}

export function StatTile({ value, label }: { value: string | number; label: string }) {
  return (
    <div className={styles.tile}>
      <div className={styles.figure}>{value}</div>
      <div className={styles.tileLabel}>{label}</div>
    </div>
  )
}

export function LabelValueRow({ label, value }: { label: string; value: string }) {
  return (
    <div className={styles.pair}>
      <div className={styles.tileLabel}>{label}</div>
      <div className={styles.value}>{value}</div>
    </div>
  )
}
