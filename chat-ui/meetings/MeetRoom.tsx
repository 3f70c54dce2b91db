import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { createMediaRoom, type MediaRoom, type MediaRoomEvents } from '../../chat-core/meetings/mediaRoom.ts'
import type { ActiveMeeting } from '../../chat-core/meetings/meetingsStore.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { useHost } from '../host.tsx'
import { useChat, useStores } from '../stores.tsx'
import { MeetingAudio } from './MeetingAudio.tsx'
import { MeetingRoom, type RoomActions } from './MeetingRoom.tsx'
import { OutgoingCallStatus } from './OutgoingCallStatus.tsx'
import type { RenderVideo } from './ParticipantTile.tsx'
import { ParticipantVideo } from './ParticipantVideo.tsx'

const POLL_MS = 5_000

export type MeetRoomProps = { meeting: ActiveMeeting; onLeave: () => void }

/** Goes into the media room of a meeting and shows it. Each meeting has a screen of its own: give it the token as key. */
export function MeetRoom({ meeting, onLeave }: MeetRoomProps) {
  const { calls, meetings } = useStores()
  const [notice, showNotice] = useNotice()
  const exit = useRef<'none' | 'ending' | 'gone' | 'left'>('none')

  function leave(error?: string) {
    if (exit.current === 'left') return
    exit.current = 'left'
    if (error) calls.setState({ error })
    onLeave()
  }
  async function end() {
    if (exit.current !== 'none') return
    exit.current = 'ending'
    try {
      await meetings.getState().end()
      leave()
    } catch {
      // The connection may have broken meanwhile, and then there is no meeting to stay in.
      if ((exit.current as string) === 'gone') leave(droppedText)
      else exit.current = 'none'
    }
  }
  const room = useMediaRoom(meeting, {
    onData() {},
    onLeft() {},
    onGone(how) {
      if (how === 'failed') return leave('Fikk ikke kontakt med møtet. Prøv igjen, eller åpne møtet i nettleseren.')
      // The server closes the room before it says that the meeting has ended.
      if (exit.current === 'ending') exit.current = 'gone'
      else leave(droppedText)
    },
    onMediaError: device => showNotice(startTexts[device]),
  })
  useEffect(() => {
    const timer = setInterval(() => void meetings.getState().poll(), POLL_MS)
    return () => clearInterval(timer)
  }, [meetings])

  return <Room {...{ meeting, room, notice, showNotice, end }} leave={() => leave()} />
}

const droppedText = 'Forbindelsen til møtet falt.'

const startTexts = {
  microphone: 'Mikrofonen kunne ikke startes. Kontroller mikrofontilgangen og prøv mikrofonknappen igjen.',
  camera: 'Kameraet kunne ikke startes. Kontroller kameratilgangen og prøv kameraknappen igjen.',
}

function Room({ meeting, room, notice, showNotice, leave, end }: {
  meeting: ActiveMeeting
  room: MediaRoom
  notice: string
  showNotice: (text: string) => void
  leave: () => void
  end: () => Promise<void>
}) {
  const { meetings } = useStores()
  const { copyText } = useHost()
  const participants = useStore(room, state => state.participants)
  const micOn = useStore(room, state => state.micOn)
  const cameraOn = useStore(room, state => state.cameraOn)
  const isHost = meeting.role === 'host'
  const renderVideo = useCallback<RenderVideo>(
    ({ identity }, kind, look) => <ParticipantVideo {...{ room, identity, kind }} {...look} />,
    [room],
  )

  const actions: RoomActions = {
    toggleMic: () => void room.setMicrophone(!micOn).catch(() =>
      showNotice('Mikrofonen kunne ikke startes. Kontroller mikrofontilgangen.')),
    toggleCamera: () => void room.setCamera(!cameraOn).catch(() =>
      showNotice('Kameraet kunne ikke startes. Kontroller kameratilgangen.')),
    async invite() {
      const link = meetings.getState().inviteLink()
      if (!link) return
      try {
        await copyText?.(link)
        showNotice('Møtelenka er kopiert. Lim den inn der gjesten skal få den.')
      } catch {
        showNotice('Kunne ikke kopiere. Prøv igjen.')
      }
    },
    leave,
    end: () => void end(),
  }
  return (
    <MeetingRoom
      title={meeting.room.title ?? ''}
      code={meeting.code}
      isHost={isHost}
      participants={participants}
      micEnabled={micOn}
      cameraEnabled={cameraOn}
      headerExtra={(
        <>
          {isHost && <OutgoingCallStatus code={meeting.code} />}
          <MeetingAudio room={room} />
        </>
      )}
      notice={notice}
      renderVideo={renderVideo}
      actions={actions}
    />
  )
}

/** In the room for as long as the component is drawn. */
function useMediaRoom({ join, ...media }: ActiveMeeting, events: MediaRoomEvents): MediaRoom {
  const me = useChat(state => state.me)
  const [room] = useState(() => {
    const { livekit_url: url, token } = join
    return createMediaRoom({ url, token, name: displayNameFromEmail(me), media })
  })
  const onData = useEffectEvent(events.onData)
  const onLeft = useEffectEvent(events.onLeft)
  const onGone = useEffectEvent(events.onGone)
  const onMediaError = useEffectEvent(events.onMediaError)
  useEffect(
    () =>
      room.join({
        onData: (...given) => onData(...given),
        onLeft: identity => onLeft(identity),
        onGone: how => onGone(how),
        onMediaError: device => onMediaError(device),
      }),
    [room],
  )
  return room
}

const NOTICE_MS = 4_000

function useNotice() {
  const [notice, setNotice] = useState('')
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const show = useCallback((text: string) => {
    clearTimeout(timer.current)
    setNotice(text)
    timer.current = setTimeout(() => setNotice(''), NOTICE_MS)
  }, [])
  return [notice, show] as const
}
