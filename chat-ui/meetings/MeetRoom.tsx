/*
 * Runs a meeting from entering the media room until leaving it. The outer component creates the
 * room and the in-call state once, joins, polls the meeting and decides how it is left. The inner
 * one reads the stores, turns what the user does into calls on them, and passes it all to the
 * drawn meeting room. Signals such as chat travel as bytes through the media room, both ways,
 * while the meeting's own affairs go through the meetings store. Failures mostly end as a short
 * notice.
 */
import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { createInCall, type InCall } from '../../chat-core/meetings/inCall.ts'
import { createMediaRoom, type MediaRoom, type MediaRoomEvents } from '../../chat-core/meetings/mediaRoom.ts'
import type { ActiveMeeting } from '../../chat-core/meetings/meetingsStore.ts'
import { meetingTopic } from '../../chat-core/meetings/signals.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { useHost } from '../host.tsx'
import { MeetingAudio } from './MeetingAudio.tsx'
import type { TranscriptState } from './MeetingMoreMenu.tsx'
import { MeetingRoom, type RoomActions } from './MeetingRoom.tsx'
import { OutgoingCallStatus } from './OutgoingCallStatus.tsx'
import type { RenderVideo } from './ParticipantTile.tsx'
import { ParticipantVideo } from './ParticipantVideo.tsx'
import { useMeetingStores } from './stores.tsx'

const POLL_MS = 5_000

export type MeetRoomProps = { meeting: ActiveMeeting; onLeave: () => void }

/** Goes into the media room of a meeting and shows it. Each meeting has a screen of its own: give it the token as key. */
export function MeetRoom({ meeting, onLeave }: MeetRoomProps) {
  const { account, calls, meetings } = useMeetingStores()
  const { dismissScreenPicker } = useHost()
  const me = useStore(account, state => state.me)
  const [notice, showNotice] = useNotice()
  // Created in the state initialiser, so it happens once for each mount. A later change of the
  // meeting prop does not make a new room, which is why another meeting needs another key.
  const [room] = useState(() => {
    const { join, ...media } = meeting
    const name = displayNameFromEmail(me)
    return createMediaRoom({ url: join.livekit_url, token: join.token, name, media, dismissScreenPicker })
  })
  // Goes from none to ending when the host ends the meeting, and on to gone if the room closes
  // before the answer comes. Left is where leaving stops. It is a ref because callbacks that run
  // between renders must see the newest value.
  const exit = useRef<'none' | 'ending' | 'gone' | 'left'>('none')

  function leave(error?: string) {
    // The button, a lost connection and a finished end() can all come here. The first one wins, so
    // onLeave runs once.
    if (exit.current === 'left') return
    exit.current = 'left'
    // What went wrong with an earlier call is no reason for leaving.
    calls.setState({ error: error ?? null })
    onLeave()
  }
  async function end() {
    // A second press while the request runs does nothing.
    if (exit.current !== 'none') return
    exit.current = 'ending'
    try {
      await meetings.getState().end()
      leave()
    } catch (failure) {
      // The connection may have broken meanwhile, and then there is no meeting to stay in.
      if ((exit.current as string) === 'gone') return leave(droppedText)
      // Still connected, so the person stays in the meeting and may try to end it again.
      exit.current = 'none'
      showNotice((failure as Error).message)
    }
  }
  const [inCall] = useState(() => createInCall({
    // Turns a rejected send into false, so the in-call state gets a plain answer instead of an
    // exception.
    publish: (bytes, to) => room.send(bytes, meetingTopic, to).then(() => true, () => false),
    // The first participant is taken to be oneself, here and where screen sharing is toggled, so
    // the order of that list matters.
    me: () => room.getState().participants[0]!,
    // Read from the store at each call, with the meeting from the props as fallback when none is
    // active. Lower case makes the identity independent of how the address was typed.
    host: () => `u:${(meetings.getState().active ?? meeting).room.created_by?.toLowerCase()}`,
    onAskedToMute() {
      void room.setMicrophone(false)
      showNotice('Verten ba deg dempe deg.')
    },
  }))
  useMediaRoom(room, {
    // Frames without a topic are let through; those with a topic other than the meeting's are
    // dropped.
    onData: (bytes, from, topic) => (!topic || topic === meetingTopic) && inCall.onFrame(bytes, from),
    onTranscription: inCall.onTranscription,
    onLeft: inCall.onParticipantLeft,
    // During ending, this only notes that the room is gone and leaves the rest to end(): if the
    // request succeeds the person leaves without an error, if it fails they leave with the text
    // about the lost connection.
    onGone(how) {
      // The server closes the room before it says that the meeting has ended.
      if (exit.current === 'ending') exit.current = 'gone'
      else leave(how === 'failed' ? noContactText : droppedText)
    },
    onMediaError: device => showNotice(startTexts[device]),
  })
  useEffect(() => {
    const timer = setInterval(() => void meetings.getState().poll(), POLL_MS)
    return () => clearInterval(timer)
  }, [meetings])

  useGreeting(room, inCall)
  return <Room {...{ meeting, room, inCall, notice, showNotice, end }} leave={() => leave()} />
}

