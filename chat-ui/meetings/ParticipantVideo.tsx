import { useEffect, useRef } from 'react'
import { useStore } from 'zustand'
import { trackKey, type MediaRoom, type PictureKind } from '../../chat-core/meetings/mediaRoom.ts'
import { classes } from '../kit/index.ts'
import styles from './ParticipantVideo.module.css'

/** Somebody's camera or screen, as large as the box around it. */
export function ParticipantVideo({ room, identity, kind, mirror, fit }: {
  room: MediaRoom
  identity: string
  kind: PictureKind
  mirror: boolean
  fit: 'cover' | 'contain'
}) {
  const track = useStore(room, state => state.tracks[trackKey(identity, kind)])
  const video = useRef<HTMLVideoElement>(null)
  useEffect(() => {
    const element = video.current
    if (!track || !element) return
    // Servers only send pictures that are attached to an element which can be seen.
    track.attach(element)
    return () => void track.detach(element)
  }, [track])
  return (
    <video
      ref={video}
      className={classes(styles.video, styles[fit], mirror && styles.mirror)}
      autoPlay
      muted
      playsInline
      disablePictureInPicture
    />
  )
}
