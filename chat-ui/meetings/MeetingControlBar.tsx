import { Icon, type IconName } from '../icons/index.ts'
import { classes, Pressable, Text } from '../kit/index.ts'
import styles from './MeetingControlBar.module.css'

export type MeetingControlBarProps = {
  micEnabled: boolean
  cameraEnabled: boolean
  isHost: boolean
  compact: boolean
  actions: { toggleMic(): void; toggleCamera(): void; leave(): void; end(): void }
}

export function MeetingControlBar({ micEnabled, cameraEnabled, isHost, compact, actions }: MeetingControlBarProps) {
  return (
    <div className={classes(styles.bar, compact && styles.compact)} role="toolbar" aria-label="Møtet">
      <ControlButton
        icon={micEnabled ? 'mic' : 'mic-off'}
        label={micEnabled ? 'Demp' : 'Slå på'}
        off={!micEnabled}
        onPress={actions.toggleMic}
      />
      <ControlButton
        icon={cameraEnabled ? 'video' : 'video-off'}
        label={cameraEnabled ? 'Kamera av' : 'Kamera på'}
        off={!cameraEnabled}
        onPress={actions.toggleCamera}
      />
      <ControlButton
        icon="call"
        label={isHost ? 'Avslutt' : 'Forlat'}
        accessibilityLabel={isHost ? 'Avslutt møtet' : 'Forlat møtet'}
        danger
        onPress={isHost ? actions.end : actions.leave}
      />
    </div>
  )
}

function ControlButton({ icon, label, accessibilityLabel, off, danger, onPress }: {
  icon: IconName
  label: string
  accessibilityLabel?: string
  off?: boolean
  danger?: boolean
  onPress: () => void
}) {
  return (
    <Pressable className={styles.control} aria-label={accessibilityLabel} onPress={onPress}>
      <span className={classes(styles.circle, off && styles.off, danger && styles.danger)}>
        <Icon name={icon} size={22} />
      </span>
      <Text lines={1}>{label}</Text>
    </Pressable>
  )
}
