/*
 * Draws the toolbar of a meeting from its props and keeps no state. A press calls an action or
 * opens something through a callback, and the button looks different once the caller passes new
 * props. ControlButton gives the buttons their shared shape: a round icon, an optional badge and a
 * label.
 */
import { Icon, type IconName } from '../icons/index.ts'
import { classes, Pressable, Text, type Point, type Press } from '../kit/index.ts'
import styles from './MeetingControlBar.module.css'

/**
 * The switches are plain values and the toggles take no argument, so the caller works out the next
 * state from what it holds itself.
 */
export type MeetingControlBarProps = {
  micEnabled: boolean
  cameraEnabled: boolean
  screenShareEnabled: boolean
  handRaised: boolean
  recording: boolean
  chatUnread: number
  /**
   * Shown as a badge from 2 upwards; being alone gives no number.
   */
  participantCount: number
  /**
   * Decides what the last button does: a host ends the meeting with it, others leave.
   */
  isHost: boolean
  compact: boolean
  actions: {
    toggleMic(): void
    toggleCamera(): void
    toggleScreenShare(): void
    toggleHand(): void
    leave(): void
    end(): void
  }
  onOpenChat: () => void
  onOpenParticipants: () => void
  /** Gets the place for the menu. */
  onOpenMore: (at: Point) => void
}

/**
 * The button for more passes on where it was pressed, less the size of a button. For the
 * microphone and the camera, '|| undefined' leaves data-each-press out while they are off, instead
 * of passing false on as a value.
 */
export function MeetingControlBar({
  micEnabled, cameraEnabled, screenShareEnabled, handRaised, recording, chatUnread, participantCount, isHost, compact,
  actions, onOpenChat, onOpenParticipants, onOpenMore,
}: MeetingControlBarProps) {
  return (
    <div className={classes(styles.bar, compact && styles.compact)} role="toolbar" aria-label="Møtet">
      {/* A quick second press may always mute or stop the camera, but switches neither on. */}
      <ControlButton
        icon={micEnabled ? 'mic' : 'mic-off'}
        label={micEnabled ? 'Demp' : 'Slå på'}
        look={micEnabled ? undefined : 'off'}
        data-each-press={micEnabled || undefined}
        onPress={actions.toggleMic}
      />
      <ControlButton
        icon={cameraEnabled ? 'video' : 'video-off'}
        label={cameraEnabled ? 'Kamera av' : 'Kamera på'}
        look={cameraEnabled ? undefined : 'off'}
        data-each-press={cameraEnabled || undefined}
        onPress={actions.toggleCamera}
      />
      <ControlButton
        icon="screen-share"
        label={screenShareEnabled ? 'Slutt å dele' : 'Del skjerm'}
        look={screenShareEnabled ? 'active' : undefined}
        onPress={actions.toggleScreenShare}
      />
      <ControlButton
        icon="hand"
        label={handRaised ? 'Ta ned hånda' : 'Rekk opp hånda'}
        look={handRaised ? 'raised' : undefined}
        onPress={actions.toggleHand}
      />
      <ControlButton icon="chats" label="Chat" badge={chatUnread} onPress={onOpenChat} />
      <ControlButton
        icon="person"
        label="Deltakere"
        badge={participantCount > 1 ? participantCount : 0}
        badgeTone="neutral"
        onPress={onOpenParticipants}
      />
      <ControlButton
        icon="more"
        label="Mer"
        look={recording ? 'danger' : undefined}
        aria-haspopup="menu"
        onPress={({ anchor }) => onOpenMore({ x: anchor.x - BUTTON_WIDTH, y: anchor.y - BUTTON_HEIGHT })}
      />
      <ControlButton
        icon="call"
        label={isHost ? 'Avslutt' : 'Forlat'}
        accessibilityLabel={isHost ? 'Avslutt møtet' : 'Forlat møtet'}
        look="leave"
        onPress={isHost ? actions.end : actions.leave}
      />
    </div>
  )
}

/** A menu stands above its button, not over it. */
const BUTTON_WIDTH = 68
/**
 * Together with the width this is taken from the anchor of the press. An anchor at x 500 and y 700
 * gives the menu the point 432, 612.
 */
const BUTTON_HEIGHT = 88

/**
 * What isn't named here, such as data-each-press and aria-haspopup, is spread onto Pressable last,
 * and would win over a prop of the same name set before it.
 */
function ControlButton({ icon, label, accessibilityLabel, look, badge = 0, badgeTone = 'brand', onPress, ...rest }: {
  icon: IconName
  label: string
  /**
   * Replaces the visible label for people who hear the page, where the short one says too little:
   * 'Avslutt' is read as 'Avslutt møtet'.
   */
  accessibilityLabel?: string
  /**
   * Each value is also looked up as a class name in the style module, so a new look needs a class
   * there.
   */
  look?: 'off' | 'active' | 'raised' | 'danger' | 'leave'
  /**
   * 0 draws no badge, 99 is written out, and 100 or more becomes '99+'.
   */
  badge?: number
  badgeTone?: 'brand' | 'neutral'
  'aria-haspopup'?: 'menu'
  'data-each-press'?: true
  onPress: (press: Press) => void
}) {
  return (
    <Pressable className={styles.control} aria-label={accessibilityLabel ?? label} onPress={onPress} {...rest}>
      <span className={classes(styles.circle, look && styles[look])}>
        <Icon name={icon} size={22} />
        {badge > 0 && <span className={classes(styles.badge, styles[badgeTone])}>{badge > 99 ? '99+' : badge}</span>}
      </span>
      <Text lines={2}>{label}</Text>
    </Pressable>
  )
}
