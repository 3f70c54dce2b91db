import type { KeyboardEvent, MouseEvent } from 'react'
import { isSelected } from '../../../chat-core/drive/selection.ts'
import { shownList } from '../../../chat-core/drive/workspace.ts'
import type { Point } from '../../kit/index.ts'
import { useStores } from '../../stores.tsx'

/** What the pointer does to a document in a list: a press chooses it, a second one opens it. */
export function useFilePress(fileId: string) {
  const stores = useStores()
  const { drive, driveSelection, driveWorkspace } = stores
  const select = (modifiers: { meta?: boolean; shift?: boolean }) =>
    driveSelection.getState().click(fileId, modifiers, shownList(stores).files.map(file => file.file_id))
  return {
    toggle: () => select({ meta: true }),
    button: {
      onClick({ shiftKey, metaKey, ctrlKey, detail }: MouseEvent) {
        const meta = metaKey || ctrlKey
        if (detail >= 2 && !shiftKey && !meta) void drive.getState().openFile(fileId)
        else select({ shift: shiftKey, meta })
      },
      // Keys mean something else here than a press; without this, the engine would make one of them.
      onKeyDown(event: KeyboardEvent) {
        if (event.key === 'Enter' || event.key === ' ') event.preventDefault()
      },
      onKeyUp(event: KeyboardEvent) {
        if (event.key === ' ') event.preventDefault()
      },
    },
    /** For all that are chosen, if this one is among them. */
    openMenu(at: Point) {
      if (!isSelected(driveSelection.getState(), fileId)) driveSelection.getState().set([fileId])
      driveWorkspace.getState().show({ kind: 'fileMenu', at, fileIds: driveSelection.getState().selected })
    },
  }
}
