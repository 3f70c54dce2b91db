/*
 * Draws the notification choices at one of three levels: one conversation, one type of
 * notification, or everything. The level is worked out on each render and decides both which
 * choices are read from the shared settings store and where a change is written back. Controls
 * hand a small change to `save`, which passes a function to the store, so that the change is laid
 * over what is stored and not over what was drawn. They stay disabled until a load begun by this
 * panel has ended. A failed save rejects, and the row that asked for it tells why.
 */
import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { errorText } from '../../chat-core/api/errorText.ts'
import type { Conversation } from '../../chat-core/api/types.ts'
import { findRow } from '../../chat-core/chat/rows.ts'
import {
  deliveryPrefsOf, notificationClients, notificationTypes,
  type Delivery, type NotificationChoices, type NotificationPrefs, type NotificationSound, type NotificationType,
} from '../../chat-core/notifications/preferences.ts'
import { sendTestPush } from '../../chat-core/notifications/push.ts'
import type { OverlayProps } from '../../chat-core/shell/shell.ts'
import { useHost } from '../host.tsx'
import { ErrorLine, PrimaryPillButton, RadioGroup, Sheet, Text } from '../kit/index.ts'
import { useComeBack } from '../shell/activity.ts'
import { useChat, useStores } from '../stores.tsx'
import { useClock } from '../useToday.ts'
import {
  choicesAt, currentMuteChoice, deliveryModes, muteChoices, muteStateText, muteUntilFor, notificationCategoryLabels,
  notificationClientLabels, notificationSoundLabels, notificationTypeSummary, withChoices, withoutConversation,
  type Level,
} from './notificationChoices.ts'
import styles from './NotificationSettings.module.css'
import { RowError, SettingsChoiceRow, SettingsNavRow, SettingsToggleRow, useRowAction } from './rows.tsx'

/** What one conversation may tell me, and when. */
export function NotificationSettingsDialog({ conversation: ref, onClose }: OverlayProps<'conversationNotifications'>) {
  // Looked up in the store and not taken from the overlay, so a mute flag that is cleared by a
  // save reaches the open dialog.
  const conversation = useChat(state => findRow(state.conversations, ref))
  // A row that has left the list while the dialog was open leaves nothing to edit.
  if (!conversation) return null
  return (
    <Sheet
      dialog
      role="dialog"
      title={conversation.display_title || conversation.title || 'Varsler og lyd'}
      onClose={onClose}
    >
      <div className={styles.dialog}><NotificationSettingsPanel conversation={conversation} /></div>
      <PrimaryPillButton label="Ferdig" className={styles.done} onPress={onClose} />
    </Sheet>
  )
}

/** Edits the choices for one conversation, or else for everything and for each type. */
export function NotificationSettingsPanel({ conversation }: { conversation?: Conversation }) {
  // Null stands for the level of everything. With a conversation it stays null, since the rows
  // that set it are not drawn then.
  const [type, setType] = useState<NotificationType | null>(null)
  // A conversation wins over a type. A missing `muted` counts as not muted, because only a real
  // true passes the comparison.
  const level: Level = conversation
    ? { kind: 'conversation', ref: conversation.conversation_id, muted: conversation.muted === true }
    : type ? { kind: 'type', type } : { kind: 'all' }
  // `error` is shown by this panel only while it isn't ready. Later failures come as rejections to
  // the control that was used, so the same text doesn't stand in two places.
  const { prefs, ready, loading, error, save } = usePrefs(level)
  const reset = useRowAction('Varsler')
  const now = useClock()
  const choices = choicesAt(prefs, level)
  // Only the changed key is sent: a press on the preview switch gives { preview: true } or {
  // preview: false }. The level is the one of this render, but the other choices come from
  // `stored` when the save runs.
  const choose = (changes: Partial<NotificationChoices>) => save(stored => withChoices(stored, level, changes))
  const toggle = (label: string, key: 'enabled' | 'preview' | 'badge' | 'mentions') => (
    <SettingsToggleRow label={label} value={choices[key]} disabled={!ready} onChange={on => choose({ [key]: on })} />
  )
  // `reset` lives outside the keyed element and would outlast a change of type. Its row is drawn
  // only for a conversation, where the key stays null, so no old error can show up at another
  // level.
  return (
    // What failed at one level says nothing about the next.
    <div key={type}>
      {loading && <Text as="p" tone="muted" className={styles.note}>Henter innstillinger …</Text>}
      {!ready && <ErrorLine inset text={error} />}
      {type && (
        <>
          <SettingsNavRow label="Tilbake til alle varsler" onPress={() => setType(null)} />
          <h3 className={styles.heading}>{notificationCategoryLabels[type]}</h3>
        </>
      )}
      {toggle('Tillat varsler', 'enabled')}
      {toggle('Vis meldingsinnhold', 'preview')}
      {level.kind === 'all' && (
        <>
          {toggle('Merke på appikon', 'badge')}
          <DeliverySettings
            delivery={deliveryPrefsOf(prefs)}
            disabled={!ready}
            onChange={change => save(stored => ({ ...stored, delivery: withDelivery(stored.delivery, change) }))}
          />
        </>
      )}
      {level.kind === 'conversation' && toggle('Omtaler gjennom demping', 'mentions')}
      <SoundChoice type={type} sound={choices.sound} disabled={!ready} onChange={sound => choose({ sound })} />
      <Pause now={now} muteUntil={choices.muteUntil} disabled={!ready} onChange={muteUntil => choose({ muteUntil })} />
      {level.kind === 'all' && (
        <>
          {notificationTypes.map(one => (
            <SettingsNavRow
              key={one}
              label={notificationCategoryLabels[one]}
              hint={notificationTypeSummary(prefs, one, now)}
              onPress={() => setType(one)}
            />
          ))}
          <SystemRows />
        </>
      )}
      {level.kind === 'conversation' && (
        <SettingsNavRow
          label="Bruk standardinnstillinger"
          error={reset.error}
          onPress={() => void reset.run(() => save(stored => withoutConversation(stored, level.ref)))}
        />
      )}
    </div>
  )
}

