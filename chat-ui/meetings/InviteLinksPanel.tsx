/*
 * Lets somebody make, share and withdraw guest links for the meeting. The list of invites and the
 * newly made link live in the meetings store, while the name being typed, the busy flag and the
 * error belong to the panel. Making a link clears the former one first, then asks the store for a
 * new one and shares it at once. The rows work out their status themselves and offer withdrawal
 * only while the link is active.
 */
import { useEffect, useState, type FormEvent } from 'react'
import { useStore } from 'zustand'
import { errorText } from '../../chat-core/api/errorText.ts'
import type { MeetingInvite } from '../../chat-core/api/meetings.ts'
import { inviteStatusText } from '../../chat-core/meetings/meetingsStore.ts'
import {
  classes, EmptyText, ErrorLine, PillButton, PrimaryPillButton, ScrollArea, Text, TextField,
} from '../kit/index.ts'
import { Panel } from './Panel.tsx'
import styles from './people.module.css'
import { useMeetingStores } from './stores.tsx'

/** Links that let one guest in at once. */
export function InviteLinksPanel({ onShare, onClose }: { onShare: (link: string) => void; onClose: () => void }) {
  const { meetings } = useMeetingStores()
  const invites = useStore(meetings, state => state.invites)
  const fresh = useStore(meetings, state => state.freshInvite)
  const [name, setName] = useState('')
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  // The void keeps the promise from being returned, since React would take a returned value for
  // the clean-up function.
  useEffect(() => void meetings.getState().loadInvites(), [meetings])

  async function make(event: FormEvent) {
    event.preventDefault()
    // Enter in the field can submit again while the first request runs. The default is prevented
    // before this, so an ignored submit does not reload the page either.
    if (busy) return
    setBusy(true)
    setError('')
    // Nobody shall be given the link of the guest before.
    meetings.getState().clearFreshInvite()
    try {
      // The name is optional: blanks alone are trimmed to an empty string and sent as such.
      const link = await meetings.getState().mintInvite({ displayName: name.trim() })
      // Emptied only after success, so a failed attempt leaves the name there for another try.
      setName('')
      onShare(link)
    } catch (failure) {
      setError(errorText(failure, 'Kunne ikke lage lenka'))
    } finally {
      // Runs after success and failure alike; otherwise the guard above would block each later
      // attempt.
      setBusy(false)
    }
  }
  return (
    <Panel title="Inviter med lenke" closeLabel="Lukk invitasjonene" onClose={onClose}>
      <Text as="p" size="secondary" tone="muted" className={styles.note}>
        Den som får lenka går rett inn i møtet, uten venterom og uten konto. Lenka varer en uke.
      </Text>
      <form className={styles.form} onSubmit={event => void make(event)}>
        <TextField
          aria-label="Navn på gjesten"
          placeholder="Hvem er den til? (valgfritt)"
          value={name}
          onChange={setName}
        />
        <PrimaryPillButton type="submit" label="Lag lenke" busy={busy} />
        <ErrorLine text={error} />
      </form>
      {fresh && (
        <div className={styles.fresh}>
          <Text as="p" size="label" className={styles.hand}>KOPIER DEN NÅ — DEN VISES BARE ÉN GANG</Text>
          <p className={styles.link}>{fresh.link}</p>
          <div className={styles.buttons}>
            <PillButton small label="Del" accessibilityLabel="Del lenka" onPress={() => onShare(fresh.link)} />
            <PillButton
              small
              label="Ferdig"
              accessibilityLabel="Skjul lenka"
              onPress={meetings.getState().clearFreshInvite}
            />
          </div>
        </div>
      )}
      <ScrollArea className={styles.list}>
        {invites.length === 0 && <EmptyText text="Ingen lenker er laget for dette møtet." />}
        <ul>
          {invites.map(invite => (
            <Invite key={invite.invite_id} invite={invite} onRevoke={id => void meetings.getState().revokeInvite(id)} />
          ))}
        </ul>
      </ScrollArea>
    </Panel>
  )
}

function Invite({ invite, onRevoke }: { invite: MeetingInvite; onRevoke: (id: string) => void }) {
  // A missing count is taken as 0, and then the status stands alone. A count of 1 adds "brukt 1
  // gang", 3 adds "brukt 3 ganger".
  const { invite_id: id, display_name: name, email, used_count: used = 0 } = invite
  // Date.now is passed and not called, so the clock is read once as the row mounts, and later
  // renders judge the invite by that same moment.
  const [now] = useState(Date.now)
  const status = inviteStatusText(invite, now)
  // Compares with the very word that is shown. If the wording changes in inviteStatusText, it must
  // change here too, or the rows lose their button and are styled as over.
  const isActive = status === 'aktiv'
  return (
    <li className={classes(styles.row, !isActive && styles.over)}>
      <div className={styles.words}>
        <Text as="p" lines={1}>{name || email || 'Gjest'}</Text>
        <Text as="p" size="meta" tone="muted">
          {status}{used > 0 && ` · brukt ${used} ${used === 1 ? 'gang' : 'ganger'}`}
        </Text>
      </div>
      {isActive && (
        <PillButton
          small
          className={styles.revoke}
          label="Trekk tilbake"
          accessibilityLabel={`Trekk tilbake lenka til ${name || 'gjesten'}`}
          onPress={() => onRevoke(id)}
        />
      )}
    </li>
  )
}
