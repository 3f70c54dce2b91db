/*
 * Draws the toolbar for a selection of files: a summary, one button for each verb on offer, and a
 * button that clears the selection. The files pass through offeredVerbs and then
 * multiSelectionActions, and each verb that is left becomes a button. A press hands the verb and
 * the file ids to runVerb, so the bar itself changes no files.
 */
import type { DriveFile } from '../../../chat-core/api/driveRecords.ts'
import { fileActionLabel, multiSelectionActions, selectionSummary } from '../../../chat-core/drive/verbs.ts'
import { offeredVerbs } from '../../../chat-core/drive/workspace.ts'
import { Icon } from '../../icons/index.ts'
import { classes, Pressable, Text } from '../../kit/index.ts'
import { useDrive, useStores } from '../../stores.tsx'
import styles from './overlays.module.css'
import type { RunFileVerb } from './useFileVerb.ts'

/** What can be done with all that is chosen. */
export function SelectionBar({ files, runVerb }: { files: readonly DriveFile[]; runVerb: RunFileVerb }) {
  const stores = useStores()
  // Disables the verb buttons while the drive is busy. The clear button doesn't look at it and can
  // be pressed all the time.
  const busy = useDrive(state => state.busy)
  const summary = selectionSummary(files)
  return (
    <div className={styles.selection} role="toolbar" aria-label={summary}>
      <Text size="secondary" weight="600" className={styles.summary}>{summary}</Text>
      {multiSelectionActions(offeredVerbs(stores, files, false)).map(verb => {
        // Worked out from the whole set of files, so the wording can depend on which files are
        // chosen.
        const { label, icon, danger } = fileActionLabel(verb, files)
        return (
          <Pressable
            key={verb}
            className={classes(styles.action, danger && styles.danger)}
            aria-label={label}
            title={label}
            disabled={busy}
            onPress={() => runVerb(verb, files.map(file => file.file_id))}
          >
            <Icon name={icon} size={13} /><span>{label}</span>
          </Pressable>
        )
      })}
      <Pressable
        className={styles.clear}
        aria-label="Fjern markeringen"
        onPress={() => stores.driveSelection.getState().clear()}
      >
        <Text size="meta" tone="muted" lines={1}>Esc for å avbryte</Text><Icon name="close" size={13} />
      </Pressable>
    </div>
  )
}
