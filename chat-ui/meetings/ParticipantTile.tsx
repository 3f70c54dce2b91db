import { memo, type ReactNode } from 'react'
import type { PictureKind, RoomParticipant } from '../../chat-core/meetings/mediaRoom.ts'
import { Icon } from '../icons/index.ts'
import { classes, Text } from '../kit/index.ts'
import { renderProbe } from '../renderProbe.ts'
import { InitialsAvatar } from './InitialsAvatar.tsx'
import styles from './ParticipantTile.module.css'

export type RenderVideo = (
  participant: RoomParticipant,
  kind: PictureKind,
  look: { mirror: boolean; fit: 'cover' | 'contain' },
) => ReactNode

export type ParticipantTileProps = { participant: RoomParticipant; renderVideo: RenderVideo; compact?: boolean }

/** One person in the meeting. Draws again only when something about them changes. */
export const ParticipantTile = memo(function ParticipantTile({ participant, renderVideo, compact }: ParticipantTileProps) {
  renderProbe('ParticipantTile')
  const { cameraOn, isLocal, isSpeaking, micEnabled, name } = participant
  return (
    <section className={classes(styles.tile, compact && styles.compact)} aria-label={isLocal ? 'Du' : name}>
      <div className={styles.status}>
        {!micEnabled && <Icon name="mic-off" size={14} />}
        <Text lines={1}>{isLocal ? 'Du' : name}</Text>
      </div>
      <div className={classes(styles.picture, isSpeaking && styles.speaking)}>
        {cameraOn
          ? renderVideo(participant, 'camera', { mirror: isLocal, fit: 'cover' })
          : <InitialsAvatar name={name} size={compact ? 48 : 96} />}
      </div>
    </section>
  )
})
