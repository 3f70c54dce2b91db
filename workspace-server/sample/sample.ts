import { readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Areas, Core, Example } from '../core/core.ts'
import type { Conversation } from '../core/conversations.ts'
import { newPassword, setPassword } from '../core/passwords.ts'
import { defineTables, dropTables, isOutdated } from '../core/tables.ts'
import { COMPANIES, CUSTOMERS_WITH_NAMES, email, emailOf, PEOPLE, phoneOf } from './people.ts'
import { writeConversations } from './writeConversations.ts'

/** Somebody of the example data, as `people.json` lists them. */
export type SamplePerson = {
  name: string
  email: string
  /** Drawn once; the database keeps only a hash. */
  password: string
  phone: string
  /** Slugs of the companies the person works in. */
  companies: string[]
}

/** Writes the example data that the workspace lacks, and answers who can sign in with which password. */
export function openSample(core: Core, areas: Areas, size: Example['size'], data?: string): SamplePerson[] {
  const file = data && join(data, 'people.json')
  const passwords = file ? readPasswords(file) : new Map<string, string>()
  const people = PEOPLE.map((person, index) => ({
    name: person.name,
    email: emailOf(person),
    password: passwords.get(emailOf(person)) ?? newPassword(),
    phone: phoneOf(index),
    companies: person.companies,
  }))
  const conversation = (title: string) =>
    core.db.get<Conversation>('SELECT * FROM conversations WHERE title = ?', title)
  core.db.transaction(() => {
    const isNew = !core.db.get('SELECT 1 FROM people LIMIT 1')
    addPeople(core)
    if (isNew) writeConversations(core, size)
    for (const person of people) {
      if (isNew || !passwords.has(person.email)) setPassword(core.db, person.email, person.password)
    }
    openAreas(core, areas, {
      size,
      email,
      conversation,
      say(title, author, message) {
        const place = conversation(title)
        if (!place || core.messages.sent(author, message.clientToken)) return
        core.messages.post(author, place.company, place.id, message)
        // As old as what stood there last: the lists of conversations keep their order.
        core.db.run(
          `UPDATE messages SET created_at = ifnull((SELECT created_at FROM messages WHERE conversation_id = ?1 AND seq = ?2),
             created_at) WHERE conversation_id = ?1 AND seq = ?2 + 1`,
          place.id,
          place.last_seq,
        )
        core.db.run(
          'UPDATE members SET last_read_seq = last_read_seq + 1 WHERE conversation_id = ? AND last_read_seq = ?',
          place.id,
          place.last_seq,
        )
      },
    })
  })
  if (file && people.some(person => !passwords.has(person.email))) {
    writeFileSync(`${file}.new`, `${JSON.stringify(people, null, 2)}\n`, { mode: 0o600 })
    renameSync(`${file}.new`, file)
  }
  return people
}

/** By e-mail. Whoever isn't in the list, or has a list that can't be read, gets a new one. */
function readPasswords(file: string): Map<string, string> {
  try {
    const people = JSON.parse(readFileSync(file, 'utf8')) as SamplePerson[]
    return new Map(people.map(person => [person.email, person.password]))
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    if (code !== 'ENOENT') console.error(`The list of people is made anew: ${message}`)
    return new Map()
  }
}

/** Leaves out whoever is there already. */
function addPeople({ db, clock }: Core) {
  for (const { slug, name, company_no } of COMPANIES) {
    db.run('INSERT OR IGNORE INTO companies (slug, name, company_no) VALUES (?, ?, ?)', slug, name, company_no)
  }
  PEOPLE.forEach((person, index) => {
    const { name, title, department, companies } = person
    const profile = {
      account: { displayName: name, jobTitle: title, phone: phoneOf(index) },
      card: { department, location: 'Ålesund', linkedin: '', website: '' },
      settings: {},
    }
    const added = db.run(
      'INSERT OR IGNORE INTO people (email, name, phone, profile, last_seen_at) VALUES (?, ?, ?, ?, ?)',
      emailOf(person),
      name,
      phoneOf(index),
      JSON.stringify(profile),
      clock.iso(clock.now() - index * 47 * 60_000),
    )
    if (!added) return
    for (const slug of companies) {
      db.run('INSERT OR IGNORE INTO employees (email, company) VALUES (?, ?)', emailOf(person), slug)
    }
  })
  for (const { name, email } of CUSTOMERS_WITH_NAMES) {
    db.run('INSERT OR IGNORE INTO people (email, name) VALUES (?, ?)', email, name)
  }
}

const EXAMPLE_TABLES = 'CREATE TABLE IF NOT EXISTS examples (area TEXT PRIMARY KEY, edition INTEGER NOT NULL);'

/**
 * Makes every area's tables and writes the example data that is missing. After an update the tables of an area whose
 * columns or examples have changed begin anew; what no example can replace keeps its rows.
 */
function openAreas(core: Core, areas: Areas, example: Example) {
  const { db } = core
  db.define(EXAMPLE_TABLES)
  const editions = new Map(
    db.all<{ area: string; edition: number }>('SELECT * FROM examples').map(({ area, edition }) => [area, edition]),
  )
  const due = Object.entries(areas).filter(
    ([name, { sample, tables = '', edition = 1 }]) =>
      sample && (editions.get(name) !== edition || isOutdated(db, tables)),
  )
  for (const [name, { tables = '' }] of due) {
    if (!db.isNew) console.log(`${name} has new example data, in place of what its tables held.`)
    dropTables(db, tables)
  }
  for (const { tables = '' } of Object.values(areas)) defineTables(db, tables)
  for (const [name, { sample, edition = 1 }] of due) {
    sample!(core, example)
    db.run('INSERT OR REPLACE INTO examples (area, edition) VALUES (?, ?)', name, edition)
  }
}
