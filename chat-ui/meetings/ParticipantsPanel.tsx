import type { RoomParticipant } from '../../chat-core/meetings/mediaRoom.ts'
import { Icon } from '../icons/index.ts'
import { classes, IconButton, PillButton, ScrollArea, Text } from '../kit/index.ts'
import { InitialsAvatar } from './InitialsAvatar.tsx'
import { Panel } from './Panel.tsx'
import styles from './people.module.css'

export type ParticipantsPanelProps = {
  participants: readonly RoomParticipant[]
  hands: readonly string[]
  pinned: string | null
  isHost: boolean
  onAskToMute: (identity: string) => void
  onPin: (identity: string) => void
  onClose: () => void
}

/** Who is there. Those who want to speak come first, in their order. */
export function ParticipantsPanel({
  participants, hands, pinned, isHost, onAskToMute, onPin, onClose,
}: ParticipantsPanelProps) {
  const raised = hands.flatMap(identity => participants.find(one => one.identity === identity) ?? [])
  const others = participants.filter(one => !raised.includes(one))
  const rowOf = (participant: RoomParticipant) => (
    <Row
      key={participant.identity}
      {...{ participant, onAskToMute, onPin }}
      handPosition={hands.indexOf(participant.identity) + 1}
      isPinned={participant.identity === pinned}
      canMute={isHost && !participant.isLocal}
    />
  )
  return (
    <Panel title={countText(participants.length)} closeLabel="Lukk deltakerlista" onClose={onClose}>
      <ScrollArea className={styles.list}>
        <ul>{raised.map(rowOf)}</ul>
        {raised.length > 0 && others.length > 0 && <hr className={styles.divider} />}
        <ul>{others.map(rowOf)}</ul>
      </ScrollArea>
    </Panel>
  )
}

export const countText = (people: number) => `${people} ${people === 1 ? 'deltaker' : 'deltakere'}`

function Row({ participant, handPosition, isPinned, canMute, onAskToMute, onPin }: {
  participant: RoomParticipant
  handPosition: number
  isPinned: boolean
  canMute: boolean
} & Pick<ParticipantsPanelProps, 'onAskToMute' | 'onPin'>) {
  const { identity, isLocal, micEnabled, name, sharingScreen } = participant
  return (
    <li className={styles.row}>
      <InitialsAvatar name={name} size={32} />
      <div className={styles.words}>
        <Text as="p" lines={1}>{name}{isLocal && ' (du)'}</Text>
        {handPosition > 0
          ? <Text as="p" size="meta" className={styles.hand}>Hånd oppe · nummer {handPosition}</Text>
          : sharingScreen && <Text as="p" size="meta" tone="muted">Deler skjerm</Text>}
        {micEnabled && canMute && (
          <PillButton
            small
            label="Be om å dempe"
            accessibilityLabel={`Be ${name} dempe seg`}
            onPress={() => onAskToMute(identity)}
          />
        )}
      </div>
      <span role="img" aria-label={micEnabled ? 'Mikrofon på' : 'Mikrofon av'}>
        <Icon name={micEnabled ? 'mic' : 'mic-off'} size={18} />
      </span>
      <IconButton
        className={classes(isPinned && styles.pinned)}
        icon={isPinned ? 'unpin' : 'pin'}
        label={`${isPinned ? 'Løsne' : 'Fest'} ${name}`}
        onPress={() => onPin(identity)}
      />
    </li>
  )
}
