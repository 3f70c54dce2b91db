/*
 * Draws the participants of a meeting in one of three arrangements: one large picture with a strip
 * of the others, a few rows that fill the stage, or a scrolling grid. Sizes and focus come from
 * layout.ts and are worked out anew at each render, from the window, the participants and the call
 * state. Pressing a tile reports to the parent through `onTogglePin`; the only state held here is
 * how a shared screen is fitted.
 */
import { useState } from 'react'
import type { RoomParticipant } from '../../chat-core/meetings/mediaRoom.ts'
import type { InCallState } from '../../chat-core/meetings/signals.ts'
import { Icon } from '../icons/index.ts'
import { Pressable, ScrollArea, Text, useWindowSize } from '../kit/index.ts'
import { chunkRows, focusIdentity, gridOf, meetingWideMinWidth, mostTilesInView } from './layout.ts'
import { ParticipantTile, type RenderVideo } from './ParticipantTile.tsx'
import styles from './Stage.module.css'

export type StageProps = {
  participants: readonly RoomParticipant[]
  state: Pick<InCallState, 'hands' | 'layout' | 'pinned'>
  renderVideo: RenderVideo
  onTogglePin: (identity: string) => void
}

/** Everybody's pictures: all alike, or one of them large above the others. */
export function Stage({ participants, state, renderVideo, onTogglePin }: StageProps) {
  const window = useWindowSize()
  const isCompact = window.width < meetingWideMinWidth
  // Five people in a 1000 by 700 window get 3 columns, tiles (1000 - 24) / 3 = 325 wide and, being
  // landscape, 244 high. The tile size is used only by the scrolling grid.
  const { columns, tileWidth, tileHeight } = gridOf(participants.length, window)
  const sharer = participants.find(one => one.sharingScreen)
  // A pinned identity that is no longer among the participants finds nobody, and without a sharer
  // the stage then falls back to the even arrangement.
  const focus = participants.find(one => one.identity === focusIdentity(state, participants))
  // Whoever shares a screen is also seen beside it.
  const others = !sharer && focus ? participants.filter(one => one !== focus) : participants

  // `handPosition` counts from 1 in the order of `hands`; 0 means the participant isn't in that
  // list.
  const tileOf = (participant: RoomParticipant, compact: boolean) => (
    <ParticipantTile
      key={participant.identity}
      participant={participant}
      renderVideo={renderVideo}
      handPosition={state.hands.indexOf(participant.identity) + 1}
      pinned={participant.identity === state.pinned}
      compact={compact}
      onPress={onTogglePin}
    />
  )
  // A shared screen takes the large place even when somebody is pinned or the layout is 'grid'.
  // Without a sharer, this branch is reached only with a focus, which is why `focus!` holds.
  if (sharer || focus) {
    return (
      <>
        <div className={styles.stage}>
          {sharer ? <ScreenShareView participant={sharer} renderVideo={renderVideo} /> : tileOf(focus!, isCompact)}
        </div>
        {others.length > 0 && (
          <ScrollArea horizontal data-strip className={styles.strip}>
            {others.map(one => <div key={one.identity} className={styles.small}>{tileOf(one, true)}</div>)}
          </ScrollArea>
        )}
      </>
    )
  }
  // Four people at three columns make a row of three and a row of one.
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
    <ScrollArea className={styles.grid}>
      {participants.map(one => (
        <div key={one.identity} className={styles.cell} style={{ width: tileWidth, height: tileHeight }}>
          {tileOf(one, true)}
        </div>
      ))}
    </ScrollArea>
  )
}

/**
 * The choice of fit lives as long as this view does, so it starts at 'contain' again when sharing
 * stops and resumes.
 */
function ScreenShareView({ participant, renderVideo }: { participant: RoomParticipant; renderVideo: RenderVideo }) {
  const [fit, setFit] = useState<'contain' | 'cover'>('contain')
  // The button names what a press will do, not how the picture is fitted now.
  const isWhole = fit === 'contain'
  return (
    <div className={styles.screen}>
      <div className={styles.sharer}>
        <Icon name="screen-share" size={16} />
        <Text lines={1} className={styles.who}>{participant.name} deler skjerm</Text>
        <Pressable
          className={styles.fit}
          aria-label={isWhole ? 'Fyll skjermen' : 'Vis hele skjermen'}
          onPress={() => setFit(isWhole ? 'cover' : 'contain')}
        >
          {isWhole ? 'Fyll' : 'Hele'}
        </Pressable>
      </div>
      <div className={styles.picture}>{renderVideo(participant, 'screen', { mirror: false, fit })}</div>
    </div>
  )
}
