/*
 * Draws a card that was typed into a message, with a switch between the drawn card and its source
 * text. CardView gets the card alone, so no handlers reach its action blocks. A card with a
 * presentation goes to ReportPresentation instead, without the switch or the note.
 */
import { useState } from 'react'
import type { Card } from '../../chat-core/cards/card.ts'
import { Row, TextButton } from '../kit/index.ts'
import styles from './CardDraft.module.css'
import { CardView } from './CardView.tsx'
import { CodeBlock } from './CodeBlock.tsx'
import { CardEyebrow, CardNote } from './pieces.tsx'
import { ReportPresentation } from './ReportPresentation.tsx'

/** A card that somebody has typed into a message. */
export function CardDraft({ code, card }: { code: string; card: Card }) {
  const [showsCode, setShowsCode] = useState(false)
  // Stands after `useState`, because hooks must run in the same order on each render.
  if (card.presentation) return <ReportPresentation report={card.presentation} />
  return (
    <div className={styles.draft}>
      <Row gap="lg" justify="space-between">
        <CardEyebrow text="Kortutkast" />
        <TextButton onPress={() => setShowsCode(!showsCode)}>
          {showsCode ? 'Vis kortet' : 'Vis koden'}
        </TextButton>
      </Row>
      {showsCode ? <CodeBlock code={code} language="zelto-card" /> : <CardView card={card} />}
      <CardNote text="Utkast fra en melding. Knapper tegnes ikke — bare plattformen kan sende et kort som handler." />
    </div>
  )
}
