/*
 * Draws one folder in the list: it opens on a press, has a menu on right click, takes files
 * dropped on it and can be renamed in place. Its actions all come from the workspace store, while
 * the selection store tells whether this folder is being renamed.
 */
import { memo } from 'react'
import { useStore } from 'zustand'
import type { DriveFolder } from '../../../chat-core/api/driveRecords.ts'
import { isE2eeDriveItem } from '../../../chat-core/drive/files.ts'
import { Icon } from '../../icons/index.ts'
import { classes, Pressable, rightClickProps, Text } from '../../kit/index.ts'
import { useStores } from '../../stores.tsx'
import { useFolderDrop } from './dragging.ts'
import { RenameField } from './RenameField.tsx'
import styles from './rows.module.css'

/**
 * The memo helps only while the same folder object is passed in.
 */
export const FolderRow = memo(function FolderRow({ folder }: { folder: DriveFolder }) {
  const { driveSelection, driveWorkspace } = useStores()
  const { folder_id: folderId, name } = folder
  // Other folders get null here, so starting or ending a rename elsewhere doesn't render this row
  // again.
  const renaming = useStore(driveSelection, state => (state.renaming?.id === folderId ? state.renaming : null))
  const { dropOnFolder, runFolderVerb, show } = driveWorkspace.getState()
  const { isOver, target } = useFolderDrop(fileIds => void dropOnFolder(fileIds, folder))
  // Changes the icon and the texts. A press on a locked folder still sends 'open' to
  // runFolderVerb.
  const isLocked = isE2eeDriveItem(folder)
  // The empty cells hold the places of columns that a folder has nothing for. The press target is
  // absent during a rename, when the field takes the name's place.
  return (
    <div
      className={classes(styles.row, isOver && styles.selected)}
      {...rightClickProps(at => show({ kind: 'folderMenu', at, folder }))}
      {...target}
    >
      {!renaming && (
        <Pressable
          className={styles.press}
          aria-label={`Åpne mappen ${name}`}
          onPress={() => void runFolderVerb('open', folder)}
        />
      )}
      <span className={styles.choice} />
      <span className={styles.glyph}>
        <span className={styles.folderIcon}><Icon name={isLocked ? 'lock' : 'folder'} size={14} /></span>
      </span>
      <span className={styles.name}>
        {renaming ? <RenameField row={renaming} name={name} /> : (
          <>
            <Text lines={1} weight="600">{name}</Text>
            {isLocked && <Text size="meta" tone="muted" lines={1}>Låst · åpnes i Zelto på nett</Text>}
          </>
        )}
      </span>
      <span className={styles.sharedIn} />
      <span className={styles.date}>{isLocked ? 'Låst mappe' : 'Mappe'}</span>
      <span className={styles.size} />
      <span className={styles.quick}><Icon name="chevron-right" size={14} /></span>
    </div>
  )
})
