/*
 * Shows a room's name and ownership and manages the direct grants on it. The grants live in the
 * driveSpaceGrants store, which loads them for the room given here; this component keeps just the
 * access being typed. Adding and removing go through that store, whose busy flag holds for the
 * form and the rows alike. The list is called empty only when there is neither an error nor an
 * unknown state, and a retry is offered only for the latter.
 */
import { useEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import type { DriveSpace } from '../../chat-core/api/driveRecords.ts'
import { driveRoleLabel, spaceKindLabel } from '../../chat-core/drive/spaces.ts'
import {
  EmptyText, ErrorLine, LabelValueRow, PillButton, PrimaryPillButton, SectionHeader, Sheet, Text, useFocusKept,
} from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import styles from './document.module.css'
import { GrantFields, noAccess } from './GrantFields.tsx'
import { GrantRow } from './GrantRow.tsx'

/** What a room is, and who has access to it. For those who may change that. */
export function RoomSettingsDialog({ space, onClose }: { space: DriveSpace; onClose: () => void }) {
  const { driveSpaceGrants } = useStores()
  const { grants, loading, error, isUnknown, busy, add, load, remove } = useStore(driveSpaceGrants)
  const [access, setAccess] = useState(noAccess)
  const { space_id: spaceId } = space
  // The void matters: an effect may return a cleanup function or nothing, and load gives a
  // promise. A change of room loads again.
  useEffect(() => void load(spaceId), [load, spaceId])
  // Removing a grant takes its row and the pressed button away. With tabIndex -1 the list itself
  // can take the focus from a script.
  const list = useRef<HTMLDivElement>(null)
  useFocusKept(list)
  const email = access.email.trim()
  const grant = async () => {
    // Checked here too, since the form's submit event leads here and not a press handler of the
    // button. An address of blanks is trimmed to nothing and stops at the first test.
    if (email && !busy && (await add({ principal_type: 'user', email, role: access.role }))) {
      // Only the address is emptied, so the next person can be given the same role. After a
      // failure it stays, to be corrected.
      setAccess({ ...access, email: '' })
    }
  }
  return (
    <Sheet
      dialog
      role="dialog"
      title="Rominnstillinger"
      accessibilityLabel={`Rominnstillinger for ${space.name}`}
      onClose={onClose}
    >
      <div className={styles.box}>
        <LabelValueRow label="Rom" value={space.name} />
        <LabelValueRow label="Eierskap" value={spaceKindLabel(space)} />
      </div>
      <Text as="p" size="meta" tone="muted" className={styles.note}>
        Rommedlemmer arver tilgang til filer og mapper i rommet. Reglene under gir direkte tilgang i tillegg.
      </Text>
      <SectionHeader label="Gi tilgang" />
      <form
        className={styles.newAccess}
        onSubmit={event => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault()
          void grant()
        }}
      >
        <GrantFields value={access} onChange={setAccess} />
        <PrimaryPillButton type="submit" label="Gi tilgang" busy={busy} disabled={!email} />
      </form>
      <SectionHeader label="Direkte tilgang" />
      <div ref={list} role="list" aria-label="Direkte tilgang" tabIndex={-1}>
        {grants.map(one => (
          <GrantRow
            key={one.grant_id}
            grant={one}
            about={[driveRoleLabel(one.role)]}
            busy={busy}
            onRemove={grantId => void remove(grantId)}
          />
        ))}
      </div>
      {grants.length === 0 && !error && !isUnknown && (loading
        ? <EmptyText text="Laster tilgang …" />
        : <EmptyText text="Ingen direkte tilganger. Rommedlemmer har fortsatt den tilgangen som følger rommet." />)}
      <ErrorLine text={error} onRetry={isUnknown ? () => void load(spaceId) : undefined} />
      <div className={styles.foot}><PillButton label="Lukk" onPress={onClose} /></div>
    </Sheet>
  )
}
