import { classes } from './classes.ts'
import { LiveText } from './LiveText.tsx'
import { Pressable } from './Pressable.tsx'
import styles from './toast.module.css'

/** What was just done, at the foot of a section, with the way back. */
export function UndoToast({ text, label = 'Angre', disabled, className, onUndo }: {
  /** Empty while there is nothing to tell. */
  text: string
  label?: string
  disabled?: boolean
  className?: string | false
  onUndo?: () => void
}) {
  return (
    <div className={classes(styles.place, className)}>
      <div className={text ? styles.toast : undefined}>
        <LiveText text={text} />
        {onUndo && (
          <Pressable className={styles.undo} aria-label="Angre" disabled={disabled} onPress={onUndo}>{label}</Pressable>
        )}
      </div>
    </div>
  )
}
