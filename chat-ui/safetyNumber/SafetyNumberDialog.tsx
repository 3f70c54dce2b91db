/*
 * Shows the number that two people compare to verify their encryption: as a QR code, as digits,
 * and by typing in what the other reads out. The dialog asks for the current devices and computes
 * the number from the secure store whenever that changes. A number that can be computed is shown
 * at once, also while the request runs or after it has failed. The code that draws the QR picture
 * is loaded separately, so the digits can be used without it.
 */
import { useEffect, useMemo, useState, type ComponentType } from 'react'
import { useStore } from 'zustand'
import { safetyNumberMatches, safetyNumberScanText, type SafetyNumber } from '../../chat-core/secure/safetyNumber.ts'
import type { OverlayProps } from '../../chat-core/shell/shell.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { useHost } from '../host.tsx'
import { Column, PillButton, Sheet, Text, TextField } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import styles from './SafetyNumberDialog.module.css'

/** Lets two people see that nobody stands between their devices. */
export function SafetyNumberDialog({ email, onClose }: OverlayProps<'safetyNumber'>) {
  const { secure, shell } = useStores()
  const me = useChat(state => state.me)
  const keys = useStore(secure)
  const fetching = useDevicesOf(email)
  // The state is a new one after every change of keys and devices.
  const number = useMemo(() => keys.safetyNumberWith(me, email), [keys, me, email])
  const name = displayNameFromEmail(email)
  // Seen only when there is no number. The missing key of this device is named first, since
  // devices aren't even asked for without it.
  const missing = keys.status !== 'ready'
    ? 'Denne enheten har ingen krypteringsnøkkel ennå.'
    : fetching
      ? 'Henter enhetene…'
      : `${name} har ingen enheter med krypteringsnøkkel ennå — sikkerhetsnummeret finnes først når begge har åpnet appen.`
  return (
    <Sheet
      dialog
      role="dialog"
      title={`Sikkerhetsnummer · ${name}`}
      onClose={() => {
        // Closing goes first, so that `onClose` doesn't run with the contact card already shown.
        onClose()
        shell.getState().show({ kind: 'contactCard', email })
      }}
    >
      <Column gap="md">
        <Text as="p" size="secondary" tone="muted">
          Sammenlign dette nummeret med det {name} ser på sin enhet. Er de like, er samtalen kryptert mellom akkurat deres
          enheter — ingen server har byttet ut en nøkkel.
        </Text>
        {number ? <NumberToCompare number={number} /> : <Text as="p" tone="muted" role="status">{missing}</Text>}
      </Column>
    </Sheet>
  )
}

/** Asks for the newest devices of both sides; answers whether that is under way. */
function useDevicesOf(email: string): boolean {
  const { secure } = useStores()
  const client = useChat(state => state.client)
  const isReady = useStore(secure, state => state.status === 'ready')
  // Holds the client whose request has ended, well or not, instead of a yes or no. When the client
  // changes, the comparison below says at once that fetching is under way, without waiting for an
  // effect to reset anything.
  const [asked, setAsked] = useState<unknown>(null)
  useEffect(() => {
    // Runs again when the key becomes ready, because `isReady` is a dependency.
    if (!isReady) return
    let isGone = false
    secure.getState().ensurePeers(client, email, 0)
      // The devices that are known already have a number too.
      .catch((error: unknown) => console.warn('secure: the devices could not be asked for', error))
      .finally(() => !isGone && setAsked(client))
    return () => {
      isGone = true
    }
  }, [secure, client, email, isReady])
  return isReady && asked !== client
}

function NumberToCompare({ number: { digits, formatted } }: { number: SafetyNumber }) {
  const { copyText } = useHost()
  const [typed, setTyped] = useState('')
  const [status, setStatus] = useState('')
  // No verdict before enough digits are there, or the first keystroke would raise the alarm.
  // Spaces and other signs don't count: `123 45` has five digits. More digits than needed are
  // judged too.
  const isComplete = typed.replace(/\D/g, '').length >= digits.length
  // `copyText` is optional for a host; the button is drawn only where it exists.
  const copy = () =>
    copyText?.(formatted).then(
      () => setStatus('Nummeret er kopiert.'),
      () => setStatus('Kunne ikke kopiere. Prøv igjen.'),
    )
  return (
    <>
      <LazyQrCode key={digits} value={safetyNumberScanText(digits)} size={196} />
      <p className={styles.number} aria-label={`Sikkerhetsnummer ${formatted}`}>{formatted}</p>
      {copyText && <div className={styles.copy}><PillButton icon="copy" label="Kopier" onPress={copy} /></div>}
      <TextField
        label="Sammenlign"
        aria-label="Nummeret den andre leser opp"
        placeholder="Skriv inn nummeret den andre leser opp"
        inputMode="numeric"
        value={typed}
        onChange={setTyped}
      />
      <div role="alert">
        {isComplete && (safetyNumberMatches(digits, typed) ? (
          <Text as="p" tone="accent">✓ Nummerene er like. Samtalen er verifisert.</Text>
        ) : (
          <Text as="p" tone="danger">
            ✗ Nummerene er ikke like. Ikke del noe sensitivt før dere har funnet ut hvorfor — en av dere kan ha en ny
            enhet, eller noen står imellom.
          </Text>
        ))}
      </div>
      <Text as="p" size="secondary" tone="muted" role="status">{status}</Text>
    </>
  )
}

type QrCodeProps = { value: string; size: number }

/** Few people ever look at a code, so what draws it comes only then. */
function LazyQrCode(props: QrCodeProps) {
  // A component is a function, and a state setter calls a function it is given. The loaded one is
  // therefore wrapped in another function below, so that it is stored and not run.
  const [QrCode, setQrCode] = useState<ComponentType<QrCodeProps> | 'failed' | null>(null)
  // Loads once per mount. The parent uses the digits as key, so a new number mounts this anew and
  // also gives a failed load another try.
  useEffect(() => {
    import('./QrCode.tsx').then(
      module => setQrCode(() => module.default),
      (error: unknown) => {
        console.warn('The QR code could not be loaded', error)
        setQrCode('failed')
      },
    )
  }, [])
  if (QrCode === 'failed') {
    return <Text as="p" tone="danger" role="alert">QR-koden kunne ikke lastes. Sammenlign nummeret nedenfor.</Text>
  }
  return (
    <div className={styles.frame}>
      {QrCode ? <QrCode {...props} /> : <Text tone="muted" role="status">Laster QR-kode…</Text>}
    </div>
  )
}
