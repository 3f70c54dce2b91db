/*
 * Shows who has access to a page, in two lists: grants on the page itself and grants that come
 * through its room. The sharing store holds the loaded access, the picked colleagues, the role and
 * one `busy` flag that blocks the controls across the tab. If the person may share, a form for new
 * access appears and the direct grants become editable; room grants are read-only here. Changes go
 * through store actions, and the lists redraw from what the store then holds.
 */
import { useEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import type { DriveGrant, DriveSpace } from '../../../chat-core/api/driveRecords.ts'
import type { DirectoryMember } from '../../../chat-core/api/types.ts'
import { grantText, mayShare, type PageSharingStore } from '../../../chat-core/artifacts/sharing.ts'
import { driveRoleOptions, spaceKindLabel } from '../../../chat-core/drive/spaces.ts'
import { memberDisplayName } from '../../../chat-core/text/people.ts'
import {
  Column, OptionChips, PillButton, PrimaryPillButton, Row, SearchField, Text, useFocusKept,
} from '../../kit/index.ts'
import { FoundPeople } from './FoundPeople.tsx'
import styles from './sharing.module.css'

/** Who can open the page, and through what. */
export function AccessTab({ sharing, space, isAlone }: {
  sharing: PageSharingStore
  space: DriveSpace
  /** The person has the page alone, without its room. */
  isAlone?: boolean
}) {
  // The assertion is a precondition: access must be loaded before this tab is mounted, since the
  // destructuring below fails on null.
  const access = useStore(sharing, state => state.access)!
  const busy = useStore(sharing, state => state.busy)
  // Each list has its own error, so one can fail while the other is shown. The error takes the
  // place of the empty-list note, and `Grants` draws a note just when its list is empty.
  const { direct, directError, inherited, inheritedError } = access
  // Decides both whether the form is shown and whether the direct grants receive `sharing`, the
  // prop that makes them editable.
  const isAllowed = useStore(sharing, mayShare)
  return (
    <Column gap="lg">
      <Text as="p" size="secondary" tone="muted">
        Tilgang til denne siden styres av direkte tilganger og rommet «{space.name}».
      </Text>
      {isAllowed && <NewAccess sharing={sharing} company={space.company_slug} />}
      <section className={styles.part}>
        <Text as="h3" weight="600">Direkte tilgang til siden</Text>
        <Grants
          grants={direct}
          note={directError ?? 'Ingen direkte tilganger. Tilgang fra rommet gjelder fortsatt.'}
          sharing={isAllowed ? sharing : undefined}
        />
      </section>
      <section className={styles.part}>
        <Text as="h3" weight="600">Tilgang via rommet · {space.name}</Text>
        <Text as="p" size="secondary" tone="muted">
          {isAlone
            ? 'Siden er delt direkte med deg. Informasjon om rommets eierskap er ikke tilgjengelig her.'
            : `${spaceKindLabel(space)}. Rommets eier og medlemsregler gjelder også for denne siden.`}
        </Text>
        <Grants
          grants={inherited}
          note={inheritedError ?? 'Ingen ekstra delingsregler på rommet. Eierskap og eventuelt gruppemedlemskap gjelder fortsatt.'}
        />
      </section>
      <PillButton
        icon="refresh"
        label="Oppdater tilgang"
        className={styles.start}
        disabled={busy}
        onPress={() => void sharing.getState().loadAccess()}
      />
    </Column>
  )
}

function NewAccess({ sharing, company }: { sharing: PageSharingStore; company?: string | null }) {
  const [query, setQuery] = useState('')
  const busy = useStore(sharing, state => state.busy)
  // The picked people and the role live in the store, because `giveAccess` takes no arguments and
  // reads its input there. The search text is local, as nothing outside this form needs it.
  const picked = useStore(sharing, state => state.picked)
  const role = useStore(sharing, state => state.role)
  const field = useRef<HTMLInputElement>(null)
  const section = useRef<HTMLElement>(null)
  useFocusKept(section)
  const { choose, giveAccess } = sharing.getState()
  // Called by click and by Enter from the search results. The results are not disabled while work
  // is under way, so the guard has to stand here.
  const pick = (member: DirectoryMember) => {
    if (busy) return
    // Email identifies a person. Picking someone twice leaves the list as it was, but still clears
    // the search and returns focus to the field, ready for the next name.
    if (!picked.some(({ email }) => email === member.email)) choose({ picked: [...picked, member] })
    setQuery('')
    field.current?.focus()
  }
  // The button names a number from two people up: 3 picked gives «Gi 3 kollegaer tilgang», while 0
  // or 1 gives «Gi tilgang». With 0 it is disabled.
  return (
    <section ref={section} className={styles.part}>
      <Text as="h3" weight="600">Legg til kollegaer</Text>
      <SearchField
        ref={field}
        aria-label="Søk etter kollegaer"
        placeholder="Navn eller e-post"
        autoFocus
        readOnly={busy}
        value={query}
        onChange={setQuery}
      />
      {picked.length > 0 && (
        <Row wrap gap="sm">
          {picked.map(member => (
            <PillButton
              key={member.email}
              label={`${memberDisplayName(member)} ×`}
              accessibilityLabel={`Ta bort ${memberDisplayName(member)}`}
              disabled={busy}
              onPress={() => choose({ picked: picked.filter(one => one !== member) })}
            />
          ))}
        </Row>
      )}
      <FoundPeople
        field={field}
        query={query}
        company={company ?? undefined}
        picked={picked}
        hint="Velg kollega som skal få tilgang"
        onPick={pick}
      />
      <OptionChips options={driveRoleOptions} value={role} onChange={next => choose({ role: next })} />
      <PrimaryPillButton
        label={picked.length > 1 ? `Gi ${picked.length} kollegaer tilgang` : 'Gi tilgang'}
        className={styles.start}
        disabled={busy || picked.length === 0}
        onPress={() => void giveAccess()}
      />
    </section>
  )
}

/** With `sharing`, the person may change them. */
function Grants({ grants, note, sharing }: { grants: readonly DriveGrant[]; note: string; sharing?: PageSharingStore }) {
  // The note carries either the reason the list is empty or the error that kept it from loading;
  // the caller has already chosen which.
  if (grants.length === 0) return <Text as="p" size="secondary" tone="muted">{note}</Text>
  // Keyed by `grant_id`, so an editor that is open on one grant stays with that grant when others
  // are added or removed.
  return (
    <div role="list">
      {grants.map(grant => (
        <div key={grant.grant_id} role="listitem">
          {sharing
            ? <OwnGrant grant={grant} sharing={sharing} />
            : <div className={styles.grant}><GrantWords grant={grant} inherited /></div>}
        </div>
      ))}
    </div>
  )
}

/**
 * `||` and not `??`, so that an empty label also falls back to the general name.
 */
const nameOf = ({ principal_label: label }: DriveGrant) => label || 'Ukjent bruker'

/**
 * `inherited` affects the wording from `grantText` alone; the layout is the same in both lists.
 */
const GrantWords = ({ grant, inherited = false }: { grant: DriveGrant; inherited?: boolean }) => (
  <div className={styles.words}>
    <Text as="div" lines={1} weight="600">{nameOf(grant)}</Text>
    <Text as="div" lines={1} size="meta" tone="muted">{grantText(grant, inherited)}</Text>
  </div>
)

/**
 * One direct grant with its editor folded underneath. Removal takes two presses in separate steps,
 * and the second step first puts focus on the cancel button, so a repeated Enter does not remove
 * anything.
 */
function OwnGrant({ grant, sharing }: { grant: DriveGrant; sharing: PageSharingStore }) {
  // Moves from shown to changing to removing. «Endre» leads back to shown from either open step,
  // which also makes it the way to fold the editor.
  const [step, setStep] = useState<'shown' | 'changing' | 'removing'>('shown')
  const busy = useStore(sharing, state => state.busy)
  const box = useRef<HTMLDivElement>(null)
  useFocusKept(box)
  // The opened part may lie below the visible area, so each open step is scrolled into view;
  // folding it does not scroll. `void` keeps the effect from returning a value that React would
  // take for a cleanup.
  useEffect(() => void (step !== 'shown' && box.current?.scrollIntoView({ block: 'nearest' })), [step])
  const { changeRole, endAccess } = sharing.getState()
  const close = () => setStep('shown')
  const name = nameOf(grant)
  // A role outside `driveRoleOptions` gives null, and no chip is marked. After `changeRole` the
  // editor folds only on a truthy result; on failure it stays open. Nothing folds it after
  // `endAccess`: the row goes when its grant leaves the list.
  return (
    <div ref={box}>
      <div className={styles.grant}>
        <GrantWords grant={grant} />
        <PillButton
          label="Endre"
          accessibilityLabel={`Endre tilgang for ${name}`}
          aria-expanded={step !== 'shown'}
          disabled={busy}
          onPress={() => setStep(step === 'shown' ? 'changing' : 'shown')}
        />
      </div>
      {step === 'changing' && (
        <div className={styles.below}>
          <OptionChips
            options={driveRoleOptions}
            value={driveRoleOptions.find(({ key }) => key === grant.role)?.key ?? null}
            disabled={busy}
            onChange={role => void changeRole(grant, role).then(isDone => isDone && close())}
          />
          <PillButton
            tone="danger"
            label="Fjern direkte tilgang"
            accessibilityLabel={`Fjern direkte tilgang for ${name}`}
            className={styles.start}
            disabled={busy}
            onPress={() => setStep('removing')}
          />
        </div>
      )}
      {step === 'removing' && (
        <div className={styles.below}>
          <Text as="p" role="alert">
            Fjerne direkte tilgang for {name}? Tilgang gjennom rommet eller en gruppe beholdes.
          </Text>
          <Row wrap gap="sm">
            <PillButton label="Avbryt fjerning" autoFocus disabled={busy} onPress={close} />
            <PrimaryPillButton label="Fjern direkte tilgang" disabled={busy} onPress={() => void endAccess(grant)} />
          </Row>
        </div>
      )}
    </div>
  )
}
