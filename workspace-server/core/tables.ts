/** Brings the tables of a workspace that exists already to what the areas describe today. */
import { openDatabase, type Database } from './database.ts'

type Column = { name: string; type: string; notnull: number; dflt_value: string | null; pk: number }

/** Makes the tables that are missing. Older ones keep their rows and get the columns that have come since. */
export function defineTables(db: Database, sql: string) {
  for (const [table, wanted] of olderTables(db, sql)) {
    const names = columnsOf(db, table).map(column => column.name)
    for (const { name, type, notnull, dflt_value } of wanted.filter(column => !names.includes(column.name))) {
      const rest = `${notnull ? ' NOT NULL' : ''}${dflt_value === null ? '' : ` DEFAULT ${dflt_value}`}`
      db.define(`ALTER TABLE ${table} ADD COLUMN ${name} ${type}${rest}`)
    }
  }
  db.define(sql)
}

/** Whether one of these tables is there with other columns. */
export function isOutdated(db: Database, sql: string): boolean {
  return olderTables(db, sql).some(([table, wanted]) => JSON.stringify(columnsOf(db, table)) !== JSON.stringify(wanted))
}

export function dropTables(db: Database, sql: string) {
  for (const [table] of olderTables(db, sql)) db.define(`DROP TABLE ${table}`)
}

/** Those of these tables that the database had when it was opened, with the columns that `sql` gives them. */
function olderTables(db: Database, sql: string): [table: string, wanted: Column[]][] {
  if (db.isNew) return []
  const fresh = openDatabase(null)
  try {
    fresh.define(sql)
    return tableNames(fresh)
      .filter(name => tableNames(db).includes(name))
      .map(name => [name, columnsOf(fresh, name)])
  } finally {
    fresh.close()
  }
}

const tableNames = (db: Database) =>
  db.all<{ name: string }>(`SELECT name FROM sqlite_master WHERE type = 'table'`).map(({ name }) => name)

const columnsOf = (db: Database, table: string) =>
  db.all<Column>('SELECT name, type, "notnull", dflt_value, pk FROM pragma_table_info(?)', table)
