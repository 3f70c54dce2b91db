/*
 * Shows one pill for each of the three filters and a button that clears them all. Pressing a pill
 * changes no filter: it asks the workspace to show an overlay of kind 'filter', naming the field
 * to choose for. Clearing goes straight through useFilters, by setting that field to null.
 */
import { useStore } from 'zustand'
import { changedSinceLabel, fileTypeFilterLabels } from '../../../chat-core/drive/filters.ts'
import { hasDriveFilters } from '../../../chat-core/drive/sorting.ts'
import { driveUserLabel } from '../../../chat-core/drive/userNames.ts'
import { classes, IconButton, Pressable, Row, Text, TextButton } from '../../kit/index.ts'
import { useStores } from '../../stores.tsx'
import styles from './header.module.css'
import { useFilters, usePeople } from './useFilters.ts'

/** Narrows the list by kind, person and time. */
export function FilterBar() {
  const { driveWorkspace, driveUserNames } = useStores()
  const { show } = driveWorkspace.getState()
  const { filters, change, clear } = useFilters()
  const { type, person, since } = filters
  const names = useStore(driveUserNames, state => state.names)
  const people = usePeople()
  // The chosen person may be missing from the people on offer, so the name store is the second
  // source. The result is used only when a person is set.
  const personLabel = people.find(({ id }) => id === person)?.label ?? driveUserLabel(names, person)
  return (
    <Row wrap gap="sm" role="group" aria-label="Filtre">
      <FilterPill
        label={type ? `Type · ${fileTypeFilterLabels[type]}` : 'Type'}
        isOn={Boolean(type)}
        onPress={() => show({ kind: 'filter', by: 'type' })}
        onClear={() => change({ type: null })}
      />
      <FilterPill
        label={person ? `Person · ${personLabel}` : 'Person'}
        isOn={Boolean(person)}
        onPress={() => show({ kind: 'filter', by: 'person' })}
        onClear={() => change({ person: null })}
      />
      <FilterPill
        label={changedSinceLabel(since)}
        isOn={Boolean(since)}
        onPress={() => show({ kind: 'filter', by: 'since' })}
        onClear={() => change({ since: null })}
      />
      {hasDriveFilters(filters) && (
        <TextButton aria-label="Fjern alle filtre" onPress={clear}>Fjern filtre</TextButton>
      )}
    </Row>
  )
}

/**
 * With isOn the pill also gets a button to clear it. That button stands beside the Pressable and
 * not inside it, as buttons can't be nested in HTML.
 */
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
