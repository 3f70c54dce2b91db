/*
 * Takes somebody with a seat through one meeting: connects to the media room, draws the people and
 * the controls, and answers with a goodbye once the room is left. The picture is rebuilt from the
 * room's present state at every change that is listened for, so no event needs handling of its
 * own. The goodbye also tells the caller whether the same seat can be tried again.
 */
import {
  ConnectionError,
  ConnectionErrorReason,
  DisconnectReason,
  Room,
  RoomEvent,
  Track,
  type Participant,
  type TrackPublication,
} from 'livekit-client'
import { button, element, show } from './elements.ts'

export type Seat = { token: string; livekit_url: string }

/** How a meeting was left; without a seat nobody comes back. */
type Goodbye = { text: string; seatIsGone: boolean }

const GOODBYES: Partial<Record<DisconnectReason, Goodbye>> = {
  [DisconnectReason.CLIENT_INITIATED]: { text: 'Du har forlatt møtet.', seatIsGone: false },
  [DisconnectReason.PARTICIPANT_REMOVED]: { text: 'Verten tok deg ut av møtet.', seatIsGone: true },
  [DisconnectReason.ROOM_DELETED]: { text: 'Møtet er avsluttet.', seatIsGone: true },
}
/**
 * Stands for every reason that `GOODBYES` doesn't list, and for a disconnect that comes without
 * one.
 */
const BROKEN: Goodbye = { text: 'Forbindelsen til møtet falt.', seatIsGone: false }

/** Goes into the media room, shows it, and answers when it is left. */
export async function joinMeeting({ token, livekit_url }: Seat, media: { camera: boolean }): Promise<Goodbye> {
  const room = new Room({ singlePeerConnection: false, adaptiveStream: true, dynacast: true })
  // Set up before connecting, so that no disconnect slips by between the connection and the wait
  // at the end.
  const left = new Promise<Goodbye>(resolve => {
    room.on(RoomEvent.Disconnected, reason => resolve(GOODBYES[reason ?? DisconnectReason.UNKNOWN_REASON] ?? BROKEN))
  })
  try {
    await room.connect(livekit_url, token)
  } catch (error) {
    // Only a refusal costs the seat. Any other failure to connect counts as a broken line, after
    // which the same seat may be tried again.
    const refused = error instanceof ConnectionError && error.reason === ConnectionErrorReason.NotAllowed
    return refused ? { text: 'Møtet er avsluttet.', seatIsGone: true } : BROKEN
  }
  // Drawn before the microphone and camera are asked for: the others are seen, and one can leave,
  // while the browser still waits for permission.
  const stop = draw(room)
  // Whoever has no camera or microphone is there all the same.
  await room.localParticipant.setMicrophoneEnabled(true).catch(console.warn)
  if (media.camera) await room.localParticipant.setCameraEnabled(true).catch(console.warn)
  // `finally` hands the goodbye on unchanged and takes the handlers off the room first.
  return left.finally(stop)
}

/** Draws everybody's pictures, and goes on doing so. */
function draw(room: Room): () => void {
  const me = room.localParticipant
  const tiles = element('div', { className: 'tiles' })
  const sounds = element('div')
  // The press changes only the device. The label follows in `redraw` when the room reports the
  // change, so a refused device leaves the label as it was.
  const microphone = button('', '', () => void me.setMicrophoneEnabled(!me.isMicrophoneEnabled).catch(console.warn))
  const camera = button('', '', () => void me.setCameraEnabled(!me.isCameraEnabled).catch(console.warn))
  const screen = button('', '', () => void me.setScreenShareEnabled(!me.isScreenShareEnabled).catch(console.warn))
  const leave = button('Forlat', 'leave', () => void room.disconnect())
  const bar = element('div', { className: 'bar' }, microphone, camera, screen, leave)
  show(element('div', { className: 'meeting' }, tiles, sounds, bar))

  const redraw = () => {
    microphone.textContent = me.isMicrophoneEnabled ? 'Mikrofon på' : 'Mikrofon av'
    camera.textContent = me.isCameraEnabled ? 'Kamera på' : 'Kamera av'
    screen.textContent = me.isScreenShareEnabled ? 'Slutt å dele' : 'Del skjerm'
    // Agents in the room get neither a tile nor a sound.
    const people: Participant[] = [me, ...room.remoteParticipants.values()].filter(person => !person.isAgent)
    tiles.replaceChildren(...people.flatMap(tilesOf))
    // Our own sound is left out, or people would hear themselves.
    const heard = people.filter(person => person !== me).flatMap(person => [...person.audioTrackPublications.values()])
    sounds.replaceChildren(...heard.flatMap(surfaceOf))
  }
  // Whoever was there already when we connected is shown by this first call; the handlers come
  // only after it.
  redraw()
  const changes = [
    RoomEvent.ParticipantConnected,
    RoomEvent.ParticipantDisconnected,
    RoomEvent.TrackSubscribed,
    RoomEvent.TrackUnsubscribed,
    RoomEvent.TrackMuted,
    RoomEvent.TrackUnmuted,
    RoomEvent.LocalTrackPublished,
    RoomEvent.LocalTrackUnpublished,
  ] as const
  for (const change of changes) room.on(change, redraw)
  return () => {
    // `off` needs the very function that was given to `on`, which is why `redraw` is one constant.
    for (const change of changes) room.off(change, redraw)
  }
}

/** One for the person, and one for a screen that they share. */
function tilesOf(person: Participant): HTMLElement[] {
  const name = person.name || 'Gjest'
  const tile = (source: Track.Source, caption: string) => {
    // Empty without a picture, and then the tile holds only its caption.
    const picture = surfaceOf(person.getTrackPublication(source))
    return element('figure', { className: 'tile' }, ...picture, element('figcaption', { text: caption }))
  }
  const shares = person.getTrackPublication(Track.Source.ScreenShare)
  return [
    tile(Track.Source.Camera, name),
    ...(shares ? [tile(Track.Source.ScreenShare, `${name} deler skjerm`)] : []),
  ]
}

/** Where a track is seen or heard. It stays the same element, so that nothing stops when the page is drawn again. */
function surfaceOf(publication: TrackPublication | undefined): HTMLElement[] {
  // A publication can be known before its track has arrived, so both are checked.
  if (!publication?.track || publication.isMuted) return []
  return [publication.track.attachedElements[0] ?? publication.track.attach()]
}
