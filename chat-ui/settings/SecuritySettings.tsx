/*
 * Shows the state of the keys for secure conversations and lets a person check the key log or
 * revoke a device. This device and the log status are drawn from the `secure` store, while the
 * list of devices is fetched and can be asked for again. Revoking takes two presses on the same
 * row, then a call to the store, then a new fetch of the list. One `busy` value tells which of the
 * two actions is running.
 */
import { useCallback, useState } from 'react'
import { useStore } from 'zustand'
import { errorText } from '../../chat-core/api/errorText.ts'
import { listDevices, type ListedDevice } from '../../chat-core/secure/directory.ts'
import type { LogStatus } from '../../chat-core/secure/keyLog.ts'
import { formatListTime } from '../../chat-core/text/dates.ts'
import { Icon } from '../icons/index.ts'
import { classes, ErrorLine, PillButton, Text } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import { useToday } from '../useToday.ts'
import { EncryptedBackup } from './EncryptedBackup.tsx'
import { SettingsCard, SettingsFootnote, useRowAction } from './rows.tsx'
import styles from './SecuritySettings.module.css'
import { useAnswer } from './useAnswer.ts'

/** The keys of secure conversations: on this device, in the backup, and on every other device of mine. */
export function SecuritySettings() {
  return (
    <>
      <ThisDevice />
      <EncryptedBackup />
      <DevicesAndKeyLog />
    </>
  )
}

function ThisDevice() {
  const today = useToday()
  const { secure } = useStores()
  // Without an identity, `status` tells two cases apart: a key store that couldn't be opened, and
  // one that simply has no key yet.
  const { identity, status } = useStore(secure)
  return (
    <SettingsCard title="Denne enheten" padded>
      {identity ? (
        <>
          <Text as="p" weight="600">{identity.deviceName}</Text>
          <Text as="p" size="secondary" tone="muted">
            {identity.platform} · {identity.deviceId.slice(0, 8)} ·{' '}
            {identity.publishedAt ? `publisert ${formatListTime(identity.publishedAt, today)}` : 'ikke publisert ennå'}
          </Text>
          <Text as="p" size="secondary" tone="muted" className={styles.explanation}>
            Den private nøkkelen ligger bare her. Meldinger i sikre samtaler kan ikke leses på en enhet som ikke hadde
            nøkkelen da de ble sendt.
          </Text>
        </>
      ) : (
        <Text as="p" tone="muted">
          {status === 'unavailable'
            ? 'Nøkkellageret på denne enheten kunne ikke åpnes. Sikre samtaler kan ikke leses her.'
            : 'Ingen nøkkel ennå.'}
        </Text>
      )}
    </SettingsCard>
  )
}

/**
 * The Record type demands a text for each status, so a new LogStatus fails to compile until it has
 * one. `tone` is also the name of a class in the stylesheet. The statuses without one say nothing
 * good or bad about the log and get no colour class.
 */
const keyLogStatusTexts: Record<LogStatus, { text: string; tone?: 'ok' | 'warn' | 'bad' }> = {
  unknown: { text: 'Ikke sjekket ennå' },
  ok: { text: 'Nøkkelloggen er signert og konsistent med sist', tone: 'ok' },
  unsigned: { text: 'Nøkkelloggen er konsistent med sist, men usignert', tone: 'warn' },
  inconsistent: { text: 'Nøkkelloggen er skrevet om siden sist — meld fra', tone: 'bad' },
  unavailable: { text: 'Fikk ikke kontakt med nøkkelloggen' },
}

/** What runs: a look at the log, or the removal of the device with this id. */
type Busy = { log: true } | { device: string } | null