/** The choices, and how to change them. `save` rejects with a text for the person. */
function usePrefs(level: Level) {
  // Loading, reloading and saving go through one store, so `prefs` here changes with any of them
  // and the whole panel is drawn anew from it.
  const { chat, notificationSettings } = useStores()
  const { prefs, loaded, loading, error } = useStore(notificationSettings)
  // `loaded` may be true from an earlier visit. This flag belongs to this mount and makes the
  // switches wait for its own load, so nobody edits choices that another device has changed since.
  const [isFresh, setFresh] = useState(false)
  // `void` keeps the promise from being returned, as React would take a returned value for the
  // cleanup function.
  useEffect(() => void notificationSettings.getState().load().then(() => setFresh(true)), [notificationSettings])
  // The click that wakes the window may be one on a switch.
  useComeBack(() => void notificationSettings.getState().load({ quietly: true }))

  // The change is a function and not a finished object, so it is applied to the preferences the
  // store holds when saving. An object built from an older render would put back values that were
  // changed in the meantime.
  async function save(change: (stored: NotificationPrefs) => NotificationPrefs): Promise<void> {
    // The save comes before the mute flag is cleared. If it fails, the throw below ends the
    // function and the conversation stays muted as it was.
    const saved = await notificationSettings.getState().save(change)
    // The store tells of failure by its result and keeps the text in its state. It is read again
    // here because the `error` of the render is from before the save.
    if (!saved) throw new Error(notificationSettings.getState().error ?? '')
    // From now on the pause stands in the choices.
    if (level.kind === 'conversation' && level.muted) await chat.getState().setFlags(level.ref, { muted: false })
  }
  // Any key at all means there is something to draw, so the loading text shows only when there are
  // no choices yet. The controls can still be disabled meanwhile: that follows `ready`.
  const isKnown = Object.keys(prefs).length > 0
  return { prefs, ready: loaded && isFresh, loading: loading && !isKnown, error, save }
}

type StoredDelivery = NotificationPrefs['delivery']

/**
 * Lays a change over what is stored, one level deeper for `clients`. With { clients: { desktop:
 * false } } the mode and the other clients keep their values. With only a mode, `clients` is
 * undefined and its spread adds nothing, so the stored clients stay. Nothing stored yet is fine
 * too, as spreading undefined gives an empty object.
 */
const withDelivery = (stored: StoredDelivery, { clients, ...change }: NonNullable<StoredDelivery>): StoredDelivery =>
  ({ ...stored, ...change, ...(clients && { clients: { ...deliveryPrefsOf({ delivery: stored }).clients, ...clients } }) })

/**
 * Reports partial changes only, one client or the mode at a time. Merging them is left to the
 * panel, which has the stored value at hand.
 */
