import { memo, useState, type DragEvent } from 'react'
import { useStore } from 'zustand'
import type { DriveFile } from '../../../chat-core/api/driveRecords.ts'
import { driveFileName, isDriveFileProcessing } from '../../../chat-core/drive/files.ts'
import { isSelected } from '../../../chat-core/drive/selection.ts'
import { fileActionLabel, quickFileVerbs } from '../../../chat-core/drive/verbs.ts'
import { offeredVerbs } from '../../../chat-core/drive/workspace.ts'
import { formatDayLabel } from '../../../chat-core/text/dates.ts'
import { formatFileSize } from '../../../chat-core/text/fileTypes.ts'
import { Icon } from '../../icons/index.ts'
import { classes, IconButton, rightClickProps, Text } from '../../kit/index.ts'
import { renderProbe } from '../../renderProbe.ts'
import { useStores } from '../../stores.tsx'
import { startFileDrag } from './dragging.ts'
import { FilePress } from './FilePress.tsx'
import { FileThumb } from './FileThumb.tsx'
import { RenameField } from './RenameField.tsx'
import styles from './rows.module.css'
import { useFilePress } from './useFilePress.ts'
import type { RunFileVerb } from './useFileVerb.ts'

type FileRowProps = {
  file: DriveFile
  /** Whether Tab stops here. */
  isTabStop: boolean
  today: Date
  runVerb: RunFileVerb
}

export const FileRow = memo(function FileRow({ file, isTabStop, today, runVerb }: FileRowProps) {
  renderProbe('FileRow')
  const { file_id: fileId, version_no: version } = file
  const { driveSelection } = useStores()
  const selected = useStore(driveSelection, state => isSelected(state, fileId))
  const renaming = useStore(driveSelection, state => (state.renaming?.id === fileId ? state.renaming : null))
  const [isHovered, setHovered] = useState(false)
  const press = useFilePress(fileId)
  const name = driveFileName(file)
  return (
    <div
      className={classes(styles.row, selected && styles.selected, file.status === 'trashed' && styles.trashed)}
      data-file={fileId}
      draggable={!renaming}
      onDragStart={(event: DragEvent) =>
        startFileDrag(event, selected ? driveSelection.getState().selected : [fileId])}
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
      {...rightClickProps(press.openMenu)}
    >
      <FilePress className={styles.press} {...{ name, selected, isTabStop, press }} />
      <span className={styles.choice}>
        <input type="checkbox" aria-label={`Velg ${name}`} tabIndex={-1} checked={selected} onChange={press.toggle} />
      </span>
      <span className={styles.glyph}><FileThumb file={file} size={22} /></span>
      <span className={styles.name}>
        {renaming ? <RenameField row={renaming} name={name} /> : (
          <>
            <Text lines={1}>{name}</Text>
            {file.favorite && <span className={styles.favorite}><Icon name="star-filled" size={13} /></span>}
            {isDriveFileProcessing(file) && <Icon name="clock" size={13} />}
            {version && version > 1 ? <span className={styles.version}>v{version}</span> : null}
          </>
        )}
      </span>
      <span className={styles.sharedIn}><SharedIn fileId={fileId} /></span>
      <span className={styles.date}>{formatDayLabel(file.updated_at, today) || '—'}</span>
      <span className={styles.size}>{formatFileSize(file.byte_size) || '—'}</span>
      <span className={styles.quick}>{isHovered && !renaming && <QuickActions file={file} runVerb={runVerb} />}</span>
    </div>
  )
})

function QuickActions({ file, runVerb }: Pick<FileRowProps, 'file' | 'runVerb'>) {
  const offered = offeredVerbs(useStores(), [file], false)
  return quickFileVerbs.filter(verb => offered.includes(verb)).map(verb => {
    const { label, icon } = fileActionLabel(verb, [file])
    return (
      <IconButton
        key={verb}
        icon={icon}
        label={label}
        aria-label={`${label}: ${driveFileName(file)}`}
        size={28}
        tabIndex={-1}
        className={verb === 'favorite' && file.favorite ? styles.favorite : undefined}
        onPress={() => runVerb(verb, [file.file_id])}
      />
    )
  })
}

/** Empty until the answer is here. */
function SharedIn({ fileId }: { fileId: string }) {
  const { driveViews } = useStores()
  const conversations = useStore(driveViews, state => state.sharedInByFile[fileId])
  if (!conversations) return null
  const [first] = conversations
  if (!first) return '—'
  const more = conversations.length > 1 ? ` +${conversations.length - 1}` : ''
  return <Text lines={1}>{first.title || 'Samtale'}{more}</Text>
}
