import { useEffect, useMemo, useState } from 'react'
import { useStore } from 'zustand'
import type { DriveFilters, DriveGrant } from '../../../chat-core/api/driveRecords.ts'
import {
  changedSinceLabel, changedSincePresets, fileTypeFilterLabels, presetOf, sinceOf, uploaderChoices,
} from '../../../chat-core/drive/filters.ts'
import { hasDriveFilters } from '../../../chat-core/drive/sorting.ts'
import { driveUserLabel } from '../../../chat-core/drive/userNames.ts'
import type { FileTone } from '../../../common/fileKinds.ts'
import { classes, EmptyText, IconButton, Pressable, Sheet, SheetItem, Text } from '../../kit/index.ts'
import { useDrive, useStores } from '../../stores.tsx'
import styles from './header.module.css'
import { useShownList, useView } from './shownList.ts'

type Picker = keyof DriveFilters

const noGrants: readonly DriveGrant[] = []

/** Narrows the list by kind, person and time. */
export function FilterBar() {
  const { driveSort, driveUserNames, driveViews } = useStores()
  const isSearch = useView() === 'search'
  const roomFilters = useStore(driveSort, state => state.filters)
  const searchFilters = useStore(driveViews, state => state.filters)
  const filters = isSearch ? searchFilters : roomFilters
  const names = useStore(driveUserNames, state => state.names)
  const [picker, setPicker] = useState<Picker | null>(null)
  const people = usePeople()

  function apply(next: DriveFilters) {
    setPicker(null)
    if (isSearch) driveViews.getState().search(driveViews.getState().query, next)
    else driveSort.getState().setFilters(next)
  }
  const choose = (changes: DriveFilters) => apply({ ...filters, ...changes })
  const person = people.find(({ id }) => id === filters.person)?.label ?? driveUserLabel(names, filters.person)

  return (
    <div className={styles.filters} role="group" aria-label="Filtre">
      <FilterPill
        label={filters.type ? `Type · ${fileTypeFilterLabels[filters.type]}` : 'Type'}
        isOn={Boolean(filters.type)}
        onPress={() => setPicker('type')}
        onClear={() => choose({ type: null })}
      />
      <FilterPill
        label={filters.person ? `Person · ${person}` : 'Person'}
        isOn={Boolean(filters.person)}
        onPress={() => setPicker('person')}
        onClear={() => choose({ person: null })}
      />
      <FilterPill
        label={changedSinceLabel(filters.since)}
        isOn={Boolean(filters.since)}
        onPress={() => setPicker('since')}
        onClear={() => choose({ since: null })}
      />
      {hasDriveFilters(filters) && <ClearFilters onPress={() => apply({})} />}
      {picker === 'type' && (
        <Sheet dialog role="dialog" title="Type" accessibilityLabel="Velg filtype" onClose={() => setPicker(null)}>
          <SheetItem icon="file" label="Alle typer" onPress={() => choose({ type: null })} />
          {Object.entries(fileTypeFilterLabels).map(([type, label]) => (
            <SheetItem
              key={type}
              icon={type === filters.type ? 'check' : 'file'}
              label={label}
              onPress={() => choose({ type: type as FileTone })}
            />
          ))}
        </Sheet>
      )}
      {picker === 'person' && (
        <Sheet dialog role="dialog" title="Person" accessibilityLabel="Velg hvem som lastet opp" onClose={() => setPicker(null)}>
          <SheetItem icon="group" label="Alle" onPress={() => choose({ person: null })} />
          {people.map(({ id, label }) => (
            <SheetItem
              key={id}
              icon={id === filters.person ? 'check' : 'person'}
              label={label}
              hint={label === 'Ukjent bruker' ? 'Lastet opp av en bruker uten navn i listen' : undefined}
              onPress={() => choose({ person: id })}
            />
          ))}
          {people.length === 0 && (
            <EmptyText text="Ingen å velge blant ennå — listen fylles av hvem som har lastet opp det som vises, og av rommets medlemmer." />
          )}
        </Sheet>
      )}
      {picker === 'since' && (
        <Sheet dialog role="dialog" title="Endret" accessibilityLabel="Velg tidsrom" onClose={() => setPicker(null)}>
          {changedSincePresets.map(preset => (
            <SheetItem
              key={preset.label}
              icon={preset === presetOf(filters.since) ? 'check' : 'clock'}
              label={preset.label}
              onPress={() => choose({ since: sinceOf(preset) })}
            />
          ))}
        </Sheet>
      )}
    </div>
  )
}

export function ClearFilters({ onPress }: { onPress: () => void }) {
  return <Pressable className={styles.link} aria-label="Fjern alle filtre" onPress={onPress}>Fjern filtre</Pressable>
}

/** The choices, and what their records tell of people's names on the way. */
function usePeople() {
  const { driveSpaceGrants, driveUserNames } = useStores()
  const files = useShownList(list => list.files)
  const spaceId = useDrive(state => state.spaceId)
  // Known once somebody has looked at the settings of the room.
  const grants = useStore(driveSpaceGrants, state => (state.targetId === spaceId ? state.grants : noGrants))
  const names = useStore(driveUserNames, state => state.names)
  useEffect(() => {
    driveUserNames.getState().learn(files.map(file => [file.shared_by_user_id, file.shared_by]))
  }, [driveUserNames, files])
  return useMemo(() => uploaderChoices(files, grants, names), [files, grants, names])
}

function FilterPill({ label, isOn, onPress, onClear }: {
  label: string
  isOn: boolean
  onPress: () => void
  onClear: () => void
}) {
  return (
    <span className={classes(styles.pill, isOn && styles.on)}>
      <Pressable className={styles.choice} aria-label={`Filter: ${label}`} onPress={onPress}>
        <Text lines={1}>{label}</Text> <span aria-hidden>▾</span>
      </Pressable>
      {isOn && (
        <IconButton icon="close" label={`Fjern filteret ${label}`} size={24} iconSize={12} onPress={onClear} />
      )}
    </span>
  )
}
