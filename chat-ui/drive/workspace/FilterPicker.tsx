/*
 * Offers the choices for one filter in a sheet, with a check mark on the current one. The field
 * named by the prop picks the sheet, and every choice goes through the same function, which closes
 * the sheet and hands on a change of that field alone.
 */
import {
  changedSincePresets, fileTypeFilterLabels, presetOf, sinceOf,
} from '../../../chat-core/drive/filters.ts'
import type { DriveFilters } from '../../../chat-core/api/driveRecords.ts'
import type { FileTone } from '../../../common/fileKinds.ts'
import { EmptyText, Sheet, SheetItem } from '../../kit/index.ts'
import { useFilters, usePeople } from './useFilters.ts'

/** Asks what the list is to be narrowed to. */
export function FilterPicker({ by, onClose }: { by: keyof DriveFilters; onClose: () => void }) {
  const { filters, change } = useFilters()
  const people = usePeople()
  // Closing comes first, then the change, so a choice always ends the sheet, even when it picks
  // what was already set.
  const choose = (changes: DriveFilters) => {
    onClose()
    change(changes)
  }
  switch (by) {
    case 'type':
      return (
        <Sheet dialog role="dialog" title="Type" accessibilityLabel="Velg filtype" onClose={onClose}>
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
      )
    // The hint hangs on the label's exact text, so a new wording for unknown users must be changed
    // here too. An empty list of people still leaves the row that clears the filter.
    case 'person':
      return (
        <Sheet dialog role="dialog" title="Person" accessibilityLabel="Velg hvem som lastet opp" onClose={onClose}>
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
      )
    // The presets are compared by identity: presetOf has to give back the very object from
    // changedSincePresets, as an equal copy would get no check mark.
    case 'since':
      return (
        <Sheet dialog role="dialog" title="Endret" accessibilityLabel="Velg tidsrom" onClose={onClose}>
          {changedSincePresets.map(preset => (
            <SheetItem
              key={preset.label}
              icon={preset === presetOf(filters.since) ? 'check' : 'clock'}
              label={preset.label}
              onPress={() => choose({ since: sinceOf(preset) })}
            />
          ))}
        </Sheet>
      )
  }
}
