/*
 * Lets someone in a running meeting tick colleagues and ring them all at once. The account store
 * gives the directory, and the meeting and outgoing-call stores show who is already there or being
 * rung; those people drop out of the list. What remains is filtered by the search and drawn as
 * checkboxes, whose ticks gather in `chosen` until `ring` sends them as one invitation. Emails are
 * compared in lower case throughout.
 */
import { useEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { errorText } from '../../chat-core/api/errorText.ts'
import type { DirectoryMember } from '../../chat-core/api/types.ts'
import { mostCallees } from '../../chat-core/meetings/rings.ts'
import { foldCase } from '../../chat-core/text/fold.ts'
import { displayNameFromEmail, inNorwegianOrder } from '../../chat-core/text/names.ts'
import { Icon } from '../icons/index.ts'
import { classes, EmptyText, LiveText, Pressable, PrimaryPillButton, ScrollArea, SearchField, Text } from '../kit/index.ts'
import { InitialsAvatar } from './InitialsAvatar.tsx'
import { Panel } from './Panel.tsx'
import styles from './people.module.css'
import { useMeetingStores } from './stores.tsx'

/** Rings colleagues who aren't there. `present` are the identities of everybody who is. */
export function RingInPanel({ present, onClose }: { present: readonly string[]; onClose: () => void }) {
  const { account, calls, meetings } = useMeetingStores()
  const directory = useStore(account, state => state.directory)
  const meeting = useStore(meetings, state => state.active)
  const outgoing = useStore(calls, state => state.outgoing)
  const [search, setSearch] = useState('')
  // Lower-case emails in the order they were ticked. A choice stays when the search hides its row,
  // so the button's count can exceed the ticks in view.
  const [chosen, setChosen] = useState<readonly string[]>([])
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  // Shown only while the directory is empty, so a failed load goes unnoticed here when colleagues
  // are already known.
  const [nobodyText, setNobodyText] = useState('Henter kollegaer…')
  // Doubles as the sign that the panel is still mounted: React sets it to null on unmount, which
  // `ring` checks after its await.
  const box = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // The list that is known serves too.
    account.getState().loadDirectory().then(
      () => setNobodyText('Ingen kollegaer her ennå.'),
      () => setNobodyText('Fikk ikke tak i kollegalisten. Sjekk nettet og prøv igjen.'),
    )
  }, [account])

  // Rings of a call that belongs to another meeting code must not hide anybody here.
  const rings = outgoing && outgoing.code === meeting?.code ? outgoing.rings : []
  const taken = new Set([
    ...present.filter(identity => identity.startsWith('u:')).map(identity => identity.slice(2).trim().toLowerCase()),
    ...rings.filter(({ state }) => state === 'ringing').map(ring => ring.callee_email.toLowerCase()),
  ])
  const people = candidates(directory, taken, search)

  // Removing comes before the limit check, so a full selection can still be reduced.
  function toggle(email: string) {
    setError('')
    if (chosen.includes(email)) return setChosen(chosen.filter(one => one !== email))
    // People present and people being rung use up places too. Were the limit 8 with three taken,
    // five could be chosen and the sixth refused.
    if (chosen.length >= mostCallees - taken.size) return setError(`En samtale kan ringe høyst ${mostCallees} personer.`)
    setChosen([...chosen, email])
  }
  async function ring() {
    if (busy || !meeting || chosen.length === 0) return
    setBusy(true)
    setError('')
    try {
      const { code, company, join, room, video } = meeting
      // Compares with the token held when the button was pressed, so it turns false once the
      // meeting is left or another takes its place.
      const goesOn = () => meetings.getState().active?.join.token === join.token
      // Only an explicit false turns video off; an undefined `video` rings with it.
      await calls.getState().invite({ code, company, title: room.title }, chosen, { withVideo: video !== false, goesOn })
      // The person may have closed this one, and write in the chat that stands in its place.
      if (box.current) onClose()
    } catch (failure) {
      // The selection survives a failure and the button is freed for another try. After success
      // `busy` stays true, as the panel is about to go.
      setError(errorText(failure, 'Kunne ikke ringe'))
      setBusy(false)
    }
  }
  const { length: count } = chosen
  const label = count === 0 ? 'Velg noen å ringe' : count === 1 ? 'Ring inn' : `Ring inn ${count}`
  return (
    <Panel title="Ring inn en kollega" closeLabel="Lukk" onClose={onClose}>
      <div ref={box} className={styles.search}>
        <SearchField
          aria-label="Søk etter en kollega"
          placeholder="Søk etter en kollega"
          value={search}
          onChange={setSearch}
        />
      </div>
      <ScrollArea className={styles.list} shows={search}>
        {people.length === 0 && (
          <EmptyText
            text={directory.length === 0 ? nobodyText : search.trim() ? 'Ingen treff.' : 'Alle er allerede i møtet.'}
          />
        )}
        {people.map(member => (
          <Member
            key={member.email}
            member={member}
            isChosen={chosen.includes(member.email.toLowerCase())}
            onPress={() => toggle(member.email.toLowerCase())}
          />
        ))}
      </ScrollArea>
      <Text tone="danger" className={styles.note}><LiveText text={error} /></Text>
      <PrimaryPillButton
        className={styles.ring}
        label={busy ? 'Ringer…' : label}
        aria-label={label}
        aria-busy={busy || undefined}
        disabled={busy || count === 0}
        onPress={() => void ring()}
      />
    </Panel>
  )
}

/** Everybody once, those who are online first. */
function candidates(directory: readonly DirectoryMember[], taken: ReadonlySet<string>, search: string): DirectoryMember[] {
  const wanted = foldCase(search.trim())
  // Keyed by lower-case email, so entries differing only in case become one, and the last of them
  // is kept.
  const people = new Map(directory.map(member => [member.email.toLowerCase(), member]))
  const nameOf = (member: DirectoryMember) => member.name || member.email
  // An empty search matches everybody. The line break between name and email keeps a search from
  // matching across the two. In the sort, online against offline gives 1 or -1 and decides at
  // once; equal presence gives 0 and falls through to the name.
  return [...people]
    .filter(([email, member]) => !taken.has(email) && foldCase(`${member.name ?? ''}\n${email}`).includes(wanted))
    .map(([, member]) => member)
    .toSorted((a, b) => Number(b.online ?? false) - Number(a.online ?? false) || inNorwegianOrder(nameOf(a), nameOf(b)))
}

function Member({ member, isChosen, onPress }: { member: DirectoryMember; isChosen: boolean; onPress: () => void }) {
  // The second line shows 'pålogget' in place of the email for those online. A missing company is
  // filtered out, so no lone separator is left.
  const { company_name: company, email, online } = member
  const name = member.name || displayNameFromEmail(email)
  return (
    <Pressable className={classes(styles.row, styles.choice)} role="checkbox" aria-checked={isChosen} onPress={onPress}>
      <InitialsAvatar name={name} size={32} />
      <span className={styles.words}>
        <Text as="div" lines={1}>{name}</Text>
        <Text as="div" size="meta" tone="muted" lines={1}>
          {[company, online ? 'pålogget' : email].filter(Boolean).join(' · ')}
        </Text>
      </span>
      <span className={classes(styles.mark, isChosen && styles.chosen)}>{isChosen && <Icon name="check" size={14} />}</span>
    </Pressable>
  )
}
