import Libsql from 'libsql'

type Value = string | number | boolean | Uint8Array | null | undefined

/** A thin layer over `libsql`, whose binding ends the whole process on a boolean and trips over a lone null. */
export type Database = {
  /** Nothing was in it when it was opened. */
  isNew: boolean
  all<Row>(sql: string, ...values: Value[]): Row[]
  get<Row>(sql: string, ...values: Value[]): Row | undefined
  /** Answers how many rows changed. */
  run(sql: string, ...values: Value[]): number
  /** Runs several statements; only for text of our own. */
  define(sql: string): void
  /** All or nothing. An inner transaction joins the outer one. */
  transaction<T>(work: () => T): T
  /** Runs once what is being written is stored; at once outside a transaction. */
  afterCommit(work: () => void): void
  close(): void
}

export function openDatabase(file: string | null): Database {
  const db = new Libsql(file ?? ':memory:')
  if (file) db.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL')
  const statements = new Map<string, ReturnType<typeof db.prepare>>()
  let depth = 0
  let waiting: (() => void)[] = []

  const prepared = (sql: string) => {
    let statement = statements.get(sql)
    if (!statement) statements.set(sql, (statement = db.prepare(sql)))
    return statement
  }
  const all = (sql: string, values: Value[]) => prepared(sql).all(values.map(plain))

  return {
    isNew: all('SELECT 1 FROM sqlite_master LIMIT 1', []).length === 0,
    all: <Row>(sql: string, ...values: Value[]) => all(sql, values) as Row[],
    get: <Row>(sql: string, ...values: Value[]) => all(sql, values)[0] as Row | undefined,
    run: (sql, ...values) => prepared(sql).run(values.map(plain)).changes,
    define: sql => void db.exec(sql),
    transaction(work) {
      if (depth > 0) return work()
      db.exec('BEGIN IMMEDIATE')
      depth += 1
      let result
      try {
        result = work()
        db.exec('COMMIT')
      } catch (error) {
        db.exec('ROLLBACK')
        waiting = []
        throw error
      } finally {
        depth -= 1
      }
      const ready = waiting
      waiting = []
      for (const next of ready) next()
      return result
    },
    afterCommit(work) {
      if (depth > 0) waiting.push(work)
      else work()
    },
    close: () => void db.close(),
  }
}

function plain(value: Value): string | number | Uint8Array | null {
  if (typeof value === 'boolean') return value ? 1 : 0
  return value ?? null
}
