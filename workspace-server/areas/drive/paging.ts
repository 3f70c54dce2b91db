import type { Call, Core } from '../../core/core.ts'
import { refusal } from './access.ts'

/** Where a page ended: in which list, and at which row of it. */
export type Mark = { list: string; key: string | number; id: string }

/** `order` names the list and how it is sorted; a mark from another order leads nowhere. */
export function readCursor(c: Call, order: string): Mark | null {
  const cursor = c.req.query('cursor')
  if (!cursor) return null
  try {
    const [its, list, key, id] = JSON.parse(Buffer.from(cursor, 'base64url').toString()) as [string, string, string, string]
    if (its === order) return { list, key, id }
  } catch {
    // Nothing that this server has written.
  }
  throw refusal(400, 'Listen er sortert på nytt. Hent den fra begynnelsen.')
}

export function writeCursor(order: string, { list, key, id }: Mark): string {
  return Buffer.from(JSON.stringify([order, list, key, id])).toString('base64url')
}

export type Order = { by: string; descending: boolean }

/** Which rows of a table (or of a query in brackets), told to SQL. */
export type Wanted = { from?: string; where: string; values: (string | number)[] }

/** Rows behind the mark, at most `limit`. Where the order has an index, no more rows than that are read. */
export function rowsAfter<Row>(
  { db }: Core,
  { from, where, values }: Wanted & { from: string },
  { by, descending }: Order,
  mark: Mark | null,
  limit: number,
): Row[] {
  const direction = descending ? 'DESC' : 'ASC'
  return db.all<Row>(
    `SELECT t.* FROM ${from} t WHERE ${where} ${mark ? `AND (t.${by}, t.id) ${descending ? '<' : '>'} (?, ?)` : ''}
     ORDER BY t.${by} ${direction}, t.id ${direction} LIMIT ?`,
    ...values,
    ...(mark ? [mark.key, mark.id] : []),
    limit,
  )
}