const noContactText = 'Fikk ikke kontakt med møtet. Prøv igjen, eller åpne møtet i nettleseren.'
const droppedText = 'Forbindelsen til møtet falt.'

const startTexts = {
  microphone: 'Mikrofonen kunne ikke startes. Kontroller mikrofontilgangen og prøv mikrofonknappen igjen.',
  camera: 'Kameraet kunne ikke startes. Kontroller kameratilgangen og prøv kameraknappen igjen.',
}

type RoomProps = {
  meeting: ActiveMeeting
  room: MediaRoom
  inCall: InCall
  notice: string
  showNotice: (text: string) => void
  leave: () => void
  end: () => Promise<void>
}

function Room({ meeting, room, inCall, notice, showNotice, leave, end }: RoomProps) {
  const { meetings } = useMeetingStores()
  const { copyText } = useHost()
  const { participants, localIdentity, micOn, cameraOn } = useStore(room)
  // Reports what the room says is on, not what was pressed, so a switch that failed is not
  // reported as made.
  useEffect(
    () => meetings.getState().setMedia(meeting, { audio: micOn, video: cameraOn }),
    [cameraOn, meeting, meetings, micOn],
  )
  const { captions, ...state } = useStore(inCall)
  const transcript = useTranscript(room, showNotice)
  const isHost = meeting.role === 'host'
  // Stays the same function for as long as the room does, so a render for another reason does not
  // pass a new one down.
  const renderVideo = useCallback<RenderVideo>(
    ({ identity }, kind, look) => <ParticipantVideo {...{ room, identity, kind }} {...look} />,
    [room],
  )

  async function copy(text: string, done: string) {
    if (!text) return
    try {
      await copyText!(text)
      showNotice(done)
    } catch {
      showNotice('Kunne ikke kopiere. Prøv igjen.')
    }
  }
  // For changes that reject when they fail. Sending instead resolves to false, which the next
  // helper handles.
  const orTell = (change: Promise<void>, text: string) => void change.catch(() => showNotice(text))
  // Passes the result on as well, so whoever sent a chat message can tell whether it went out.
  async function tellUnsent(sending: Promise<boolean>, text: string): Promise<boolean> {
    const isSent = await sending
    if (!isSent) showNotice(text)
    return isSent
  }
  const actions: RoomActions = {
    toggleMic: () =>
      orTell(room.setMicrophone(!micOn), 'Mikrofonen kunne ikke startes. Kontroller mikrofontilgangen.'),
    toggleCamera: () => orTell(room.setCamera(!cameraOn), 'Kameraet kunne ikke startes. Kontroller kameratilgangen.'),
    toggleScreenShare: () => orTell(
      room.setScreenShare(!participants[0]?.sharingScreen),
      'Skjermdelingen ble ikke startet. Velg en skjerm eller et vindu, og kontroller appens tilgang til skjermopptak.',
    ),
    sendChat: text => tellUnsent(inCall.sendChat(text), 'Meldingen ble ikke sendt. Prøv igjen.'),
    react: emoji => void tellUnsent(inCall.react(emoji), 'Reaksjonen ble ikke sendt. Prøv igjen.'),
    toggleHand: () => void tellUnsent(inCall.toggleHand(), 'De andre fikk ikke beskjed om hånda. Prøv igjen.'),
    askToMute: identity =>
      void tellUnsent(inCall.askToMute(identity), 'Deltakeren fikk ikke beskjed om å dempe seg. Prøv igjen.'),
    async admitGuest(guestId, decision) {
      await meetings.getState().decide(guestId, decision)
      // Read afresh after the wait, since a failed decision is looked for in the store's error.
      const { error } = meetings.getState()
      if (error) showNotice(error)
    },
    invite: () =>
      void copy(meetings.getState().inviteLink(), 'Møtelenka er kopiert. Lim den inn der gjesten skal få den.'),
    copyInvite: () => void copy(meetings.getState().inviteLink(), 'Møtelenka er kopiert.'),
    shareInviteLink: link => void copy(link, 'Lenka er kopiert. Den kan ikke leses opp igjen — lim den inn nå.'),
    toggleTranscript: transcript.toggle,
    copyTranscript: text => void copy(text, 'Teksten er kopiert.'),
    leave,
    end: () => void end(),
  }
  return (
    <MeetingRoom
      title={meeting.room.title ?? ''}
      code={meeting.code}
      isHost={isHost}
      participants={participants}
      localIdentity={localIdentity}
      state={state}
      captions={captions}
      transcript={transcript.state}
      lobby={meeting.lobby}
      micEnabled={micOn}
      cameraEnabled={cameraOn}
      headerExtra={(
        <>
          {isHost && <OutgoingCallStatus code={meeting.code} onFailure={showNotice} />}
          <MeetingAudio room={room} />
        </>
      )}
      notice={notice}
      renderVideo={renderVideo}
      actions={actions}
      onPruneReactions={inCall.prune}
      onPanelChange={panel => inCall.setChatOpen(panel === 'chat')}
      onTogglePin={inCall.togglePin}
    />
  )
}

