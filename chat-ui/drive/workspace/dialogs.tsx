/*
 * Holds the two dialogs that come before a change to the folder tree: picking where something
 * moves, and confirming that a folder goes to the trash. Neither makes the change; they report the
 * choice through onPick or onConfirm, and the owner acts on it. Room, path, folders and the busy
 * flag are read from the drive store, so the choices follow what is loaded there.
 */
import type { DriveFolder, DriveFolderDetail } from '../../../chat-core/api/driveRecords.ts'
import { isE2eeDriveItem } from '../../../chat-core/drive/files.ts'
import { selectedSpace } from '../../../chat-core/drive/state.ts'
import { countDocuments, moveTargetsFor, type MoveTarget } from '../../../chat-core/drive/verbs.ts'
import { PillButton, Sheet, SheetItem, Text } from '../../kit/index.ts'
import { useDrive } from '../../stores.tsx'
import styles from './overlays.module.css'

/**
 * Typed by the kinds of MoveTarget, so a new kind must get an entry here. An ordinary folder has
 * none, as its name is enough.
 */
const targetHints: Readonly<Record<MoveTarget['kind'], string | undefined>> = {
  root: 'Roten av rommet',
  parent: 'Mappen over',
  folder: undefined,
}

/** Asks for a folder above the one that is shown, or in it. */
export function MoveDialog({ count, leftOut, onPick, onClose }: {
  count: number
  /** A folder can't go into itself. */
  leftOut?: DriveFolder
  /**
   * Gets the id of the target as it stands, and null is a valid choice, not a cancelled one.
   * Cancelling goes through onClose.
   */
  onPick: (folderId: string | null) => void
  onClose: () => void
}) {
  const space = useDrive(selectedSpace)
  const path = useDrive(state => state.path)
  const folders = useDrive(state => state.folders)
  // Keeps a second target from being pressed while the drive is busy.
  const busy = useDrive(state => state.busy)
  // The folder being moved and those that isE2eeDriveItem recognises are taken out before the
  // targets are made. Without leftOut, the first test compares with undefined and removes nothing.
  // The path is passed on unfiltered. If no target comes out of it, a text takes the place of the
  // list.
  const targets = moveTargetsFor(space, path, folders.filter(folder =>
    folder.folder_id !== leftOut?.folder_id && !isE2eeDriveItem(folder)))
  const title = count === 1 ? 'Flytt dokumentet' : `Flytt ${count} dokumenter`
  return (
    <Sheet dialog role="dialog" title={title} accessibilityLabel={`${title} til en mappe`} onClose={onClose}>
      {targets.map(({ folderId, name, kind }) => (
        <SheetItem
          key={folderId}
          icon={kind === 'folder' ? 'folder' : 'unarchive'}
          label={name}
          hint={targetHints[kind]}
          disabled={busy}
          onPress={() => onPick(folderId)}
        />
      ))}
      {targets.length === 0 && (
        <Text as="p" size="secondary" tone="muted">
          Det er ingen andre mapper i dette rommet ennå. Lag en mappe først, så kan dokumentene flyttes inn i den.
        </Text>
      )}
    </Sheet>
  )
}

/** Tells how much goes along before a folder does. */
export function TrashFolderDialog({ folder, counts, onConfirm, onClose }: {
  folder: DriveFolder
  /**
   * Null until the counting is done. The text then says that it is counting, and the confirm
   * button stays disabled, so nobody confirms without having seen the extent.
   */
  counts: DriveFolderDetail | null
  onConfirm: () => void
  onClose: () => void
}) {
  // Blocks the confirm button only. Cancelling is possible even while the drive is busy.
  const busy = useDrive(state => state.busy)
  return (
    <Sheet
      dialog
      role="dialog"
      title={`Legg «${folder.name}» i papirkurven?`}
      accessibilityLabel={`Legg mappen ${folder.name} i papirkurven`}
      onClose={onClose}
    >
      <Text as="p" size="secondary" role="status">{counts ? whatGoesAlong(counts) : 'Teller hva som ligger i mappen …'}</Text>
      <div className={styles.buttons}>
        <PillButton label="Avbryt" onPress={onClose} />
        <PillButton label="Legg i papirkurv" tone="danger" filled disabled={busy || !counts} onPress={onConfirm} />
      </div>
    </Sheet>
  )
}

/**
 * Builds the sentence from the parts that aren't zero. No files and 2 folders give "2 undermapper
 * følger med", 1 folder gives "1 undermappe", and files and folders together are joined with "og".
 */
function whatGoesAlong({ file_count: files, folder_count: folders }: DriveFolderDetail): string {
  const parts = [
    files > 0 && countDocuments(files),
    folders > 0 && `${folders} ${folders === 1 ? 'undermappe' : 'undermapper'}`,
  ].filter(Boolean)
  // Both counts are zero, so there is nothing to list and the sentence below would start with an
  // empty space.
  if (parts.length === 0) return 'Mappen er tom.'
  return `${parts.join(' og ')} følger med. Alt kan hentes tilbake fra papirkurven, som én handling.`
}
