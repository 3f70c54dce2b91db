import { useMemo } from 'react'
import { ScrollArea } from '../kit/index.ts'
import styles from './cards.module.css'

export type Alignment = 'left' | 'right' | 'center'

/** Scrolls sideways in its own box, however wide it is. */
export function DataTable({ titles, rows, align = [], label = 'Tabell' }: {
  titles: readonly string[]
  rows: readonly (readonly string[])[]
  align?: readonly Alignment[]
  label?: string
}) {
  const widths = useMemo(() => titles.map((title, column) => columnWidth(title, rows, column)), [titles, rows])
  const look = (column: number) => ({ textAlign: align[column] ?? 'left' })
  return (
    <ScrollArea horizontal className={styles.scroller}>
      <table aria-label={label} className={styles.table} style={{ width: widths.reduce((sum, width) => sum + width, 0) }}>
        <colgroup>{widths.map((width, column) => <col key={column} style={{ width }} />)}</colgroup>
        <thead>
          <tr>
            {titles.map((title, column) => (
              <th key={column} scope="col" style={look(column)}><div className={styles.heading}>{title}</div></th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((cells, row) => (
            <tr key={row}>
              {cells.map((text, column) => (
                <td key={column} style={look(column)}><div className={styles.cell}>{text}</div></td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </ScrollArea>
  )
}

/** Known before anything is drawn, by the longest of the first texts. */
function columnWidth(title: string, rows: readonly (readonly string[])[], column: number): number {
  const longest = Math.max(title.length, ...rows.slice(0, 40).map(cells => cells[column]?.length ?? 0))
  return Math.min(220, Math.max(64, longest * 8 + 16))
}
