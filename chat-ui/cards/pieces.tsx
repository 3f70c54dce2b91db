/** The small pieces that cards are made of. They draw nothing when they have nothing to say. */
import { useState, type CSSProperties } from 'react'
import type { CardTone, FactItem, TableCell, TableColumn } from '../../chat-core/cards/card.ts'
import { classes, TextButton } from '../kit/index.ts'
import styles from './pieces.module.css'
import { toneColor, toneInk, valueInk } from './tones.ts'

export function CardEyebrow({ text, color }: { text: string; color?: string }) {
  return <div className={styles.eyebrow} style={{ color }}>{text}</div>
}

export function CardBadge({ text, tone }: { text: string; tone?: CardTone }) {
  return <span className={styles.badge} style={{ color: toneInk(tone) }}>{text}</span>
}

export function CardNote({ text, tone }: { text: string; tone?: CardTone }) {
  return <p className={styles.note} style={{ borderColor: toneColor(tone) }}>{text}</p>
}

export type CardFactsProps = { items: readonly FactItem[]; layout?: 'grid' | 'row' }

export function CardFacts({ items, layout = 'grid' }: CardFactsProps) {
  return <Facts items={items} className={layout === 'row' ? styles.tiles : styles.grid} />
}

export function CardFactTiles({ items }: { items: readonly FactItem[] }) {
  return <Facts items={items} className={styles.tiles} />
}

function Facts({ items, className }: { items: readonly FactItem[]; className?: string }) {
  return items.length > 0 && (
    <dl className={className}>
      {items.map(({ label, value, hint, tone }, index) => (
        <div key={index} className={styles.fact}>
          <dt className={styles.label}>{label}</dt>
          <dd className={styles.value} style={{ color: valueInk(tone) }}>{value}</dd>
          {hint && <dd className={styles.hint}>{hint}</dd>}
        </div>
      ))}
    </dl>
  )
}

/** `collapse`: so many show until somebody asks for all. */
export function CardBullets({ items, collapse }: { items: readonly string[]; collapse?: number }) {
  const [isExpanded, setIsExpanded] = useState(false)
  const isLong = collapse !== undefined && items.length > collapse
  return items.length > 0 && (
    <div>
      <ul className={styles.bullets}>
        {items.slice(0, isLong && !isExpanded ? collapse : undefined).map((text, index) => <li key={index}>{text}</li>)}
      </ul>
      {isLong && (
        <ExpandButton isExpanded={isExpanded} count={items.length} what="punkter" onPress={() => setIsExpanded(!isExpanded)} />
      )}
    </div>
  )
}

type ExpandButtonProps = { isExpanded: boolean; count: number; what: string; onPress: () => void }

export function ExpandButton({ isExpanded, count, what, onPress }: ExpandButtonProps) {
  return (
    <TextButton
      aria-expanded={isExpanded}
      aria-label={isExpanded ? `Vis færre ${what}` : undefined}
      onPress={onPress}
    >
      {isExpanded ? 'Vis færre' : `Vis alle ${count} ${what}`}
    </TextButton>
  )
}

export type CardTableProps = {
  columns: readonly TableColumn[]
  rows: readonly (readonly TableCell[])[]
  caption?: string
  /** Every column gets the same room, the first one twice that. */
  isEven?: boolean
}

export function CardTable({ columns, rows, caption, isEven }: CardTableProps) {
  const side = (index: number) => columns[index]?.align === 'end' && styles.end
  return columns.length > 0 && rows.length > 0 && (
    <table
      className={classes(styles.table, isEven && styles.even)}
      style={{ '--others': columns.length - 1 } as CSSProperties}
    >
      {caption && <caption className={styles.caption}>{caption}</caption>}
      <thead>
        <tr>
          {columns.map(({ label }, index) => (
            <th key={index} scope="col" className={classes(styles.column, side(index))}>{label}</th>
          ))}
        </tr>
      </thead>
      <tbody>
        {rows.map((cells, row) => (
          <tr key={row}>
            {cells.map(({ text, tone }, index) => (
              <td
                key={index}
                className={classes(styles.cell, side(index), tone && styles.toned)}
                style={{ color: tone && toneInk(tone) }}
                title={text}
              >
                {text}
              </td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  )
}
