/*
 * Draws the navigation of the drive and moves between its places: views across rooms, single rooms
 * and the trash. Which place is marked follows from three pieces of shared state: the open view,
 * the trashed flag and the selected room. An open view outranks the trash, and the trash outranks
 * the room. Each way of moving therefore clears the selection and sets the view and the flag
 * itself, so that nothing from the last place lingers.
 */
import type { DriveSpace } from '../../../chat-core/api/driveRecords.ts'
import { disambiguateSpaceNames } from '../../../chat-core/drive/spaces.ts'
import { driveViewLabels, type DriveView } from '../../../chat-core/drive/views.ts'
import { Icon, type IconName } from '../../icons/index.ts'
import { classes, Pressable, ScreenTitleBar, ScrollArea, SectionLabel, Text, type PressableProps } from '../../kit/index.ts'
import { useDrive, useStores } from '../../stores.tsx'
import type { FilesDialog } from '../FilesScreen.tsx'
import styles from './sidebar.module.css'
import { useView } from './shownList.ts'
import { Transfers } from './Transfers.tsx'

/**
 * Pairs of a view and its icon, drawn in this order. The labels come from driveViewLabels.
 */
const views = [['recent', 'clock'], ['favorites', 'star'], ['shared', 'group']] as const satisfies [DriveView, IconName][]

/** The places in Files: lists across rooms, the rooms, and the trash. */
export function Sidebar({ onDialog }: { onDialog: (dialog: FilesDialog) => void }) {
  const { drive, driveSelection, driveViews } = useStores()
  const view = useView()
  // While this is empty, the views and the trash are left out too. "Nytt rom" stays, as it needs
  // no room to exist.
  const spaces = useDrive(state => state.spaces)
  const spaceId = useDrive(state => state.spaceId)
  const trashed = useDrive(state => state.trashed)
  const busy = useDrive(state => state.busy)
  // Worked out over all rooms, not within each group, so equal names in different groups are seen
  // together. The rows read it with a non-null assertion, which relies on an entry for each id in
  // this same list.
  const names = disambiguateSpaceNames(spaces)

  // The selected room is left as it is. The room just isn't marked while a view is open.
  function openView(next: DriveView) {
    driveSelection.getState().clear()
    drive.getState().setTrashed(false)
    driveViews.getState().open(next)
  }
  // Both the view and the trash must be switched off here: with either of them on, the chosen room
  // would not be marked as the current place.
  function openSpace(space: DriveSpace) {
    driveSelection.getState().clear()
    driveViews.getState().close()
    drive.getState().setTrashed(false)
    drive.getState().selectSpace(space.space_id)
  }
  // Uses the flag as last drawn. From a room, the first press turns the trash on and the next
  // turns it off again, without choosing another room in between.
  function toggleTrash() {
    driveSelection.getState().clear()
    driveViews.getState().close()
    drive.getState().setTrashed(!trashed)
  }

  return (
    <nav className={styles.sidebar} aria-label="Steder i Filer">
      <ScreenTitleBar title="Filer" />
      <ScrollArea className={styles.places}>
        {spaces.length > 0 && views.map(([key, icon]) => (
          <Place key={key} icon={icon} label={driveViewLabels[key]} selected={view === key} onPress={() => openView(key)} />
        ))}
        {groupSidebarSpaces(spaces).map(group => (
          <div key={group.label} role="group" aria-label={group.label}>
            <SectionLabel label={group.label} />
            {group.spaces.map(space => (
              <Place
                key={space.space_id}
                icon={space.kind === 'personal' ? 'person' : space.kind === 'group' ? 'group' : 'drive'}
                label={names.get(space.space_id)!}
                selected={!view && !trashed && space.space_id === spaceId}
                onPress={() => openSpace(space)}
              />
            ))}
          </div>
        ))}
        {spaces.length > 0 && (
          <div className={styles.trash}>
            <Place icon="delete" label="Papirkurv" selected={!view && trashed} onPress={toggleTrash} />
          </div>
        )}
      </ScrollArea>
      <div className={styles.foot}>
        <Transfers />
        <Place icon="add-account" label="Nytt rom" disabled={busy} onPress={() => onDialog('room')} />
      </div>
    </nav>
  )
}

/**
 * Left out, selected gives neither the style nor aria-current. "Nytt rom" uses that, since it
 * opens a dialog and is no place to be in.
 */
function Place({ icon, label, selected, ...rest }: Pick<PressableProps, 'disabled' | 'onPress'> & {
  icon: IconName
  label: string
  selected?: boolean
}) {
  return (
    <Pressable
      className={classes(styles.place, selected && styles.selected)}
      aria-current={selected ? 'page' : undefined}
      {...rest}
    >
      <Icon name={icon} size={15} />
      <Text lines={1}>{label}</Text>
    </Pressable>
  )
}

/**
 * Splits the rooms in two and keeps their order within each part. Personal, group and work, in
 * that order, become "Mine filer" with personal and work, and "Firma og grupper" with the group. A
 * kind not named here lands in the second part, and a part without rooms is dropped together with
 * its heading.
 */
function groupSidebarSpaces(spaces: readonly DriveSpace[]) {
  const isMine = ({ kind }: DriveSpace) => kind === 'personal' || kind === 'work'
  return [
    { label: 'Mine filer', spaces: spaces.filter(isMine) },
    { label: 'Firma og grupper', spaces: spaces.filter(space => !isMine(space)) },
  ].filter(group => group.spaces.length > 0)
}
