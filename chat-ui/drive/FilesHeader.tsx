/*
 * Stacks the controls above the list. Each part reads what it needs from the stores by itself, so
 * only `onDialog` is handed down, and the parts affect each other through the stores alone. Rooms,
 * trash and uploads belong to `drive`, filters to `driveSort`, and the search text to
 * `useRoomSearch`. Dialogs aren't drawn here: `Actions` just names the one that is wanted.
 */
import { useStore } from 'zustand'
import type { DriveUploadProgress } from '../../chat-core/drive/state.ts'
import { selectedSpace } from '../../chat-core/drive/state.ts'
import { hasDriveFilters } from '../../chat-core/drive/sorting.ts'
import { groupSpacesForPicker, hasPermission, spaceKindLabel } from '../../chat-core/drive/spaces.ts'
import { Icon } from '../icons/index.ts'
import { LiveText, OptionChips, PillButton, PrimaryPillButton, Row, SearchField, Text } from '../kit/index.ts'
import { usePickFiles } from '../pickFiles.ts'
import { SectionTitleBar } from '../shell/TopBar.tsx'
import { useDrive, useStores } from '../stores.tsx'
import { DriveBreadcrumb } from './DriveBreadcrumb.tsx'
import styles from './drive.module.css'
import type { FilesDialog } from './FilesScreen.tsx'
import { useRoomSearch } from './RoomSearch.tsx'
import { RoomsError } from './RoomsError.tsx'

/** What stands above the narrow list: the rooms, the way into the folder, and what can be done there. */
export function FilesHeader({ onDialog }: { onDialog: (dialog: FilesDialog) => void }) {
  // Without rooms the controls have nothing to act on and are left out. `RoomsError` stands
  // outside this condition, so a failure to load the rooms can still be seen.
  const hasRooms = useDrive(state => state.spaces.length > 0)
  return (
    <>
      <SectionTitleBar title="Filer" />
      {hasRooms && (
        <div className={styles.header}>
          <Rooms />
          <DriveBreadcrumb />
          <Search />
          <Filtered />
          <Actions onDialog={onDialog} />
          <UploadLine />
        </div>
      )}
      <RoomsError />
    </>
  )
}

/**
 * Every group has its own row of chips, but all rows get the same `spaceId`, so a row without the
 * selected room has nothing marked. The visible group label is hidden from screen readers because
 * the group already carries it as its name.
 */
function Rooms() {
  const { drive } = useStores()
  const spaces = useDrive(state => state.spaces)
  const spaceId = useDrive(state => state.spaceId)
  const selected = useDrive(selectedSpace)
  return (
    <>
      {groupSpacesForPicker(spaces).map(group => (
        <div key={group.key} role="group" aria-label={group.label}>
          <Text as="div" size="label" tone="faint" aria-hidden className={styles.groupLabel}>{group.label}</Text>
          <OptionChips
            options={group.spaces.map(space => ({ key: space.space_id, label: space.name }))}
            value={spaceId}
            onChange={drive.getState().selectSpace}
          />
        </div>
      ))}
      {selected && <Text as="p" size="meta" tone="muted">{spaceKindLabel(selected)}</Text>}
    </>
  )
}

function Search() {
  const { text, setText } = useRoomSearch()
  return (
    <SearchField
      placeholder="Søk i navn og filnavn i dette rommet"
      aria-label="Søk i rommet"
      value={text}
      onChange={setText}
    />
  )
}

/** Filters are set in wider windows, and still hold in this one. */
function Filtered() {
  const { driveSort } = useStores()
  const isFiltered = useStore(driveSort, state => hasDriveFilters(state.filters))
  return isFiltered && (
    <PillButton
      icon="filter"
      label="Fjern filtre"
      accessibilityLabel="Fjern alle filtre"
      className={styles.filtered}
      onPress={() => driveSort.getState().clearFilters()}
    />
  )
}

function Actions({ onDialog }: { onDialog: (dialog: FilesDialog) => void }) {
  const { drive } = useStores()
  // True without a selected room as well as in the trash. It stops new folders and uploads, but
  // not a new room, and not the trash button, which is also the way out of the trash.
  const isReadOnly = useDrive(state => !state.spaceId || state.trashed)
  const trashed = useDrive(state => state.trashed)
  const busy = useDrive(state => state.busy)
  const space = useDrive(selectedSpace)
  // Uploads are tracked apart from `busy`, so other work in the store doesn't disable the upload
  // button.
  const isUploading = useDrive(state => state.upload !== null)
  const pickFiles = usePickFiles()
  // Closing the file dialog without a choice gives an empty list, and then the store isn't called.
  const upload = async () => {
    const files = await pickFiles()
    if (files.length > 0) await drive.getState().uploadFiles(files)
  }
  return (
    <Row wrap gap="sm">
      <PillButton icon="folder" label="Ny mappe" disabled={isReadOnly || busy} onPress={() => onDialog('folder')} />
      <PrimaryPillButton label="Last opp" busy={isUploading} disabled={isReadOnly} onPress={() => void upload()} />
      <PillButton icon="drive" label="Nytt rom" disabled={busy} onPress={() => onDialog('room')} />
      {space && hasPermission(space, 'share') && <PillButton label="Rominnstillinger" disabled={busy} onPress={() => onDialog('settings')} />}
      <PillButton
        role="checkbox"
        aria-checked={trashed}
        className={trashed ? styles.on : undefined}
        icon={trashed ? 'delete' : 'archive'}
        label="Papirkurv"
        onPress={() => drive.getState().setTrashed(!trashed)}
      />
    </Row>
  )
}

/** The name is read out when it changes, the figures are only seen. */
function UploadLine() {
  const upload = useDrive(state => state.upload)
  return (
    <>
      <LiveText hidden text={upload ? `Laster opp ${upload.name}` : ''} />
      {upload && (
        <Text as="p" size="secondary" tone="muted" lines={1} aria-hidden>
          <Icon name="send" size={12} /> {uploadText(upload)}
        </Text>
      )}
    </>
  )
}

/**
 * The second of three files, with 512 of 2048 bytes sent, reads 'Laster opp a.pdf (2 av 3) · 25
 * %'.
 */
function uploadText({ name, sent, total, done, count }: DriveUploadProgress): string {
  // `done` counts the finished files, so the one under way is one further. A single file gets no
  // place.
  const place = count > 1 ? ` (${done + 1} av ${count})` : ''
  // A total of 0 would mean dividing by zero, so the share is left out then. The cap keeps it at
  // 100 should more be sent than the total says.
  const share = total > 0 ? ` · ${Math.min(100, Math.round((sent / total) * 100))} %` : ''
  return `Laster opp ${name}${place}${share}`
}
