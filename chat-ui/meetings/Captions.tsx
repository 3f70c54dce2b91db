/*
 * Shows the captions of a meeting in two ways: the newest few laid over the pictures, and the
 * whole list in a side panel with a button to copy it. Both draw from the same list and mark lines
 * that are not yet final with the open style.
 */
import type { Captions } from '../../chat-core/meetings/captions.ts'
import { transcriptText } from '../../chat-core/meetings/captions.ts'
import { classes, PillButton, Text } from '../kit/index.ts'
import { FollowingList, Panel } from './Panel.tsx'
import styles from './Captions.module.css'

/** The last lines that were said, over the pictures. Nobody who hears the meeting wants them read out too. */
export function CaptionOverlay({ captions, lines }: { captions: Captions; lines: number }) {
  // The newest comes first in the markup: of five captions with lines set to 2, the fifth is drawn
  // and then the fourth. Lines must be at least 1, as slice(-0) takes the whole list.
  if (captions.length === 0) return null
  return (
    <div className={styles.lines} aria-hidden>
      {captions.slice(-lines).toReversed().map(({ id, speakerName, text, final }) => (
        <div key={id} className={styles.row}>
          <p className={classes(styles.line, !final && styles.open)}>
            <span className={styles.speaker}>{speakerName}: </span>{text}
          </p>
        </div>
      ))}
    </div>
  )
}

/** All that was said since the person came. */
export function TranscriptPanel({ captions, isListening, onCopy, onClose }: {
  captions: Captions
  isListening: boolean
  onCopy: (text: string) => void
  onClose: () => void
}) {
  // One string serves three ends: while it is empty there is no copy button, it is what gets
  // copied, and its length is the count given to the list.
  const text = transcriptText(captions)
  return (
    <Panel
      title="Teksting"
      closeLabel="Lukk tekstingen"
      onClose={onClose}
      action={text && (
        <PillButton icon="copy" label="Kopier" accessibilityLabel="Kopier teksten" onPress={() => onCopy(text)} />
      )}
      footer="Teksten skrives til møtereferatet og blir liggende der etter møtet."
    >
      <FollowingList
        count={text.length}
        empty={isListening
          ? 'Nuvra er i rommet og venter på at noen sier noe.'
          : 'Ingen tekster samtalen. Slå på «Nuvra tekster samtalen» i Mer-menyen.'}
      >
        {captions.map(({ id, speakerName, text: said, final }) => (
          <div key={id} className={classes(styles.said, !final && styles.open)}>
            <Text as="p" size="meta" tone="muted">{speakerName}</Text>
            <p>{said}</p>
          </div>
        ))}
      </FollowingList>
    </Panel>
  )
}
