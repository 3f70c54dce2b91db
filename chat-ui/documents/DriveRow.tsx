import { memo, type ReactNode } from 'react'
import type { DriveFile, DriveFolder } from '../../chat-core/api/driveRecords.ts'
import { driveFileName, driveFileSubtitle, isDriveFileProcessing, isE2eeDriveItem } from '../../chat-core/drive/files.ts'
import { Icon, type IconName } from '../icons/index.ts'
import { classes, IconTile, Pressable, Text, type PressableProps } from '../kit/index.ts'
import { renderProbe } from '../renderProbe.ts'
import styles from './documents.module.css'

type DriveRowProps = Pick<PressableProps, 'onPress' | 'tabIndex' | 'aria-label'> & {
  icon: IconName
  title: string
  subtitle?: string
  trailing?: ReactNode
  dimmed?: boolean
}

function DriveRow({ icon, title, subtitle, trailing, dimmed, ...rest }: DriveRowProps) {
  renderProbe('DriveRow')
  return (
    <Pressable className={classes(styles.row, dimmed && styles.dimmed)} data-drive-row {...rest}>
      <IconTile icon={icon} size={40} />
      <span className={styles.words}>
        <Text as="div" lines={1} weight="500">{title}</Text>
        {subtitle && <Text as="div" lines={1} size="meta" tone="muted">{subtitle}</Text>}
      </span>
      {trailing}
    </Pressable>
  )
}

/** Pass the same `onPress` again, so that the row isn't drawn for nothing. */
type RowProps<Item> = { onPress: (item: Item) => void; isTabStop?: boolean }

export const DriveFileRow = memo(function DriveFileRow({ file, action = 'Åpne', onPress, isTabStop = true, today }: RowProps<DriveFile> & {
  file: DriveFile
  /** What a press does, for screen readers. */
  action?: string
  /** Any time of the day from which its age is told. */
  today?: Date
}) {
  const name = driveFileName(file)
  return (
    <DriveRow
      icon="file"
      title={name}
      subtitle={driveFileSubtitle(file, today)}
      aria-label={`${action} ${name}`}
      dimmed={file.status === 'trashed'}
      trailing={isDriveFileProcessing(file) && <Icon name="clock" size={14} />}
      tabIndex={isTabStop ? 0 : -1}
      onPress={() => onPress(file)}
    />
  )
})

/** A locked folder can be seen, but is opened on the web alone. */
export const DriveFolderRow = memo(function DriveFolderRow({ folder, onPress, isTabStop = true }: RowProps<DriveFolder> & {
  folder: DriveFolder
}) {
  const isLocked = isE2eeDriveItem(folder)
  return (
    <DriveRow
      icon={isLocked ? 'lock' : 'folder'}
      title={folder.name}
      subtitle={isLocked ? 'Låst mappe · åpnes i Zelto på nett med passnøkkelen din' : 'Mappe'}
      aria-label={isLocked ? `Låst mappe ${folder.name}` : `Åpne mappen ${folder.name}`}
      dimmed={isLocked}
      trailing={!isLocked && <Icon name="chevron-right" size={16} />}
      tabIndex={isTabStop ? 0 : -1}
      onPress={() => !isLocked && onPress(folder)}
    />
  )
})