/** In the room for as long as the component is drawn. */
function useMediaRoom(room: MediaRoom, events: MediaRoomEvents): void {
  // The handlers are new at each render. As effect events they see the latest values without being
  // dependencies; as dependencies they would make the effect leave and join again at each render.
  const onData = useEffectEvent(events.onData)
  const onTranscription = useEffectEvent(events.onTranscription)
  const onLeft = useEffectEvent(events.onLeft)
  const onGone = useEffectEvent(events.onGone)
  const onMediaError = useEffectEvent(events.onMediaError)
  // What join returns is handed to React as the clean-up, run on unmount or when the room changes.
  useEffect(
    () =>
      room.join({
        onData: (...given) => onData(...given),
        onTranscription: (...given) => onTranscription(...given),
        onLeft: identity => onLeft(identity),
        onGone: how => onGone(how),
        onMediaError: device => onMediaError(device),
      }),
    [room],
  )
}

const GREETING_MS = 400

/** Whenever the others see me come: at first, and after a connection that broke. */
function useGreeting(room: MediaRoom, inCall: InCall): void {
  const seat = useStore(room, state => state.seat)
  useEffect(() => {
    // No seat, no greeting. A new seat within 400 ms cancels the waiting greeting and starts the
    // wait again.
    if (!seat) return
    const timer = setTimeout(inCall.greet, GREETING_MS)
    return () => clearTimeout(timer)
  }, [seat, inCall])
}

/** Whether the meeting is being written down. Who writes is in the room, so everybody sees the same. */
function useTranscript(room: MediaRoom, showNotice: (text: string) => void) {
  const { meetings } = useMeetingStores()
  const isListening = useStore(room, state => state.isTranscribed)
  const [isAsked, setIsAsked] = useState(false)
  const state: TranscriptState = isListening ? 'listening' : isAsked ? 'requested' : 'off'
  // Remembers the value from the run before, to tell a transcription that stopped from one that
  // has not begun.
  const wasListening = useRef(false)
  useEffect(() => {
    // Somebody else may have switched it off.
    if (wasListening.current && !isListening) setIsAsked(false)
    wasListening.current = isListening
  }, [isListening])

  // Shows the wish at once, then puts the store's answer in its place, or goes back if the call
  // fails. From off it asks for on; from requested or listening it asks for off. While the room
  // still reports transcription, the state stays listening whatever is asked.
  async function change() {
    const on = state === 'off'
    setIsAsked(on)
    try {
      setIsAsked(await meetings.getState().setTranscribed(on))
    } catch {
      setIsAsked(!on)
      showNotice(on
        ? 'Teksting er ikke slått på for dette selskapet.'
        : 'Tekstingen kunne ikke slås av. Prøv igjen.')
    }
  }
  return { state, toggle: () => void change() }
}

const NOTICE_MS = 4_000

function useNotice() {
  const [notice, setNotice] = useState('')
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  // Stops a waiting timer from setting state after the component is gone.
  useEffect(() => () => clearTimeout(timer.current), [])
  const show = useCallback((text: string) => {
    // Gives each notice its full four seconds: one shown 3 seconds after another stays until
    // second 7, where the old timer would have wiped it at second 4.
    clearTimeout(timer.current)
    setNotice(text)
    timer.current = setTimeout(() => setNotice(''), NOTICE_MS)
  }, [])
  return [notice, show] as const
}
