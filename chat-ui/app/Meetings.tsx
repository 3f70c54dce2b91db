import { useEffect, useMemo, useRef, useState, type ReactNode } from 'react'
import { useStore } from 'zustand'
import { accountId } from '../../common/account.ts'
import { isMeetingShown } from '../../chat-core/meetings/meetingsStore.ts'
import { isOutgoingRinging } from '../../chat-core/meetings/rings.ts'
import { playTones, ringbackTone, ringingTone } from '../../chat-core/meetings/tones.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { useHost } from '../host.tsx'
import { keyLevelContext, LiveText, Pressable, Spinner, useFocusInside, useKeys } from '../kit/index.ts'
import { IncomingCallCard } from '../meetings/IncomingCallCard.tsx'
import { MeetingBanner } from '../meetings/MeetingBanner.tsx'
import { MeetingStoresProvider } from '../meetings/stores.tsx'
import { useAppActive } from '../shell/activity.ts'
import { useChat, useStores } from '../stores.tsx'
import { RecordingBar } from '../uploads/RecordingBar.tsx'
import { later } from './later.tsx'
import styles from './Meetings.module.css'
import { Wall } from './Wall.tsx'

const loadMeetRoom = () => import('../meetings/MeetRoom.tsx')
const MeetRoom = later(loadMeetRoom, 'MeetRoom', { rarely: true })
const PreJoin = later(() => import('../meetings/PreJoin.tsx'), 'PreJoin')

export const useInMeeting = () => useStore(useStores().meetings, isMeetingShown)

/** What the meeting covers. It goes on, but nobody sees it, presses there by accident or hears it read out. */
export function BehindMeeting({ children }: { children: ReactNode }) {
  return <div className={useInMeeting() ? styles.behind : styles.plain}>{children}</div>
}

/** The meeting that the person is in, above everything else, and over it what must be seen in any case. */
export function Meetings() {
  const inMeeting = useInMeeting()
  return (
    <>
      {inMeeting && <Wall><MeetingOverlay /></Wall>}
      <div className={styles.notices}>
        <Wall around={aroundCrash}><RecordingBar /></Wall>
        <Wall around={aroundCrash}><IncomingCalls /></Wall>
        <Wall around={aroundCrash}><StartingCall /></Wall>
      </div>
      <Ringback />
    </>
  )
}

const aroundCrash = (crash: ReactNode) => <div className={styles.crash}>{crash}</div>

/** Stands above the app while the meeting goes on in a window of its own. */
export function MeetingElsewhere() {
  const { meetingFlows, meetings, meetingWindow } = useStores()
  const { active, place } = useStore(meetings)
  if (!active || place !== 'window') return null
  return <MeetingBanner call={active} onOpen={meetingWindow.show} onLeave={meetingFlows.leave} />
}

/** Above all menus and dialogs, which have their places by the order in which they were opened. */
const KEY_LEVEL = Number.MAX_SAFE_INTEGER

function MeetingOverlay() {
  const { calls, chat, meetingFlows, meetings } = useStores()
  const { active, error, joining, onPage, pending, place } = useStore(meetings)
  const other = active ? { code: active.code, title: active.room.title } : onPage
  const meetingStores = useMemo(() => ({ account: chat, calls, meetings }), [calls, chat, meetings])
  const { openOutside } = useHost()
  const me = useChat(state => state.me)
  const layer = useRef<HTMLDivElement>(null)
  useFocusInside(layer)
  // Fetched while the person still looks at their own picture.
  useEffect(() => void loadMeetRoom().catch(() => undefined), [])
  return (
    <keyLevelContext.Provider value={KEY_LEVEL}>
      <KeysEnd />
      <div ref={layer} className={styles.meeting} tabIndex={-1}>
        {active && place === 'here' ? (
          <MeetingStoresProvider stores={meetingStores}>
            <MeetRoom key={active.join.token} meeting={active} onLeave={meetingFlows.leave} />
          </MeetingStoresProvider>
        ) : pending ? (
          <PreJoin
            key={pending.code}
            title={pending.title || 'Møte'}
            name={displayNameFromEmail(me) || 'Du'}
            busy={joining}
            error={error}
            stillIn={other && other.code !== pending.code ? other.title || 'Møte' : ''}
            onCancel={meetings.getState().cancelPending}
            onJoin={media => void meetingFlows.enter(media, openOutside)}
          />
        ) : (
          <p className={styles.joining} role="status"><Spinner size={28} /> Kobler til…</p>
        )}
      </div>
    </keyLevelContext.Provider>
  )
}

/** What lies under the meeting gets none of its keys. */
function KeysEnd() {
  useKeys({}, { modal: true })
  return null
}

function IncomingCalls() {
  const { calls, chat, meetingFlows } = useStores()
  const { openMeetingPage } = useHost()
  const active = useAppActive()
  const isHidden = useRef(!active)
  const { answering, error, incoming, now, ringSeconds } = useStore(calls)
  const accountKeys = useChat(state => state.accounts.map(accountId).join('\n'))
  const ringing = answering ? undefined : incoming[0]?.code
  const call = answering?.call ?? incoming[0]

  useEffect(() => calls.getState().watch(chat.getState().accounts, { isHidden: () => isHidden.current }), [
    accountKeys, calls, chat,
  ])
  useEffect(() => {
    isHidden.current = !active
    if (active) void calls.getState().refreshIncoming()
  }, [active, calls])
  useEffect(() => {
    if (!ringing) return
    // Whoever answers wants to talk at once.
    void loadMeetRoom().catch(() => undefined)
    return playTones(ringingTone)
  }, [ringing])

  return (
    <>
      {call && (
        <IncomingCallCard
          key={call.code}
          call={call}
          ringSeconds={ringSeconds}
          now={now}
          answering={answering?.kind ?? null}
          onAnswer={kind => void meetingFlows.answer(call, kind, openMeetingPage)}
          onDecline={() => void calls.getState().decline(call)}
        />
      )}
      {error && (
        <div className={styles.error}>
          <span role="alert">Samtale: {error}</span>
          <Pressable className={styles.close} aria-label="Lukk feilmelding" onPress={calls.getState().clearError}>
            Lukk
          </Pressable>
        </div>
      )}
    </>
  )
}

/** Says that a call is being started, unless its button does, which waits in the open conversation. */
function StartingCall() {
  const starting = useStore(useStores().calls, state => state.starting)
  const isOpen = useChat(state => state.activeId === starting?.ref)
  return (
    <div className={starting && !isOpen ? styles.starting : undefined}>
      {starting && !isOpen && <Spinner size={16} />}
      <LiveText hidden={isOpen} text={starting ? 'Kobler til…' : ''} />
    </div>
  )
}

/** The tone that the caller hears while it rings at the other end. */
function Ringback() {
  const { calls } = useStores()
  const outgoing = useStore(calls, state => state.outgoing)
  const readNow = useStore(calls, state => state.now)
  // Until the first second is over, whatever is said to ring does.
  const [now, setNow] = useState(0)
  const isRinging = isOutgoingRinging(outgoing, now)
  useEffect(() => {
    if (!isRinging) return
    // A ring may end without anybody saying so.
    const timer = setInterval(() => setNow(readNow()), 1000)
    const stop = playTones(ringbackTone)
    return () => {
      clearInterval(timer)
      stop()
    }
  }, [isRinging, readNow])
  return null
}
