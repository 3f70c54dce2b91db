/*
 * Draws the menus for pressed documents and for one folder. Both work out which verbs are offered,
 * join each with its label and a function that runs it, and hand the result to one shared menu.
 * Document verbs go through the runVerb that was passed in, folder verbs straight to the workspace
 * store.
 */
import type { DriveFolder } from '../../../chat-core/api/driveRecords.ts'
import { driveFileName, isE2eeDriveItem } from '../../../chat-core/drive/files.ts'
import { selectedSpace } from '../../../chat-core/drive/state.ts'
import {
  fileActionLabel, folderActionsFor, folderVerbLabels, selectionSummary, type VerbLabel,
} from '../../../chat-core/drive/verbs.ts'
import { offeredVerbs } from '../../../chat-core/drive/workspace.ts'
import { useHost } from '../../host.tsx'
import { Sheet, SheetItem, type Point } from '../../kit/index.ts'
import { useDrive, useStores } from '../../stores.tsx'
import { useShownList } from './shownList.ts'
import type { RunFileVerb } from './useFileVerb.ts'

/** What can be done with the documents that were pressed. */
export function FileMenu({ at, fileIds, runVerb, onClose }: {
  at: Point
  fileIds: readonly string[]
  runVerb: RunFileVerb
  onClose: () => void
}) {
  const stores = useStores()
  const { copyText } = useHost()
  // Ids that the shown list does not hold drop out here, so the label and the offered verbs rest
  // on listed records only. The records come in the order of the list, not in that of fileIds.
  const files = useShownList(list => list.files).filter(file => fileIds.includes(file.file_id))
  // Undefined when no listed record is left; the label then comes from selectionSummary, as it
  // does for several documents.
  const [first] = files
  return (
    <Menu
      at={at}
      label={`Valg for ${files.length === 1 && first ? driveFileName(first) : selectionSummary(files)}`}
      refusal="Du har ikke rettigheter til å endre disse dokumentene"
      items={offeredVerbs(stores, files, copyText !== undefined).map(verb => ({
        verb, ...fileActionLabel(verb, files), run: () => runVerb(verb, fileIds),
      }))}
      onClose={onClose}
    />
  )
}

export function FolderMenu({ at, folder, onClose }: { at: Point; folder: DriveFolder; onClose: () => void }) {
  const { driveWorkspace } = useStores()
  // The room, the trash and the folder's encryption together decide which verbs are offered below.
  const space = useDrive(selectedSpace)
  const trashed = useDrive(state => state.trashed)
  return (
    <Menu
      at={at}
      label={`Valg for mappen ${folder.name}`}
      refusal="Rommet gir deg ikke rettigheter til å endre mappen"
      items={folderActionsFor(space, { trashed, locked: isE2eeDriveItem(folder) }).map(verb => ({
        verb, ...folderVerbLabels[verb], run: () => void driveWorkspace.getState().runFolderVerb(verb, folder),
      }))}
      onClose={onClose}
    />
  )
}

function Menu({ at, label, refusal, items, onClose }: {
  at: Point
  label: string
  /** Said where nothing can be done. */
  refusal: string
  /**
   * The verb serves as React key, so it may stand only once in a menu. An empty array is allowed:
   * a single locked row then gives the refusal as its hint, and pressing that row just closes the
   * menu.
   */
  items: (VerbLabel & { verb: string; run: () => void })[]
  onClose: () => void
}) {
  return (
    <Sheet role="menu" anchor={at} accessibilityLabel={label} onClose={onClose}>
      {items.map(({ verb, label: name, icon, hint, danger, run }) => (
        <SheetItem
          key={verb}
          icon={icon}
          label={name}
          hint={hint}
          danger={danger}
          onPress={() => {
            // Closing comes first, so that whatever run opens at once is not undone by the onClose
            // of this menu.
            onClose()
            run()
          }}
        />
      ))}
      {items.length === 0 && <SheetItem icon="lock" label="Ingen handlinger her" hint={refusal} onPress={onClose} />}
    </Sheet>
  )
}
