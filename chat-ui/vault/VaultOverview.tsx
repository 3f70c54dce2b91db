import { useEffect, useRef, useState, type ClipboardEvent as CopyEvent, type ReactNode } from 'react'
import type { VaultSecret, VaultStatus } from '../../chat-core/api/vault.ts'
import { formatListTimeAndYear } from '../../chat-core/text/dates.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { vaultLevelLabel } from '../../chat-core/vault/labels.ts'
import { revealSecondsLeft, vaultRevealMs } from '../../chat-core/vault/vaultStore.ts'
import { useHost } from '../host.tsx'
import {
  Column, ErrorLine, IconButton, LiveText, PillButton, PrimaryPillButton, Row, SectionHeader, StatusPill, Text,
} from '../kit/index.ts'
import { useOpenLink } from '../openLink.ts'
import { isLinuxDesktop } from '../platform.ts'
import { useStores, useVault } from '../stores.tsx'
import { useClock, useToday } from '../useToday.ts'
import { leaveOutOfSelections } from './secretField.ts'
import styles from './vault.module.css'

type OverviewProps = { secret: VaultSecret; onStatus?: (status: VaultStatus) => void }

export function VaultOverview({ secret, onStatus }: OverviewProps) {
  const revealed = useVault(state => (state.revealed?.secretId === secret.secret_id ? state.revealed : null))
  const isDisabled = secret.status === 'disabled'
  return (
    <>
      <Row wrap gap={6}>
        <StatusPill label={isDisabled ? 'Deaktivert' : 'Aktiv'} tone={isDisabled ? 'bad' : 'ok'} />
        <StatusPill label={secret.visibility === 'private' ? 'Privat' : 'Hele teamet'} />
        <StatusPill
          label={secret.agent_enabled ? 'AI-bruk på' : 'AI-bruk av'}
          tone={secret.agent_enabled ? 'accent' : 'muted'}
        />
        {secret.rotation_locked && <StatusPill label="Verdien skrives et annet sted" />}
      </Row>
      <SectionHeader label="Hemmeligheten" />
      {revealed ? <ShownValue value={revealed.value} until={revealed.until} /> : <HiddenValue secret={secret} />}
      <SectionHeader label="Oppføringen" />
      <Facts secret={secret} />
      {onStatus && (
        <PillButton
          className={styles.status}
          tone={isDisabled ? undefined : 'danger'}
          label={isDisabled ? 'Aktiver igjen' : 'Deaktiver oppføringen'}
          onPress={() => onStatus(isDisabled ? 'active' : 'disabled')}
        />
      )}
    </>
  )
}

function HiddenValue({ secret }: { secret: VaultSecret }) {
  const { vault } = useStores()
  const isRevealing = useVault(state => state.revealing)
  const error = useVault(state => state.revealError)
  const isDisabled = secret.status === 'disabled'
  return (
    <Column gap="sm" align="flex-start">
      <PrimaryPillButton
        label={isRevealing ? 'Henter…' : 'Vis hemmeligheten'}
        disabled={!secret.can_reveal || isDisabled || isRevealing}
        onPress={() => void vault.getState().reveal()}
      />
      <Text as="p" size="meta" tone="muted">{noteOn(secret)}</Text>
      <ErrorLine text={error} />
    </Column>
  )
}

function noteOn({ allow_reveal: mayBeShown, can_reveal: mayReveal, status }: VaultSecret): string {
  if (status === 'disabled') return 'Oppføringen er deaktivert.'
  if (mayBeShown === false) return 'Visning er skrudd av for denne oppføringen.'
  return mayReveal ? 'Hver visning logges.' : 'Du har ikke visningstilgang til denne.'
}

