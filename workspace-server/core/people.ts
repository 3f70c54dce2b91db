import type { Clock } from './clock.ts'
import { Refusal } from './answers.ts'
import type { Database } from './database.ts'
import { FILES_ORIGIN } from './files.ts'

export const PEOPLE_TABLES = `
CREATE TABLE IF NOT EXISTS companies (slug TEXT PRIMARY KEY, name TEXT NOT NULL, company_no INTEGER);
CREATE TABLE IF NOT EXISTS people (
  email TEXT PRIMARY KEY, name TEXT NOT NULL, phone TEXT NOT NULL DEFAULT '',
  password_hash TEXT, profile TEXT NOT NULL DEFAULT '{}', last_seen_at TEXT
);
CREATE TABLE IF NOT EXISTS employees (
  email TEXT NOT NULL, company TEXT NOT NULL, PRIMARY KEY (email, company)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS avatars (email TEXT PRIMARY KEY, file TEXT NOT NULL);
`

export type Company = { slug: string; name: string; company_no: number | null }
export type Person = { email: string; name: string; phone: string; profile: string; last_seen_at: string | null }
/** How a person is shown beside a conversation and in the directory. */
export type PersonCard = {
  email: string
  display_name: string
  avatar_url: string | null
  online: boolean
  last_seen_at: string | null
}

/** The international form in which phone numbers are kept. */
export const PHONE = /^\+[1-9]\d{6,14}$/

/** Conversations outside any company live in this one; it is listed like a company. */
export const DIRECT = 'direct'

export type People = ReturnType<typeof createPeople>

export function createPeople(db: Database, clock: Clock) {
  /** Open event streams of each person: whoever has one is online. */
  const present = new Map<string, number>()

  /** Profile pictures, which every card shows. */
  const avatars = new Map(
    db.all<{ email: string; file: string }>('SELECT email, file FROM avatars').map(({ email, file }) => [email, file]),
  )

  const company = (slug: string) => db.get<Company>('SELECT * FROM companies WHERE slug = ?', slug)
  const find = (email: string) => db.get<Person>('SELECT * FROM people WHERE email = ?', email.trim().toLowerCase())
  const online = (email: string) => (present.get(email) ?? 0) > 0

  return {
    company,
    find,
    online,
    companiesOf: (email: string) =>
      db.all<Company>(
        'SELECT c.* FROM companies c JOIN employees e ON e.company = c.slug WHERE e.email = ? ORDER BY c.name',
        email,
      ),
    worksIn: (email: string, slug: string) =>
      slug === DIRECT || Boolean(db.get('SELECT 1 FROM employees WHERE email = ? AND company = ?', email, slug)),
    /** Refuses whoever has no access to the company. */
    requireCompany(email: string, slug: string) {
      if (!this.worksIn(email, slug)) throw new Refusal(403, 'Du har ikke tilgang til dette firmaet.')
    },
    /** One person looks after the whole platform. */
    isAdministrator: (email: string) =>
      db.get<{ email: string }>('SELECT email FROM people ORDER BY rowid LIMIT 1')?.email === email,
    /** Leaders decide what others only suggest. Their titles tell. */
    leads(email: string): boolean {
      const { account } = JSON.parse(find(email)?.profile ?? '{}') as { account?: { jobTitle?: string } }
      return /leder|sjef/i.test(account?.jobTitle ?? '')
    },
    colleagues: (slug: string) =>
      db.all<Person>(
        'SELECT p.* FROM people p JOIN employees e ON e.email = p.email WHERE e.company = ? ORDER BY p.name',
        slug,
      ),
    card: (person: Pick<Person, 'email' | 'name' | 'last_seen_at'>): PersonCard => ({
      email: person.email,
      display_name: person.name,
      avatar_url: avatars.has(person.email) ? `${FILES_ORIGIN}/avatars/${avatars.get(person.email)}` : null,
      online: online(person.email),
      last_seen_at: person.last_seen_at,
    }),
    setAvatar(email: string, file: string) {
      db.run('INSERT OR REPLACE INTO avatars (email, file) VALUES (?, ?)', email, file)
      avatars.set(email, file)
    },
    isAvatar: (file: string) => [...avatars.values()].includes(file),
    /** Counts an open stream; answers the function that ends it. */
    arrive(email: string): () => void {
      present.set(email, (present.get(email) ?? 0) + 1)
      return () => {
        present.set(email, (present.get(email) ?? 1) - 1)
        db.run('UPDATE people SET last_seen_at = ? WHERE email = ?', clock.iso(), email)
      }
    },
  }
}
