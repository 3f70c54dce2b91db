/** Some rows of a list, from the one that was asked for. `hasMore`: others follow. */
export type Page<Row> = { rows: readonly Row[]; hasMore: boolean }

type List<Row> = {
  idOf(row: Row): string
  /** How many rows come at once. */
  size: number
  /** Fetches the rows from this place on. It may throw to end the reading. */
  ask(offset: number): Promise<Page<Row>>
}

/**
 * Reads on in a list while its rows come and go on the server: they are read, archived, or new ones push the others down.
 * Answers what stands there from the last known row on, or from a few before it, so that none is left out.
 */
export async function readOn<Row>(listed: readonly Row[], { idOf, size, ask }: List<Row>): Promise<Page<Row>> {
  const known = new Set(listed.map(idOf))
  const isKnown = (row: Row | undefined) => row !== undefined && known.has(idOf(row))
  const start = Math.max(0, listed.length - 1)
  let { rows, hasMore } = await ask(start)

  // Listed rows have gone from there, and those that moved up are missing.
  for (let from = start; from > 0 && !isKnown(rows[0]);) {
    from = Math.max(0, from - size + 1)
    rows = joined((await ask(from)).rows, rows, idOf)
  }
  // So many new ones came in above that this page holds nothing else.
  for (let from = start, left = listed.length / size; left > 0 && hasMore && rows.every(isKnown); left -= 1) {
    from += size - 1
    const next = await ask(from)
    rows = joined(rows, next.rows, idOf)
    hasMore = next.hasMore
  }
  return { rows, hasMore }
}

function joined<Row>(above: readonly Row[], below: readonly Row[], idOf: (row: Row) => string): readonly Row[] {
  const ids = new Set(above.map(idOf))
  return [...above, ...below.filter(row => !ids.has(idOf(row)))]
}
