import { memo, type ReactNode } from 'react'
import type { PictureKind, RoomParticipant } from '../../chat-core/meetings/mediaRoom.ts'
import { Icon } from '../icons/index.ts'
import { classes, Pressable, Text } from '../kit/index.ts'
import { renderProbe } from '../renderProbe.ts'
import { InitialsAvatar } from './InitialsAvatar.tsx'
import styles from './ParticipantTile.module.css'

export type RenderVideo = (
  participant: RoomParticipant,
  kind: PictureKind,
  look: { mirror: boolean; fit: 'cover' | 'contain' },
) => ReactNode

export type ParticipantTileProps = {
  participant: RoomParticipant
  renderVideo: RenderVideo
  /** The place in the queue of raised hands; 0 while the hand is down. */
  handPosition: number
  pinned: boolean
  compact: boolean
  onPress: (identity: string) => void
}

/** One person in the meeting. Draws again only when something about them changes. */
export const ParticipantTile = memo(function ParticipantTile({
  participant, renderVideo, handPosition, pinned, compact, onPress,
}: ParticipantTileProps) {
  renderProbe('ParticipantTile')
  const { cameraOn, identity, isLocal, isSpeaking, micEnabled, name } = participant
  const label = isLocal ? 'Du' : name
  const spoken = [label, handPosition > 0 && `hånd oppe, nummer ${handPosition}`, pinned && 'festet']
  return (
    <Pressable
      className={classes(styles.tile, compact && styles.compact)}
      aria-label={spoken.filter(Boolean).join(', ')}
      onPress={() => onPress(identity)}
    >
      <span className={styles.status}>
        {!micEnabled && <Icon name="mic-off" size={14} />}
        {handPosition > 0 && <span aria-hidden className={styles.hand}><Icon name="hand" size={14} />{handPosition}</span>}
        {pinned && <Icon name="pin" size={14} />}
        <Text lines={1}>{label}</Text>
      </span>
      <span className={classes(styles.picture, isSpeaking && styles.speaking)}>
        {cameraOn
          ? renderVideo(participant, 'camera', { mirror: isLocal, fit: 'cover' })
          : <InitialsAvatar name={name} size={compact ? 48 : 96} />}
      </span>
    </Pressable>
  )
})
