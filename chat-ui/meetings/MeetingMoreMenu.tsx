/*
 * Draws the menu behind the button for more, at the point it is given. It keeps no state and
 * closes nothing on a choice: the presses go to onChoose, and the caller decides whether the menu
 * stays. The host gets two more ways to bring people in.
 */
import type { MeetingLayout } from '../../chat-core/meetings/signals.ts'
import { SectionLabel, Sheet, SheetItem, type Point } from '../kit/index.ts'

/**
 * 'requested' is the time between asking for captions and getting them, shown as 'Starter…'.
 */
export type TranscriptState = 'off' | 'requested' | 'listening'
/**
 * MeetingRoom handles 'layout', 'captions' and 'copy-link' by themselves and opens the others as
 * panels, so those must also be names in RoomPanel.
 */
export type MenuChoice = 'layout' | 'copy-link' | 'ring-in' | 'invite' | 'captions' | 'transcript'

/** What isn't needed all the time. Switches leave the menu open. */
export function MeetingMoreMenu({ at, isHost, layout, transcript, hasTranscript, onChoose, onClose }: {
  at: Point
  isHost: boolean
  layout: MeetingLayout
  transcript: TranscriptState
  /**
   * Whether there is a text to show. It is separate from transcript, since captions may remain
   * after listening has stopped.
   */
  hasTranscript: boolean
  onChoose: (choice: MenuChoice) => void
  onClose: () => void
}) {
  // The row shows the layout in use now, not the one a press leads to.
  const isGrid = layout === 'grid'
  return (
    <Sheet anchor={at} role="menu" accessibilityLabel="Mer i møtet" onClose={onClose}>
      <SheetItem
        icon={isGrid ? 'grid' : 'spotlight'}
        label="Visning"
        value={isGrid ? 'Rutenett' : 'Én stor'}
        onPress={() => onChoose('layout')}
      />
      <SectionLabel label="Del møtet" />
      <SheetItem icon="copy" label="Kopier møtelenka" onPress={() => onChoose('copy-link')} />
      {isHost && (
        <>
          <SheetItem
            icon="call"
            label="Ring inn en kollega"
            hint="Det ringer hos dem, og de kommer rett inn"
            showsHint
            onPress={() => onChoose('ring-in')}
          />
          <SheetItem
            icon="invite"
            label="Inviter med lenke"
            hint="En engangslenke som slipper gjesten rett inn"
            showsHint
            onPress={() => onChoose('invite')}
          />
        </>
      )}
      <SectionLabel label="Teksting" />
      <SheetItem
        icon="nuvra"
        label="Nuvra tekster samtalen"
        value={transcriptLabels[transcript]}
        onPress={() => onChoose('captions')}
      />
      {hasTranscript && <SheetItem icon="file" label="Vis teksten" onPress={() => onChoose('transcript')} />}
    </Sheet>
  )
}

/**
 * The Record type demands a label for each state, so a new TranscriptState won't compile without
 * one.
 */
const transcriptLabels: Record<TranscriptState, string> = { off: 'Av', requested: 'Starter…', listening: 'På' }
