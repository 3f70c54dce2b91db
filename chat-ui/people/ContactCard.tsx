/*
 * Shows a colleague's contact card, or one's own with ways to change it. `ContactCard` normalises
 * the email and picks the editor or the card; the card loads the contact and hands it to the rows
 * and buttons below. Picture changes, copying, writing and sharing go through one shared `run`,
 * whose `busy` disables the buttons for those actions and whose error and status appear in the
 * sheet. Calls, links and the safety number bypass it.
 */
import { useState } from 'react'
import { useStore } from 'zustand'
import { errorText } from '../../chat-core/api/errorText.ts'
import type { ContactProfile } from '../../chat-core/api/types.ts'
import type { CallKind } from '../../chat-core/meetings/flows.ts'
import { avatarFileError, avatarFor, uploadAvatar } from '../../chat-core/profile/avatar.ts'
import {
  contactLinks, contactRoleLine, contactShareText, presenceText, type ContactLink,
} from '../../chat-core/profile/contact.ts'
import { samePlace } from '../../chat-core/shell/leading.ts'
import type { OverlayProps } from '../../chat-core/shell/shell.ts'
import { useHost } from '../host.tsx'
import { Icon, type IconName } from '../icons/index.ts'
import { ErrorLine, IconButton, Pressable, PillButton, Sheet, Text } from '../kit/index.ts'
import { useOpenLink } from '../openLink.ts'
import { pickFile } from '../pickFiles.ts'
import { useChat, useStores } from '../stores.tsx'
import { useGuardedRun } from '../useGuardedRun.ts'
import { Avatar } from './Avatar.tsx'
import styles from './ContactCard.module.css'
import { ProfileEditor } from './ProfileEditor.tsx'
import { useContact } from './useContact.ts'

/** Who somebody is. My own card can be changed in the same place. */
export function ContactCard({ email, editing, onClose }: OverlayProps<'contactCard'>) {
  // The two views are different components, so switching `editing` mounts a fresh one and drops
  // the state of the other. Both rely on the email being trimmed and in lower case, as later
  // comparisons use ===.
  const View = editing ? ProfileEditor : Card
  return <View email={email.trim().toLowerCase()} onClose={onClose} />
}

function Card({ email, onClose }: { email: string; onClose: () => void }) {
  const { chat } = useStores()
  const { copyText } = useHost()
  const me = useChat(state => state.me)
  const picture = useChat(state => avatarFor(email, state))
  const { contact, setContact, failure } = useContact(email)
  const { busy, error, status, run } = useGuardedRun('Kunne ikke åpne samtalen.')
  const [isUploading, setIsUploading] = useState(false)
  const isMine = email === me.toLowerCase()
  const name = contact?.display_name || email
  // The picture known from the chat state stands in until the contact has loaded, and also when
  // the contact has none.
  const url = contact?.avatar_url || picture
  const role = contact && contactRoleLine(contact)

  // `isCurrent` is asked again after each wait, for the file picker and for the upload, so a run
  // that has been overtaken changes nothing on the card. Closing the picker without a file ends it
  // silently.
  const changePicture = () => run(async isCurrent => {
    const file = await pickFile('image/*')
    if (!file || !isCurrent()) return
    const problem = avatarFileError(file)
    if (problem) throw new Error(problem)
    setIsUploading(true)
    // The failure is rethrown with a readable text and the original as its cause. `finally` lowers
    // the flag on both outcomes, before the check below can return early.
    const uploaded = await uploadAvatar(chat.getState().client, file).catch((failure: unknown) => {
      throw new Error(errorText(failure, 'Kunne ikke laste opp bildet.'), { cause: failure })
    }).finally(() => setIsUploading(false))
    // The upload itself may have gone through by now; only the updates on this side are skipped.
    if (!isCurrent()) return
    if (!uploaded) return 'Serveren støtter ikke profilbilde ennå'
    // Works on the newest contact, so other fields changed during the upload are kept. A contact
    // that hasn't loaded stays null.
    setContact(now => now && { ...now, avatar_url: uploaded })
    // The picture stands in the lists too.
    void chat.getState().refreshConversations()
    return 'Profilbildet er oppdatert.'
  })
  // Without `copyText` on the host this is undefined, and the rows then leave out their copy
  // buttons.
  const copy = copyText && ((text: string, what: string) => void run(async () => {
    await copyText(text)
    return `${what} er kopiert.`
  }))

  // Dismissing the sheet is ignored while something runs. `Actions` gets the plain `onClose`,
  // since writing must close the card from within its own run.
  return (
    <Sheet dialog role="dialog" accessibilityLabel={`Kontaktkort for ${name}`} onClose={() => !busy && onClose()}>
      <div className={styles.top}>
        <Avatar email={email} name={name} url={url} size={84} online={contact?.online} />
        {isMine && (
          <PillButton
            label={url ? 'Bytt profilbilde' : 'Legg til profilbilde'}
            accessibilityLabel="Bytt profilbilde"
            hint="Velg et bilde på inntil 5 MB"
            disabled={busy}
            onPress={changePicture}
          />
        )}
        <Text as="h2" lines={2} className={styles.name}>{name}</Text>
        {role && <Text as="p" tone="muted">{role}</Text>}
        <Text as="p" size="secondary" tone={contact?.online && !isMine ? 'accent' : 'muted'} className={styles.presence}>
          {isMine ? me : contact ? presenceText(contact) : !failure && 'Henter…'}
        </Text>
      </div>
      <Actions {...{ email, contact, isMine, busy, run, onClose }} />
      <ErrorLine text={error || failure} />
      {contact && <Details contact={contact} isMine={isMine} onCopy={copy} />}
      {contact && !isMine && <SafetyNumberRow email={email} onClose={onClose} />}
      {(isUploading || status) && (
        <Text as="p" size="secondary" tone="muted" role="status" className={styles.status}>
          {isUploading ? 'Laster opp bildet…' : status}
        </Text>
      )}
    </Sheet>
  )
}