function DevicesAndKeyLog() {
  const { chat, secure } = useStores()
  const { logHead, logStatus } = useStore(secure)
  const { devices, failure, askAgain } = useDevices()
  // Holds which action runs and not just that one does. A running check disables its own button,
  // and either action disables the revoke buttons of all rows.
  const [busy, setBusy] = useState<Busy>(null)
  // The id of the one device whose button now asks for confirmation. A single value means that two
  // rows can't be asking at the same time.
  const [asked, setAsked] = useState<string | null>(null)
  const { error, run } = useRowAction('Sikre samtaler', 'Kunne ikke trekke tilbake enheten.')
  const { text, tone } = keyLogStatusTexts[logStatus]

  // Nothing is taken from the call itself: the text and the count of entries are drawn from
  // `logStatus` and `logHead` in the store.
  async function check() {
    setBusy({ log: true })
    await secure.getState().verifyLog(chat.getState().client)
    setBusy(null)
  }
  async function revoke(id: string) {
    // The first press only asks. Press A, then B, and the question moves to B with nothing
    // revoked; a second press on B goes on. `asked` is compared with the id and not just with
    // null, or the press on B would have revoked it at once.
    if (asked !== id) return setAsked(id)
    setBusy({ device: id })
    // A failure is kept by `run` as `error`, and the lines after it still run. The buttons wake
    // again and the question is withdrawn, so a new attempt needs two presses again.
    await run(async () => {
      // The list is fetched again only after the revocation has succeeded, as a rejection skips
      // the next line.
      await secure.getState().revoke(chat.getState().client, id)
      askAgain()
    })
    setBusy(null)
    setAsked(null)
  }
  return (
    <>
      <SettingsCard title="Nøkkellogg">
        <div className={styles.row}>
          <div className={classes(styles.state, tone && styles[tone])}>
            <Icon name={logStatus === 'ok' ? 'check-circle' : 'vault'} size={18} />
            <p role="status">{text}{logHead && ` · ${logHead.tree_size} oppføringer`}</p>
          </div>
          <PillButton
            label="Sjekk"
            accessibilityLabel="Sjekk nøkkelloggen nå"
            disabled={busy !== null && 'log' in busy}
            onPress={() => void check()}
          />
        </div>
      </SettingsCard>
      <SettingsCard title="Alle enhetene dine">
        {!failure && !devices && <Text as="p" tone="muted" className={styles.row}>Henter…</Text>}
        {devices?.length === 0 && <Text as="p" tone="muted" className={styles.row}>Ingen enheter er publisert.</Text>}
        {devices?.map(device => (
          <DeviceRow
            key={device.deviceId}
            device={device}
            isAsked={asked === device.deviceId}
            disabled={busy !== null}
            onRevoke={() => void revoke(device.deviceId)}
          />
        ))}
        <ErrorLine inset text={failure || error} />
      </SettingsCard>
      <SettingsFootnote>
        Hver publisering og tilbaketrekking er en linje i en offentlig, kun-tillegg nøkkellogg. Appen sjekker at loggen
        den ser i dag fortsatt begynner med loggen den så sist — en server som bytter ut en nøkkel og skriver om
        historien blir avslørt.
      </SettingsFootnote>
    </>
  )
}

/** Every device that carries keys of mine. `failure` tells why they can't be told: that must not look like none. */
function useDevices() {
  const { secure } = useStores()
  const client = useChat(state => state.client)
  // A device that was just made known, or has taken over another's keys, belongs to the list.
  const publishedAt = useStore(secure, state => state.identity?.publishedAt)
  // A failure becomes an ordinary answer with `devices` null and a text, so it can be drawn like
  // any other. The callback changes only with the client, because a new function on each render
  // would look like a new question.
  const ask = useCallback(
    () => listDevices(client).then(
      devices => ({ devices, failure: '' }),
      (error: unknown) => ({ devices: null, failure: errorText(error, 'Kunne ikke hente enhetene.') }),
    ),
    [client],
  )
  // `publishedAt` isn't used by the question. It is passed along so that a change in it leads to a
  // new fetch.
  const { answer, askAgain } = useAnswer(ask, publishedAt)
  // Three cases come out of this. Before the first answer both are undefined, and the card says it
  // is fetching. After a failure there is a text and no list. An empty list with an empty text
  // means that no devices are published.
  return { devices: answer?.devices, failure: answer?.failure, askAgain }
}

function DeviceRow({ device: { deviceId, deviceName, platform, createdAt, identityKey }, isAsked, disabled, onRevoke }: {
  device: ListedDevice
  isAsked: boolean
  disabled: boolean
  onRevoke: () => void
}) {
  const today = useToday()
  const { secure } = useStores()
  // The selector gives a boolean, so other changes in the secure store don't draw this row again.
  const isThis = useStore(secure, state => state.identity?.deviceId === deviceId)
  // Revoking the device in hand has a further effect for the person using it, so the question
  // names it.
  const question = isThis ? 'Bekreft: logg ut av sikre samtaler' : 'Bekreft'
  // The accessible name of the button stays the same in both steps and names the device. The
  // question therefore also goes into `hint`, or somebody using a screen reader might not learn
  // that the first press only asked.
  return (
    <div className={styles.row}>
      <Icon name={platform === 'ios' || platform === 'android' ? 'call' : 'company'} size={18} />
      <div className={styles.words}>
        <Text as="p" lines={1} weight="500">{deviceName || deviceId.slice(0, 8)}{isThis && ' · denne'}</Text>
        <Text as="p" size="secondary" tone="muted">
          {platform} · lagt til {formatListTime(createdAt, today)} · nøkkel {identityKey.slice(0, 10)}…
        </Text>
      </div>
      <PillButton
        tone="danger"
        label={isAsked ? question : 'Trekk tilbake'}
        accessibilityLabel={`Trekk tilbake ${deviceName || deviceId}`}
        hint={isAsked ? question : undefined}
        disabled={disabled}
        onPress={onRevoke}
      />
    </div>
  )
}
