import { ringSecondsLeft, type IncomingCall } from '../../chat-core/meetings/rings.ts'
import type { CallKind } from '../../chat-core/meetings/flows.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { Icon, type IconName } from '../icons/index.ts'
import { classes, Pressable, Spinner, Text } from '../kit/index.ts'
import { Avatar } from '../people/Avatar.tsx'
import { useClock } from '../useToday.ts'
import styles from './IncomingCallCard.module.css'

export type IncomingCallCardProps = {
  call: IncomingCall
  ringSeconds: number
  /** The time by which it rings. */
  now: () => number
  /** How it is being answered; the card stays until the person is in the call. */
  answering: CallKind | null
  onAnswer: (kind: CallKind) => void
  onDecline: () => void
}

/** Who calls, how long it still rings, and what to do about it. */
export function IncomingCallCard({ call, ringSeconds, now, answering, onAnswer, onDecline }: IncomingCallCardProps) {
  const name = call.caller_name || displayNameFromEmail(call.caller_email)
  const kind = call.with_video ? 'Videosamtale' : 'Samtale'
  const answer = (how: CallKind) => ({
    busy: answering === how,
    disabled: answering !== null,
    onPress: () => onAnswer(how),
  })
  // Whoever has several accounts sees which of them is called.
  const about = [call.title !== 'Samtale' && call.title, call.account.baseUrl.replace(/^https?:\/\//, '')]
  return (
    <section className={styles.card} role="alert" aria-label={`${kind} fra ${name}`}>
      <div className={styles.caller}>
        <span className={styles.pulse}>
          <Avatar email={call.caller_email} name={name} size={44} />
        </span>
        <div className={styles.words}>
          <Text as="p" size="label" tone="muted" className={styles.kind}>{kind}</Text>
          <Text as="p" size="sectionTitle" weight="600" lines={1}>{name}</Text>
          <Text as="p" size="secondary" tone="muted" lines={1}>{about.filter(Boolean).join(' · ')}</Text>
        </div>
        {!answering && <Countdown {...{ call, ringSeconds, now }} />}
      </div>
      <div className={styles.actions}>
        <CallActionButton
          icon={call.with_video ? 'video' : 'call'}
          label="Svar"
          tone="answer"
          {...answer(call.with_video ? 'video' : 'audio')}
        />
        {call.with_video && <CallActionButton icon="call" label="Med lyd" {...answer('audio')} />}
        <CallActionButton icon="close" label="Avvis" tone="decline" disabled={answering !== null} onPress={onDecline} />
      </div>
    </section>
  )
}

const TICK_MS = 500

function Countdown({ call, ringSeconds, now: readNow }: Pick<IncomingCallCardProps, 'call' | 'now' | 'ringSeconds'>) {
  const now = useClock(true, TICK_MS, readNow)
  const seconds = ringSecondsLeft(call, now)
  const part = seconds === null ? 1 : Math.min(1, seconds / Math.max(1, ringSeconds))
  const percent = Math.round(part * 100)
  return (
    <>
      {/* An alert is read anew whenever it changes, and nobody wants to hear it count. */}
      {seconds !== null && (
        <span className={styles.seconds} role="timer" aria-live="off" aria-label={`${seconds} sekunder igjen`}>
          {seconds}
        </span>
      )}
      <span
        className={styles.time}
        role="progressbar"
        aria-label="Tid igjen"
        aria-live="off"
        aria-valuenow={percent}
      >
        <span className={styles.left} style={{ width: `${percent}%` }} />
      </span>
    </>
  )
}

function CallActionButton({ icon, label, tone, busy, disabled, onPress }: {
  icon: IconName
  label: string
  tone?: 'answer' | 'decline'
  busy?: boolean
  disabled: boolean
  onPress: () => void
}) {
  return (
    <Pressable
      className={classes(styles.action, tone && styles[tone])}
      // A click that was meant for what lay here a moment ago must not put somebody on the air.
      data-costly="unasked"
      aria-busy={busy || undefined}
      disabled={disabled}
      onPress={onPress}
    >
      {busy ? <Spinner size={16} /> : <Icon name={icon} size={16} />}
      {label}
    </Pressable>
  )
}