/**
 * `busy` and `run` are handed down rather than created anew, so these buttons and the picture
 * button block one another.
 */
type ActionsProps = Pick<ReturnType<typeof useGuardedRun>, 'busy' | 'run'> & {
  email: string
  contact: ContactProfile | null
  isMine: boolean
  onClose: () => void
}

function Actions({ email, contact, isMine, busy, run, onClose }: ActionsProps) {
  const { chat, composer, meetingFlows, shell } = useStores()
  const { copyText, shareText } = useHost()
  // Nobody can be called before a first message.
  const direct = useChat(state => state.conversations.find(({ kind, participants = [] }) =>
    kind === 'direct' && participants.some(member => !member.left_at && member.member_email.toLowerCase() === email)))
  // Gives undefined instead of a handler on one's own card or without a direct conversation that
  // the person is still part of; `Action` then shows the button disabled.
  const call = (kind: CallKind) => direct && !isMine
    ? () => {
        // Not awaited: the card closes at once while the meeting is starting.
        void meetingFlows.startMeeting(direct.conversation_id, kind)
        onClose()
      }
    : undefined
  // The group overlay is noted before the wait and closed afterwards only if that very object is
  // still in the list. One opened in the meantime is a different object and stays.
  const write = () => run(async () => {
    // The card may have been opened from there, and would leave it over the conversation.
    const below = shell.getState().overlays.find(({ kind }) => kind === 'group')
    // Awaited before `onClose`, so a conversation that can't be started leaves the card open.
    await chat.getState().startDirect(email, undefined, { isWanted: samePlace({ chat, composer, shell }) })
    onClose()
    // Somebody may write in another one by then.
    if (below && shell.getState().overlays.includes(below)) shell.getState().close('group')
  })
  // Needs a loaded contact and a host that can share or copy. Sharing is preferred, and
  // `copyText!` holds because one of the two must exist for this handler to be made.
  const share = contact && (shareText || copyText) && (() => run(async () => {
    const text = contactShareText(contact)
    const outcome = shareText ? await shareText(text) : await copyText!(text)
    // Backing out of the share dialog is no failure and gets no message. Of the other outcomes,
    // only 'shared' is reported as shared; the rest read as copied.
    if (outcome === 'dismissed') return
    return outcome === 'shared' ? 'Kontaktkortet er delt.' : 'Kontaktkortet er kopiert.'
  }))
  return (
    <div className={styles.actions}>
      {isMine ? (
        <Action
          icon="compose"
          label="Rediger"
          disabled={busy}
          onPress={() => shell.getState().show({ kind: 'contactCard', email, editing: true })}
        />
      ) : (
        <Action icon="chats" label="Skriv" disabled={busy} onPress={write} />
      )}
      <Action icon="call" label="Ring" disabled={busy} onPress={call('audio')} />
      <Action icon="video" label="Video" disabled={busy} onPress={call('video')} />
      <Action icon="forward" label="Del kontakt" disabled={busy} onPress={share || undefined} />
    </div>
  )
}

