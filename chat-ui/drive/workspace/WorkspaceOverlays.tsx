/*
 * Draws the one overlay that the workspace store holds, such as a menu, a dialog, the preview or
 * the filter picker. The kind of the overlay picks the component, and its other fields, such as
 * file ids, a folder or a position, are passed on to it. Overlays that need whole files look them
 * up by id in the shown list, and what is picked goes back to the store's actions or to runVerb.
 * They share one close function, which leaves a newer overlay alone.
 */
import { useEffect } from 'react'
import { useStore } from 'zustand'
import type { DriveFile } from '../../../chat-core/api/driveRecords.ts'
import { driveFileName } from '../../../chat-core/drive/files.ts'
import { useStores } from '../../stores.tsx'
import { GrantDocumentAccessDialog } from '../DocumentAccess.tsx'
import { MoveDialog, TrashFolderDialog } from './dialogs.tsx'
import { FilterPicker } from './FilterPicker.tsx'
import { FileMenu, FolderMenu } from './menus.tsx'
import { Preview } from './Preview.tsx'
import { ShareDialog } from './ShareDialog.tsx'
import { useShownList } from './shownList.ts'
import type { RunFileVerb } from './useFileVerb.ts'

/** What lies over the workspace. */
export function WorkspaceOverlays({ runVerb }: { runVerb: RunFileVerb }) {
  const { driveSelection, driveViews, driveWorkspace } = useStores()
  const overlay = useStore(driveWorkspace, state => state.overlay)
  const files = useShownList(list => list.files)
  // Actions of the store, read once without subscribing. Only the overlay above causes a new
  // drawing when the workspace changes.
  const { moveFilesTo, moveFolderTo, notify, trashFolder } = driveWorkspace.getState()
  // Compares the object and not the kind, so a second share dialog opened with an object of its
  // own isn't closed by the first one.
  const close = () => {
    // What is open when a late answer comes isn't the dialog that waited for it.
    if (driveWorkspace.getState().overlay === overlay) driveWorkspace.getState().close()
  }
  // Keeps the order of the list, not of the ids, and drops ids that aren't in it. With b and a in
  // the list, the ids a and x give just a.
  const listed = (fileIds: readonly string[]) => files.filter(file => fileIds.includes(file.file_id))

  switch (overlay?.kind) {
    case 'fileMenu':
      return <FileMenu at={overlay.at} fileIds={overlay.fileIds} runVerb={runVerb} onClose={close} />
    case 'folderMenu':
      return <FolderMenu at={overlay.at} folder={overlay.folder} onClose={close} />
    case 'moveFiles': {
      // Taken out here so that the callback holds on to the ids of this overlay.
      const { fileIds } = overlay
      return <MoveDialog count={fileIds.length} onPick={id => void moveFilesTo(fileIds, id)} onClose={close} />
    }
    case 'moveFolder': {
      const { folder } = overlay
      return <MoveDialog count={1} leftOut={folder} onPick={id => void moveFolderTo(folder, id)} onClose={close} />
    }
    case 'trashFolder': {
      // The counts may still be null, in which case the dialog opens and says that it is counting.
      const { folder, counts } = overlay
      return <TrashFolderDialog folder={folder} counts={counts} onConfirm={() => void trashFolder(folder)} onClose={close} />
    }
    case 'share': {
      const shared = listed(overlay.fileIds)
      // None of the files is in the list any longer, so there is nothing to share. If only some
      // are gone, the dialog goes on with the rest.
      if (shared.length === 0) return null
      const done = (text: string) => {
        close()
        driveSelection.getState().clear()
        // Forgets before it loads. The other way round, what has just been loaded could be thrown
        // away again. Both calls take all the ids of the overlay, not only the files that were
        // still listed.
        driveViews.getState().forgetSharedIn(overlay.fileIds)
        void driveViews.getState().loadSharedInMany(overlay.fileIds)
        notify({ text })
      }
      return <ShareDialog files={shared} onDone={done} onClose={close} />
    }
    case 'grant':
      return <GrantDialog file={overlay.file} onClose={close} />
    case 'preview': {
      const [file] = listed([overlay.fileId])
      // The preview goes away when its file leaves the list, for example through a filter.
      if (!file) return null
      // Makes a handler for one verb. Downloading uses it directly and leaves the preview open.
      const run = (verb: 'open' | 'download') => () => runVerb(verb, [file.file_id])
      // Closes first, so that the opened document isn't covered by the preview.
      const open = () => {
        close()
        run('open')()
      }
      return <Preview file={file} onOpen={open} onDownload={run('download')} onClose={close} />
    }
    case 'filter':
      return <FilterPicker by={overlay.by} onClose={close} />
    case undefined:
      return null
  }
}

function GrantDialog({ file, onClose }: { file: DriveFile; onClose: () => void }) {
  const { driveGrants, driveWorkspace } = useStores()
  const { file_id: fileId } = file
  // Loads the grants when the dialog appears and again for another file. The void matters: React
  // takes a returned value for a cleanup function, and a promise isn't one.
  useEffect(() => void driveGrants.getState().load(fileId), [driveGrants, fileId])
  // Only tells about the grant. The dialog isn't closed from here, as onClose is passed
  // separately.
  const granted = (email: string) =>
    driveWorkspace.getState().notify({ text: `${email} har fått tilgang til «${driveFileName(file)}»` })
  return <GrantDocumentAccessDialog onGranted={granted} onClose={onClose} />
}
