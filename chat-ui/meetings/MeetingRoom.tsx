import type { ReactNode } from 'react'
import type { RoomParticipant } from '../../chat-core/meetings/mediaRoom.ts'
import { LiveText, PillButton, ScrollArea, Text, useWindowSize } from '../kit/index.ts'
import { chunkRows, gridOf, meetingWideMinWidth, mostTilesInView } from './layout.ts'
import { MeetingControlBar, type MeetingControlBarProps } from './MeetingControlBar.tsx'
import styles from './MeetingRoom.module.css'
import { MeetingTheme } from './MeetingTheme.tsx'
import { ParticipantTile, type RenderVideo } from './ParticipantTile.tsx'

export type RoomActions = MeetingControlBarProps['actions'] & { invite(): void }

export type MeetingRoomProps = {
  title: string
  code: string
  isHost: boolean
  /** Myself first. */
  participants: readonly RoomParticipant[]
  micEnabled: boolean
  cameraEnabled: boolean
  /** Stands under the header. */
  headerExtra?: ReactNode
  notice: string
  renderVideo: RenderVideo
  actions: RoomActions
}

/** The whole meeting, drawn from nothing but its inputs. */
export function MeetingRoom({
  title, code, isHost, participants, micEnabled, cameraEnabled, headerExtra, notice, renderVideo, actions,
}: MeetingRoomProps) {
  const isWide = useWindowSize().width >= meetingWideMinWidth
  return (
    <MeetingTheme>
      <header className={styles.header}>
        <div className={styles.titles}>
          <Text as="h1" size="sectionTitle" weight="600" lines={1}>{title || 'Møte'}</Text>
          <Text as="p" size="meta" tone="muted" lines={1}>
            {participants.length} {participants.length === 1 ? 'deltaker' : 'deltakere'} · kode {code}
          </Text>
        </div>
        <PillButton icon="invite" label="Inviter" onPress={actions.invite} />
      </header>
      {headerExtra}
      <div className={notice ? styles.notice : undefined}><LiveText text={notice} /></div>
      <main className={styles.stage}>
        <Tiles participants={participants} renderVideo={renderVideo} />
      </main>
      <MeetingControlBar {...{ micEnabled, cameraEnabled, isHost, actions }} compact={!isWide} />
    </MeetingTheme>
  )
}

function Tiles({ participants, renderVideo }: Pick<MeetingRoomProps, 'participants' | 'renderVideo'>) {
  const window = useWindowSize()
  const { columns, tileWidth, tileHeight } = gridOf(participants.length, window)
  const isCompact = window.width < meetingWideMinWidth
  const tileOf = (participant: RoomParticipant, compact: boolean) =>
    <ParticipantTile key={participant.identity} {...{ participant, renderVideo, compact }} />
  if (participants.length <= mostTilesInView) {
    return (
      <div className={styles.rows}>
        {chunkRows(participants, columns).map((row, index) => (
          <div key={index} className={styles.row}>{row.map(one => tileOf(one, isCompact))}</div>
        ))}
      </div>
    )
  }
  return (
    <ScrollArea className={styles.grid} label="Deltakere">
      {participants.map(one => (
        <div key={one.identity} className={styles.cell} style={{ width: tileWidth, height: tileHeight }}>
          {tileOf(one, true)}
        </div>
      ))}
    </ScrollArea>
  )
}
