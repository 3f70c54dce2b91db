import { useStore } from 'zustand'
import { recordingBudget, recordingBudgetBytes, recordingTimeLeft } from '../../chat-core/attachments/recording.ts'
import { formatDuration, formatNumber } from '../../chat-core/text/numbers.ts'
import { Pressable } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import styles from './RecordingBar.module.css'

const MEGABYTE = 1024 * 1024

/** What is being recorded of the screen, with the ways to end it. */
export function RecordingBar() {
  const { progress, stop, cancel } = useStore(useStores().screenRecording)
  if (!progress) return null
  const { seconds, bytes, warning } = progress
  const { used, spent } = recordingBudget(bytes)
  const isNearEnd = spent > 0.9
  const left = isNearEnd ? recordingTimeLeft(bytes, seconds) : null
  return (
    <div className={styles.layer}>
      <div className={styles.bar} role="toolbar" aria-label="Skjermopptak pågår">
        <span className={styles.dot} />
        <span className={styles.figures}>{formatDuration(Math.max(0, seconds))}</span>
        <span className={styles.meter}>
          <span
            className={isNearEnd ? styles.nearEnd : styles.spent}
            style={{ width: `${Math.round(spent * 100)}%` }}
          />
        </span>
        <span className={styles.figures}>
          {formatNumber(used / MEGABYTE, { least: 1 })} / {Math.round(recordingBudgetBytes / MEGABYTE)} MB
          {left !== null && ` · ${formatDuration(left)} igjen`}
        </span>
        <Pressable className={styles.stop} aria-label="Stopp opptaket" onPress={stop}>Stopp</Pressable>
        <Pressable className={styles.cancel} aria-label="Avbryt opptaket" onPress={cancel}>Avbryt</Pressable>
      </div>
      {warning && <p className={styles.warning}>{warning}</p>}
    </div>
  )
}
