/*
 * Shows how much the chat cache takes up on this device and empties it on request, and offers help
 * with troubleshooting where the host has the means. The size is counted when the card appears,
 * and again when the session or the status text changes. Clearing works through that link: it
 * writes a new status, and the status sets off the new count.
 */
import { useEffect, useState } from 'react'
import { formatClock } from '../../chat-core/text/dates.ts'
import { formatFileSize } from '../../chat-core/text/fileTypes.ts'
import { useHost } from '../host.tsx'
import { PillButton, Text } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import { SettingsCard, SettingsNavRow } from './rows.tsx'
import styles from './StorageSettings.module.css'

export function StorageSettings() {
  return (
    <>
      <CacheCard />
      <SupportCard />
    </>
  )
}

/** `unknown` until it was counted; null where this device keeps nothing. */
type Size = number | null | 'unknown'

function CacheCard() {
  const { cache } = useStores()
  const session = useChat(state => state.session)
  const [size, setSize] = useState<Size>('unknown')
  const [status, setStatus] = useState('')
  // `status` is among the dependencies though the effect doesn't read it: its change after a
  // clearing is what brings the new size.
  useEffect(() => {
    // A count that ends after the session changed or the card went away is dropped, so a slow old
    // answer can't overwrite a newer one.
    let isGone = false
    const show = (bytes: number | null) => !isGone && setSize(bytes)
    // A count that fails is shown like a device without a copy, which also keeps the button
    // disabled.
    cache.chatCacheBytes(session).then(show, () => show(null))
    return () => {
      isGone = true
    }
  }, [cache, session, status])

  async function clear() {
    // Emptied first so that the text changes even when two clearings fall in the same minute.
    // Otherwise "Tømt 12:30" would follow "Tømt 12:30", and no new count would start.
    setStatus('')
    try {
      await cache.clearChatCache(session)
      setStatus(`Tømt ${formatClock(new Date())}`)
    } catch {
      setStatus('Kunne ikke tømme. Prøv igjen.')
    }
  }
  // `!size` covers both null and 0, where there is nothing to clear. The word "unknown" is truthy
  // and needs its own test.
  return (
    <SettingsCard title="Hurtigbuffer">
      <SettingsNavRow
        label="Lagret på denne enheten"
        hint="Samtalelisten og de siste meldingene i trådene du har åpnet"
        value={size === 'unknown' ? '…' : size === null ? 'Ingen kopi' : formatFileSize(size)}
      />
      <div className={styles.clear}>
        <Text as="p" size="secondary" tone="muted">
          «Tøm» fjerner kopien av samtalelisten og trådene fra enheten. Ingenting slettes hos Zelto, og meldinger som
          ikke er sendt ennå, blir liggende. Appen henter alt på nytt neste gang.
        </Text>
        <div className={styles.action}>
          <PillButton
            label="Tøm"
            accessibilityLabel="Tøm hurtigbufferen"
            disabled={!session || !size || size === 'unknown'}
            onPress={() => void clear()}
          />
          <Text size="secondary" tone="muted" role="status">{status}</Text>
        </div>
      </div>
    </SettingsCard>
  )
}

function SupportCard() {
  const { copyDiagnostics, showLogs } = useHost()
  const [copied, setCopied] = useState('')
  // Without either function the card would be an empty frame. With just one of them, only that row
  // is drawn.
  if (!copyDiagnostics && !showLogs) return null
  return (
    <SettingsCard title="Feilsøking">
      {copyDiagnostics && (
        <SettingsNavRow
          label="Kopier diagnose"
          tag="Mac"
          hint="Versjon og de siste logglinjene, sladdet, til utklippstavlen — for en supportsak"
          value={copied}
          onPress={() => copyDiagnostics().then(() => setCopied('Kopiert'), () => setCopied('Feilet'))}
        />
      )}
      {showLogs && (
        <SettingsNavRow
          label="Vis loggmappe"
          tag="Mac"
          hint="Åpner mappen med appens logg i Finder"
          onPress={showLogs}
        />
      )}
    </SettingsCard>
  )
}
