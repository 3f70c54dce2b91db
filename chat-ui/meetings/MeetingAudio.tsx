/*
 * Gives each audio track in the room's store an audio element of its own. While the store says
 * that sound can't play, and there is at least one audio track, it also shows an alert with a
 * button that calls room.startAudio.
 */
import type { Track } from 'livekit-client'
import { useEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import type { MediaRoom } from '../../chat-core/meetings/mediaRoom.ts'
import { PillButton, Text } from '../kit/index.ts'
import styles from './MeetingAudio.module.css'

/** Plays what the others say. Where the engine waits for a press before it plays sound, it asks for one. */
export function MeetingAudio({ room }: { room: MediaRoom }) {
  const tracks = useStore(room, state => state.tracks)
  const canPlay = useStore(room, state => state.canPlayAudio)
  // Holds how the latest press went. 'running' disables the button so that attempts don't overlap,
  // and 'failed' changes the text but leaves the button usable for another try.
  const [attempt, setAttempt] = useState<'none' | 'running' | 'failed'>('none')
  const sounds = Object.entries(tracks).filter(([, track]) => track.kind === 'audio')

  async function start() {
    setAttempt('running')
    try {
      await room.startAudio()
      // This clears the attempt and nothing more. The notice itself goes away when canPlayAudio
      // turns true in the store.
      setAttempt('none')
    } catch {
      setAttempt('failed')
    }
  }
  return (
    <>
      {sounds.map(([key, track]) => <Sound key={key} track={track} />)}
      {sounds.length > 0 && !canPlay && (
        <div className={styles.paused}>
          <Text role="alert" className={styles.text}>
            {attempt === 'failed'
              ? 'Lyden kunne ikke startes. Prøv igjen.'
              : 'Lyden er satt på pause. Aktiver lyd for å høre møtet.'}
          </Text>
          <PillButton
            icon="speaker"
            label={attempt === 'running' ? 'Starter lyd…' : 'Aktiver lyd'}
            disabled={attempt === 'running'}
            onPress={() => void start()}
          />
        </div>
      )}
    </>
  )
}

function Sound({ track }: { track: Track }) {
  const audio = useRef<HTMLAudioElement>(null)
  useEffect(() => {
    const element = audio.current
    if (!element) return
    track.attach(element)
    // Detaches the same element that was attached, so a replaced track lets go of it before the
    // next one is attached.
    return () => void track.detach(element)
  }, [track])
  return <audio ref={audio} autoPlay />
}