/**
 * A missing `onPress` disables the button, which lets callers pass undefined for whatever isn't
 * possible at the moment.
 */
function Action({ icon, label, disabled, onPress }: {
  icon: IconName
  label: string
  disabled: boolean
  onPress?: () => void
}) {
  return (
    <Pressable className={styles.action} disabled={disabled || !onPress} onPress={onPress}>
      <Icon name={icon} size={20} />
      {label}
    </Pressable>
  )
}

/**
 * `what` opens the confirmation: 'E-post' gives 'E-post er kopiert.'
 */
type Copy = (text: string, what: string) => void

function Details({ contact, isMine, onCopy }: { contact: ContactProfile; isMine: boolean; onCopy?: Copy }) {
  const links = contactLinks(contact)
  // `companies` may be absent, and the default lets the mapping and the count below work without a
  // check.
  const { companies = [], location } = contact
  return (
    <div>
      {links.map(link => <LinkRow key={link.kind} link={link} onCopy={onCopy} />)}
      {companies.map(({ slug, name }) => <FactRow key={slug} icon="company" label="Selskap" value={name} />)}
      {location && <FactRow icon="label" label="Sted" value={location} />}
      {links.length + companies.length === 0 && (
        <Text as="p" tone="muted" className={styles.nothing}>
          {isMine
            ? 'Fyll inn kortet ditt, så ser kollegaene hvordan de når deg.'
            : 'Ingen kontaktopplysninger delt ennå.'}
        </Text>
      )}
    </div>
  )
}

/** Leads to the number that shows whose devices are at the other end. */
function SafetyNumberRow({ email, onClose }: { email: string; onClose: () => void }) {
  const { secure, shell } = useStores()
  // Subscribed to, so the row appears by itself if the store becomes ready while the card is open.
  const isReady = useStore(secure, state => state.status === 'ready')
  if (!isReady) return null
  return (
    <div className={styles.row}>
      <Pressable
        className={styles.fact}
        aria-label="Sikkerhetsnummer — sammenlign krypteringsnøklene"
        onPress={() => {
          // This card is closed first, so the new overlay takes its place instead of lying on top
          // of it.
          onClose()
          shell.getState().show({ kind: 'safetyNumber', email })
        }}
      >
        <Fact icon="lock" label="Sammenlign nøklene for sikre samtaler" value="Sikkerhetsnummer" />
      </Pressable>
    </div>
  )
}

/**
 * Typed over every link kind, so a new kind fails to compile until it has an icon here.
 */
const linkIcons: Record<ContactLink['kind'], IconName> = {
  email: 'mail',
  phone: 'call',
  linkedin: 'external',
  website: 'external',
}

/**
 * A link without an address can't be pressed, but its value can still be copied. The copy button
 * sits beside the pressable row, not inside it, so copying doesn't also open the link.
 */
function LinkRow({ link: { kind, label, value, href }, onCopy }: { link: ContactLink; onCopy?: Copy }) {
  const openLink = useOpenLink()
  return (
    <div className={styles.row}>
      <Pressable
        className={styles.fact}
        role="link"
        aria-label={`${label}: ${value}`}
        disabled={!href}
        onPress={() => void openLink(href)}
      >
        <Fact icon={linkIcons[kind]} label={label} value={value} />
      </Pressable>
      {onCopy && (
        <IconButton icon="copy" label={`Kopier ${label.toLowerCase()}`} size={44} iconSize={18} onPress={() => onCopy(value, label)} />
      )}
    </div>
  )
}

function FactRow(props: { icon: IconName; label: string; value: string }) {
  return <div className={styles.row}><div className={styles.fact}><Fact {...props} /></div></div>
}

/**
 * Returns only the contents, so the same look serves both pressable rows and plain ones. The value
 * stands above its label.
 */
function Fact({ icon, label, value }: { icon: IconName; label: string; value: string }) {
  return (
    <>
      <Icon name={icon} size={18} />
      <span className={styles.words}>
        <Text as="div" lines={1} className={styles.value}>{value}</Text>
        <Text as="div" size="meta" tone="muted">{label}</Text>
      </span>
    </>
  )
}