function DeliverySettings({ delivery: { mode, clients }, disabled, onChange }: {
  delivery: Delivery
  disabled: boolean
  onChange: (change: NonNullable<StoredDelivery>) => Promise<void>
}) {
  // The switches get the promise of their change back. The radio group's handler returns nothing,
  // so its change goes through `run`, and the error is drawn in a row of its own below the hint.
  const { error, run } = useRowAction('Hvor du får varsler')
  return (
    <>
      <h3 className={styles.heading}>Hvor du får varsler</h3>
      {notificationClients.map(client => (
        <SettingsToggleRow
          key={client}
          label={`${notificationClientLabels[client]}${client === 'desktop' ? ' (denne enheten)' : ''}`}
          accessibilityLabel={`Varsler på ${notificationClientLabels[client].toLowerCase()}`}
          value={clients[client]}
          disabled={disabled}
          onChange={on => onChange({ clients: { [client]: on } })}
        />
      ))}
      <div className={styles.choice}>
        <RadioGroup
          label="Når flere enheter er på"
          options={deliveryModes.map(({ key, label }) => ({ key, label, disabled }))}
          value={mode}
          onChange={chosen => void run(() => onChange({ mode: chosen }))}
        />
        <Text as="p" size="secondary" tone="muted" role="status">
          {deliveryModes.find(({ key }) => key === mode)?.hint}
        </Text>
        <RowError text={error} />
      </div>
    </>
  )
}

/**
 * The order of this list is the order of the choices. `as const` keeps the values as literals,
 * which `onChange` needs to get a NotificationSound and not just a string.
 */
const sounds = (['default', 'chime', 'pulse', 'none'] as const)
  .map(value => ({ value, label: notificationSoundLabels[value] }))

function SoundChoice({ type, sound, disabled, onChange }: {
  type: NotificationType | null
  sound: NotificationSound
  disabled: boolean
  onChange: (sound: NotificationSound) => Promise<void>
}) {
  // Read before the early return for calls, since hooks must run in the same order on every
  // render.
  const { playSound } = useHost()
  if (type === 'calls') {
    return (
      <Text as="p" tone="muted" className={styles.note}>
        Ringelyd for anrop styres av telefonens anropsinnstillinger.
      </Text>
    )
  }
  return (
    <SettingsChoiceRow
      label="Varsellyd"
      shortNames
      value={sound}
      choices={sounds}
      disabled={disabled}
      onChange={chosen => {
        // Played at once, before the save has ended, so the person hears the choice even if
        // storing it fails. A host that can't play sounds leaves `playSound` out.
        playSound?.(chosen)
        return onChange(chosen)
      }}
    />
  )
}

function Pause({ now, muteUntil, disabled, onChange }: {
  now: number
  muteUntil: number
  disabled: boolean
  onChange: (muteUntil: number) => Promise<void>
}) {
  // Hint and marked choice are both worked out from the same `now`, so they agree with each other.
  // A new pause is counted from Date.now() at the press instead, because the clock of the last
  // render may be behind.
  return (
    <SettingsChoiceRow
      label="Varsler på pause"
      hint={muteStateText(muteUntil, now)}
      live
      shortNames
      value={currentMuteChoice(muteUntil, now)}
      choices={muteChoices}
      disabled={disabled}
      // Half an hour later, an hour ends half an hour later.
      canRenew={choice => choice > 0}
      onChange={choice => onChange(muteUntilFor(choice, Date.now()))}
    />
  )
}

/** What the system and the other devices do with notifications. */
function SystemRows() {
  const { chat } = useStores()
  const { openNotificationSettings, testNotification } = useHost()
  const [status, setStatus] = useState('')

  // Everything that fails ends in the catch as one line of text, so the row can start this without
  // waiting for it. Setting the text first replaces the result of an earlier test.
  async function test() {
    setStatus('Sender …')
    try {
      // A host with its own test is asked alone, and no push is sent then. Otherwise a push that
      // reached nobody, with `sent` at 0, is turned into an error although the request itself went
      // well.
      if (testNotification) await testNotification()
      else if (!(await sendTestPush(chat.getState().client)).sent) {
        throw new Error('Ingen enheter mottok testen. Sjekk push-oppsettet.')
      }
      setStatus('Test sendt. Sjekk at varselet kom frem.')
    } catch (failure) {
      setStatus(errorText(failure, 'Testen feilet'))
    }
  }
  // The status line is drawn even when empty: screen readers announce changes in a live region
  // more reliably when it was there before the text.
  return (
    <>
      {openNotificationSettings && (
        <SettingsNavRow label="Enhetens varselinnstillinger" onPress={openNotificationSettings} />
      )}
      <SettingsNavRow label="Send testvarsel til mine enheter" onPress={() => void test()} />
      <p className={styles.status} role="status">{status}</p>
    </>
  )
}
