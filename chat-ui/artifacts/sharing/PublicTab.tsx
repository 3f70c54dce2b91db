/*
 * Lets a reader who may share the page make, change, renew and end its public link. Everything
 * comes from the sharing store: the tab loads the links on mount, picks the active one, and shows
 * either that link with its settings or the form for a new one, with earlier links below. The
 * parts hold no copy of the link. They call the store's actions, and what changes comes back
 * through `useStore`. The store's `busy` blocks the buttons that send something while a request
 * runs.
 */
import { useEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import type { DrivePublicLink } from '../../../chat-core/api/driveRecords.ts'
import {
  activeLink, mayShare, shareDateText, shareLinkStateText, type PageSharingStore,
} from '../../../chat-core/artifacts/sharing.ts'
import { useHost } from '../../host.tsx'
import { Column, OptionChips, PillButton, PrimaryPillButton, Row, Text, useFocusKept } from '../../kit/index.ts'
import styles from './sharing.module.css'

/**
 * `VersionChoice` turns these keys into a boolean and back: 'latest' is true, 'pinned' is false.
 */
const versions = [
  { key: 'latest', label: 'Alltid nyeste versjon' },
  { key: 'pinned', label: 'Bare versjonen som ble delt' },
] as const

/**
 * Days as text, because the chips work with text keys. `Number(key)` makes them days again before
 * they reach the store, so a key here must be a plain number.
 */
const validities = [
  { key: '7', label: '7 dager' },
  { key: '30', label: '30 dager' },
  { key: '90', label: '90 dager' },
  { key: '365', label: '1 år' },
] as const

/** A link that opens the page in any browser. There is one at a time. */
export function PublicTab({ sharing }: { sharing: PageSharingStore }) {
  const isAllowed = useStore(sharing, mayShare)
  const links = useStore(sharing, state => state.links)
  // The state is looked at once, on mount, and not subscribed to. Links that the store already has
  // are kept, and a load that failed isn't repeated from here but by the button in `Waiting`.
  useEffect(() => {
    const state = sharing.getState()
    if (mayShare(state) && !state.links) void state.loadLinks()
  }, [sharing])
  // Three cases follow from this: no `links` yet means waiting, `links` without an active one
  // gives the form, and an active one gives its settings. An empty list counts as loaded, so it
  // leads to the form.
  const active = links && activeLink(links)
  // Compared by identity, so `activeLink` has to return the very object from the list; a copy
  // would show the active link among the earlier ones too. With no active link the whole list is
  // old.
  const old = links?.filter(link => link !== active) ?? []
  return (
    <Column gap="lg">
      <Text as="p" size="secondary" tone="muted">
        Lag en lenke som åpnes i nettleseren — mottakeren trenger ingen Zelto-konto og logger ikke inn.
      </Text>
      {!isAllowed && <Text as="p">Du kan åpne denne siden, men ikke endre hvem som har tilgang.</Text>}
      {isAllowed && !links && <Waiting sharing={sharing} text="Henter delingslenken …" />}
      {active && <ActiveLink key={active.link_id} link={active} sharing={sharing} />}
      {links && !active && <NewLink sharing={sharing} />}
      {old.length > 0 && (
        <section className={styles.part}>
          <Text as="h3" weight="600">Tidligere lenker</Text>
          {old.map(link => (
            <Text key={link.link_id} as="p" size="secondary" tone="muted">
              {shareLinkStateText(link)} · Laget {shareDateText(link.created_at)}
            </Text>
          ))}
        </section>
      )}
    </Column>
  )
}

/** What is on its way, or a way to ask again. */
function Waiting({ sharing, text }: { sharing: PageSharingStore; text: string }) {
  // An error counts only when nothing is running, so a new request brings the text back in place
  // of the button. Before the first request there is neither, and the text shows. `Address` waits
  // with this too, so its retry also goes through `loadLinks`.
  const hasFailed = useStore(sharing, state => !state.busy && state.error !== '')
  if (!hasFailed) return <Text as="p" tone="muted">{text}</Text>
  return (
    <PillButton icon="refresh" label="Prøv igjen" className={styles.start} onPress={() => void sharing.getState().loadLinks()} />
  )
}

/**
 * Keeps no choice of its own: `NewLink` puts the change in the store for later, while `ActiveLink`
 * sends it at once.
 */
function VersionChoice({ followsLatest, disabled, onChange }: {
  followsLatest: boolean
  disabled?: boolean
  onChange: (followsLatest: boolean) => void
}) {
  return (
    <section className={styles.part}>
      <Text as="h3" weight="600">Mottakeren ser</Text>
      <OptionChips
        options={versions}
        value={followsLatest ? 'latest' : 'pinned'}
        disabled={disabled}
        onChange={key => onChange(key === 'latest')}
      />
      <Text as="p" size="secondary" tone="muted">
        {followsLatest
          ? 'Endringer du lagrer, vises uten ny lenke.'
          : 'Senere endringer vises ikke. Riktig for et tilbud.'}
      </Text>
    </section>
  )
}

/**
 * The choices live in the store and not in this component, because `createLink` is called without
 * arguments and has to find them there.
 */
function NewLink({ sharing }: { sharing: PageSharingStore }) {
  const busy = useStore(sharing, state => state.busy)
  // A number, while the option keys are text: 30 marks the chip '30', and a number with no chip,
  // such as 45, marks none.
  const days = useStore(sharing, state => state.days)
  const followsLatest = useStore(sharing, state => state.followsLatest)
  const { choose, createLink } = sharing.getState()
  return (
    <>
      <Text as="p">Denne siden er ikke delt utenfor Zelto.</Text>
      <VersionChoice followsLatest={followsLatest} onChange={next => choose({ followsLatest: next })} />
      <section className={styles.part}>
        <Text as="h3" weight="600">Lenken virker i</Text>
        <OptionChips
          options={validities}
          value={validities.find(({ key }) => Number(key) === days)?.key ?? null}
          onChange={key => choose({ days: Number(key) })}
        />
      </section>
      <PrimaryPillButton
        label="Lag delingslenke"
        className={styles.start}
        disabled={busy}
        onPress={() => void createLink()}
      />
    </>
  )
}

/**
 * Version and validity are sent as soon as they are pressed. Renewing and ending stop the link for
 * those who have it, so they ask first. The parent keys this by link id, so a link with another id
 * starts without an open question. No validity is marked, since a press counts from today and not
 * from when the link was made.
 */
function ActiveLink({ link, sharing }: { link: DrivePublicLink; sharing: PageSharingStore }) {
  // Which question is open, or null for none. "Avbryt" closes it at once; a confirmed action
  // closes it after its promise has resolved, so the question stays in view while the request
  // runs.
  const [asking, setAsking] = useState<'renew' | 'end' | null>(null)
  const busy = useStore(sharing, state => state.busy)
  // Undefined while access isn't loaded, and then the button for moving a pinned link isn't
  // offered. A link pinned to version A with B as the newest gets the button; one pinned to B does
  // not.
  const newest = useStore(sharing, state => state.access?.file.current_version_id)
  const box = useRef<HTMLDivElement>(null)
  // Opening or closing the question swaps the pressed button for another pair, and the focus would
  // go with it.
  useFocusKept(box)
  // The question appears below what was there, perhaps out of view; 'nearest' scrolls no further
  // than needed. `void` matters: without it the effect would return null when nothing is asked,
  // and React takes only a function or undefined.
  useEffect(() => void (asking && box.current?.scrollIntoView({ block: 'nearest' })), [asking])
  const { endLink, renewLink, updateLink } = sharing.getState()
  // A link that doesn't say whether it follows the latest version is treated as one that does, so
  // it gets no button for an older version.
  const { follows_latest: followsLatest = true, link_id: id, version_id: version } = link
  return (
    <>
      <div className={styles.box}>
        <Text as="p" weight="600">Delingslenken er på og virker til {shareDateText(link.expires_at)}.</Text>
        <Address link={link} sharing={sharing} />
      </div>
      <VersionChoice
        followsLatest={followsLatest}
        disabled={busy}
        onChange={next => void updateLink(id, { followsLatest: next })}
      />
      {!followsLatest && newest && version !== newest && (
        <PillButton
          label="Vis denne versjonen i stedet"
          accessibilityLabel="Lenken viser en eldre versjon. Vis denne versjonen i stedet"
          className={styles.start}
          disabled={busy}
          onPress={() => void updateLink(id, { followsLatest: false })}
        />
      )}
      <section className={styles.part}>
        <Text as="h3" weight="600">Virker i (fra i dag)</Text>
        <OptionChips
          options={validities}
          value={null}
          disabled={busy}
          onChange={key => void updateLink(id, { days: Number(key) })}
        />
      </section>
      <div ref={box} className={styles.part}>
        {asking && (
          <Text as="p" role="alert">
            {asking === 'renew'
              ? 'Den gamle lenken slutter å virke for alle som har den. Vil du lage en ny?'
              : 'Lenken slutter å virke for alle som har den. Vil du slå av delingen?'}
          </Text>
        )}
        <Row wrap gap="sm">
          {asking ? (
            <>
              <PillButton label="Avbryt" autoFocus disabled={busy} onPress={() => setAsking(null)} />
              <PrimaryPillButton
                label={asking === 'renew' ? 'Lag ny lenke' : 'Slå av'}
                disabled={busy}
                onPress={() => void (asking === 'renew' ? renewLink : endLink)(id).then(() => setAsking(null))}
              />
            </>
          ) : (
            <>
              <PillButton label="Lag ny lenke" disabled={busy} onPress={() => setAsking('renew')} />
              <PillButton
                label="Slå av deling"
                accessibilityLabel="Slå av delingslenken"
                disabled={busy}
                onPress={() => setAsking('end')}
              />
            </>
          )}
        </Row>
      </div>
    </>
  )
}

/**
 * Three outcomes: no address for this link yet, an address without a `url`, which can't be shown
 * again, and one that can be read and copied.
 */
function Address({ link, sharing }: { link: DrivePublicLink; sharing: PageSharingStore }) {
  const { copyText } = useHost()
  const busy = useStore(sharing, state => state.busy)
  // The store holds one address at a time. Comparing the ids keeps the address of an earlier link
  // from standing under a new one after a renewal. The selector returns the stored object or null,
  // never a new object, so unrelated changes don't redraw this.
  const address = useStore(sharing, state => (state.address?.linkId === link.link_id ? state.address : null))
  if (!address) return <Waiting sharing={sharing} text="Henter lenken …" />
  // An empty `url` is an answer and not a delay, so it gets an explanation instead of `Waiting`.
  const { url } = address
  if (!url) {
    return (
      <Text as="p" size="secondary">
        Denne lenken ble laget før lenker kunne kopieres på nytt, så den kan ikke vises igjen. Den virker fortsatt for dem
        som har den. Lag en ny lenke for å få en du kan kopiere — da slutter den gamle å virke.
      </Text>
    )
  }
  // The address itself shows even where the host offers no `copyText`; only the button is left
  // out.
  return (
    <>
      <div role="group" className={styles.address} aria-label="Delingslenke">{url}</div>
      {copyText && (
        <PillButton
          label="Kopier delingslenke"
          className={styles.start}
          disabled={busy}
          onPress={() => void sharing.getState().copy(
            () => copyText(url),
            'Delingslenken er kopiert. Den virker for hvem som helst som har den.',
          )}
        />
      )}
    </>
  )
}