function ShownValue({ value, until }: { value: string; until: number }) {
  const { vault } = useStores()
  const { copySecret, copyText } = useHost()
  const copy = copySecret ?? copyText
  const now = useClock(true, 500)
  const { isCopied, run } = useCopied()
  const [clearedAt, setClearedAt] = useState(0)
  useEffect(() => {
    if (now >= until) vault.getState().hide()
  }, [vault, now, until])

  const copyOut = (text: string) =>
    copy && run(async () => {
      await copy(text)
      if (copySecret) setClearedAt(Date.now() + vaultRevealMs)
    })

  /** The keyboard and the context menu copy as the button does, so that this is cleared, too. */
  function copySelection(event: CopyEvent<HTMLTextAreaElement>) {
    event.preventDefault()
    const { selectionStart: start, selectionEnd: end, value: shown } = event.currentTarget
    // The field has line breaks of its own; the whole text is copied as it was stored.
    const isPart = start < end && end - start < shown.length
    void copyOut(isPart ? shown.slice(start, end) : value)
  }

  const field = useRef<HTMLTextAreaElement>(null)
  useEffect(() => leaveOutOfSelections(field.current!), [])
  useEffect(() => (isLinuxDesktop() ? keepUnmarked(field.current!) : undefined), [])

  // The clock may be half a second behind the press.
  const clearsIn = Math.min(revealSecondsLeft(clearedAt, now), vaultRevealMs / 1000)
  return (
    <Column gap="sm" align="flex-start">
      <textarea
        ref={field}
        className={styles.value}
        aria-label="Den viste verdien"
        readOnly
        // The engine writes the text of fields into its session file unless it is told not to.
        autoComplete="off"
        spellCheck={false}
        value={value}
        onCopy={copySelection}
        onDragStart={event => event.preventDefault()}
      />
      <Row wrap gap="sm">
        {copy && <PrimaryPillButton label={isCopied ? 'Kopiert!' : 'Kopier'} onPress={() => void copyOut(value)} />}
        <PillButton label="Skjul" onPress={vault.getState().hide} />
        <Text size="meta" tone="muted">Skjules om {revealSecondsLeft(until, now)} s</Text>
      </Row>
      <LiveText hidden text={isCopied ? 'Kopiert!' : ''} />
      {clearsIn > 0 && <Text as="p" size="meta" tone="muted">Utklippstavlen tømmes om {clearsIn} s.</Text>}
    </Column>
  )
}

/**
 * What is marked on Linux can be pasted with the middle button of the mouse until something else is marked, and no page
 * can clear that. So the value is copied as a whole there.
 */
function keepUnmarked(field: HTMLElement): () => void {
  const refuse = (event: Event) => event.preventDefault()
  const onlyFocus = (event: MouseEvent) => {
    event.preventDefault()
    field.focus()
  }
  field.addEventListener('selectstart', refuse)
  field.addEventListener('mousedown', onlyFocus)
  return () => {
    field.removeEventListener('selectstart', refuse)
    field.removeEventListener('mousedown', onlyFocus)
  }
}

/** Says for a moment that a copy was made; one that failed says nothing. */
function useCopied() {
  const [copies, setCopies] = useState(0)
  const [isCopied, setCopied] = useState(false)
  useEffect(() => {
    if (copies === 0) return
    const timer = setTimeout(() => setCopied(false), 1400)
    return () => clearTimeout(timer)
  }, [copies])
  return {
    isCopied,
    run: (copy: () => Promise<void>) =>
      copy().then(
        () => {
          setCopied(true)
          setCopies(count => count + 1)
        },
        () => undefined,
      ),
  }
}

function Facts({ secret }: { secret: VaultSecret }) {
  const today = useToday()
  const { copyText } = useHost()
  const openLink = useOpenLink()
  const { created_by: creator, owner_email: owner, source, target_url: address } = secret
  const tags = (secret.tags ?? '').split(',').map(tag => tag.trim()).filter(Boolean).join(' · ')
  const created = formatListTimeAndYear(secret.created_at, today)
  const openAddress = () =>
    void openLink(address!, { key: 'vault-link', failed: 'Kunne ikke åpne adressen.' })
  return (
    <dl className={styles.facts}>
      <VaultField label="Brukernavn" value={secret.username} onCopy={copyText} />
      <VaultField label="Adresse" value={address} onOpen={/^https?:\/\//i.test(address ?? '') ? openAddress : undefined} />
      <VaultField label="Notater" value={secret.notes} />
      <VaultField label="Tagger" value={tags} />
      <VaultField label="Eier" value={owner && `${displayNameFromEmail(owner)} · ${owner}`} />
      <VaultField label="Min tilgang" value={vaultLevelLabel(secret.my_level)} />
      <VaultField label="Sist rotert" value={formatListTimeAndYear(secret.last_rotated_at, today)} />
      <VaultField label="Opprettet" value={created && creator ? `${created} av ${displayNameFromEmail(creator)}` : created} />
      <VaultField label="Kilde" value={source === 'manual' ? '' : source} />
    </dl>
  )
}

type FieldProps = {
  label: string
  value: string | null | undefined
  onCopy?: (text: string) => Promise<void>
  onOpen?: () => void
}

function VaultField({ label, value, onCopy, onOpen }: FieldProps): ReactNode {
  const { isCopied, run } = useCopied()
  if (!value) return null
  return (
    <div className={styles.fact}>
      <dt>{label}</dt>
      <dd>{value}</dd>
      {onOpen && <IconButton icon="external" label={`Åpne ${label.toLowerCase()}`} onPress={onOpen} />}
      {onCopy && (
        <PillButton
          label={isCopied ? 'Kopiert!' : 'Kopier'}
          accessibilityLabel={isCopied ? undefined : `Kopier ${label.toLowerCase()}`}
          onPress={() => void run(() => onCopy(value))}
        />
      )}
    </div>
  )
}
