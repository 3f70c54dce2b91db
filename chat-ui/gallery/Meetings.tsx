/*
 * Shows `MeetingRoom` with invented people in a situation picked by name. The situation comes from
 * `states`, but hands, pins and the open chat run through a real in-call store whose `publish`
 * sends nothing. The component subscribes to that store, so changes made from outside through
 * `window.inCall` are seen at once.
 */
import { useState } from 'react'
import { useStore } from 'zustand'
import { createInCall, type InCall } from '../../chat-core/meetings/inCall.ts'
import type { RoomParticipant } from '../../chat-core/meetings/mediaRoom.ts'
import { MeetingRoom, type MeetingRoomProps } from '../meetings/MeetingRoom.tsx'

declare global {
  interface Window {
    /** Lets a measurement speak for the others. */
    inCall?: InCall
  }
}

const names = [
  'Ingrid Aune', 'Jonas Berg', 'Silje Moen', 'Emil Haugen', 'Marte Lien', 'Tariq Hussain', 'Åse Ødegård', 'Piotr Nowak',
  'Kjell Bakke', 'Lina Dahl',
]

/**
 * By position, the first is the local person, the second speaks and the third is muted. `changes`
 * goes by position too and wins: `[{}, { sharingScreen: true }]` leaves the first alone and lets
 * the second share. There are never more people than names.
 */
const people = (count: number, changes: Partial<RoomParticipant>[] = []): RoomParticipant[] =>
  names.slice(0, count).map((name, index) => ({
    identity: `u:${index}`,
    name,
    isLocal: index === 0,
    isSpeaking: index === 1,
    micEnabled: index !== 2,
    cameraOn: false,
    sharingScreen: false,
    ...changes[index],
  }))

/**
 * `final` is false for a sentence that is still being spoken.
 */
const said = (id: string, speakerName: string, text: string, final = true) =>
  ({ id, speakerIdentity: speakerName, speakerName, text, final, at: 0 })

/**
 * Each entry is spread last onto the room and so replaces the defaults there. An unknown name
 * changes nothing and leaves a room without participants. In the lobby, the third guest has an
 * empty name on purpose.
 */
const states: Record<string, Partial<MeetingRoomProps>> = {
  alone: { participants: people(1) },
  three: { participants: people(3) },
  ten: { participants: people(10) },
  screen: { participants: people(5, [{}, { sharingScreen: true }]) },
  lobby: {
    participants: people(2),
    lobby: ['Kari Nordmann', 'Ola Hansen', ''].map((name, index) => ({ guest_id: String(index), display_name: name })),
    notice: 'Møtelenka er kopiert.',
  },
  captions: {
    participants: people(3),
    transcript: 'listening',
    captions: [
      said('1', 'Jonas Berg', 'Da er alle brettene ute av ovnen.'),
      said('2', 'Silje Moen', 'Fint! Hotellet vil ha førti ekstra rundstykker på lørdag, og de må være ferdige før klokka seks.'),
      said('3', 'Jonas Berg', 'Det går, hvis jeg', false),
    ],
  },
}

const nothing = () => {}

/** The meeting room without any media: `?meeting=three`, or another name of `states`. */
export function Meetings({ name }: { name: string }) {
  const [inCall] = useState(() => {
    // The identity must be the one `people` gives the first person and the room gets as
    // `localIdentity`.
    const me = { identity: 'u:0', name: names[0]! }
    const call = createInCall({ publish: async () => true, me: () => me, host: () => 'u:0', onAskedToMute: nothing })
    // Done before the first render, so the room opens with the hand already toggled.
    call.toggleHand()
    return (window.inCall = call)
  })
  const state = useStore(inCall)
  // Among the actions, `inCall` is spread after the empty ones, so its real functions win wherever
  // the names are the same.
  return (
    <div style={{ position: 'fixed', inset: 0 }}>
      <MeetingRoom
        title="Morgenmøte produksjon"
        code="morgen01"
        isHost
        participants={[]}
        localIdentity="u:0"
        state={state}
        captions={[]}
        transcript="off"
        lobby={[]}
        micEnabled
        cameraEnabled={false}
        notice=""
        renderVideo={({ name: who }, kind) => <span style={{ margin: 'auto' }}>{who}: {kind}</span>}
        actions={{
          toggleMic: nothing, toggleCamera: nothing, toggleScreenShare: nothing, leave: nothing, end: nothing,
          admitGuest: nothing, invite: nothing, copyInvite: nothing, shareInviteLink: nothing, toggleTranscript: nothing,
          copyTranscript: nothing, ...inCall,
        }}
        onPruneReactions={inCall.prune}
        onPanelChange={panel => inCall.setChatOpen(panel === 'chat')}
        onTogglePin={inCall.togglePin}
        {...states[name]}
      />
    </div>
  )
}
