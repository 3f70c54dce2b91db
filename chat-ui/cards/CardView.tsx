/*
 * Turns a card's blocks into elements, one after the other. CardView picks the frame's colour and
 * the heading that the buttons are told about, then gives each block to CardBlockView, which
 * chooses the piece that draws it. A card with a presentation skips all this and is drawn by
 * ReportPresentation.
 */
import type { ReactNode } from 'react'
import type { Card, CardBlock } from '../../chat-core/cards/card.ts'
import { Text } from '../kit/index.ts'
import { CardActions, type CardHandlers } from './CardActions.tsx'
import { CardChart } from './CardChart.tsx'
import styles from './CardView.module.css'
import { CodeBlock } from './CodeBlock.tsx'
import { CardBadge, CardBullets, CardEyebrow, CardFacts, CardNote, CardTable } from './pieces.tsx'
import { ReportPresentation } from './ReportPresentation.tsx'
import { toneColor, toneInk, valueInk } from './tones.ts'

export type CardViewProps = CardHandlers & {
  /** Comes from `sanitizeCard`, or keeps to its limits. */
  card: Card
  /** Stands between what the card tells and its buttons. */
  children?: ReactNode
}

export function CardView({ card, children, ...handlers }: CardViewProps) {
  // Neither `children` nor the handlers are used for a presentation.
  if (card.presentation) return <ReportPresentation report={card.presentation} />
  // The first heading's title goes along as `about`, and is undefined in a card without headings.
  // The handlers are spread after it, so an `about` among them would win.
  const heading = card.blocks.find(block => block.type === 'heading')
  const draw = (blocks: readonly CardBlock[]) =>
    blocks.map((block, index) => <CardBlockView key={index} block={block} about={heading?.title} {...handlers} />)
  // Used only when there are children: text, actions, note is then drawn as text, note, children,
  // actions. Without children the blocks keep their own order.
  const isButtons = ({ type }: CardBlock) => type === 'actions'
  return (
    <div className={styles.card} style={{ borderLeftColor: cardAccentColor(card) }}>
      {children ? (
        <>
          {draw(card.blocks.filter(block => !isButtons(block)))}
          {children}
          {draw(card.blocks.filter(isButtons))}
        </>
      ) : draw(card.blocks)}
    </div>
  )
}

/**
 * Takes the first heading that has a tone, which need not be the first heading. With none, the
 * border gets the plain line colour.
 */
function cardAccentColor({ blocks }: Card): string {
  const toned = blocks.find(block => block.type === 'heading' && block.tone)
  // The type is tested again for TypeScript, since the combined test in `find` doesn't narrow what
  // it returns.
  return toned?.type === 'heading' ? toneColor(toned.tone) : 'var(--line)'
}

/**
 * Only `actions` blocks get the handlers and `about`; the others need nothing but their own data.
 */
export function CardBlockView({ block, ...handlers }: { block: CardBlock } & CardHandlers) {
  switch (block.type) {
    case 'heading':
      return <CardHeading {...block} />
    case 'text':
      return <p className={styles.text} style={{ color: valueInk(block.tone) }}>{block.text}</p>
    case 'note':
      return <CardNote text={block.text} tone={block.tone} />
    case 'facts':
      return <CardFacts items={block.items} layout={block.layout} />
    case 'bullets':
      return <CardBullets items={block.items} collapse={block.collapse} />
    case 'code':
      return <CodeBlock code={block.code} language={block.language} caption={block.caption} />
    case 'chart':
      return <CardChart {...block} />
    case 'table':
      return <CardTable {...block} />
    case 'divider':
      return <hr className={styles.divider} />
    case 'actions':
      return <CardActions items={block.items} {...handlers} />
  }
}

/**
 * With a badge but no eyebrow, an empty span keeps the first place in the row, so the badge is
 * still its second child. A badge without a tone of its own takes the heading's.
 */
function CardHeading({
  title, eyebrow, subtitle, badge, badgeTone, meta, tone,
}: Omit<Extract<CardBlock, { type: 'heading' }>, 'type'>) {
  return (
    <header>
      {(eyebrow || badge) && (
        <div className={styles.top}>
          {eyebrow ? <CardEyebrow text={eyebrow} color={toneInk(tone)} /> : <span />}
          {badge && <CardBadge text={badge} tone={badgeTone ?? tone} />}
        </div>
      )}
      <h3 className={styles.title}>{title}</h3>
      {subtitle && <Text as="p" size="secondary" tone="muted">{subtitle}</Text>}
      {meta && <p className={styles.meta}>{meta}</p>}
    </header>
  )
}
