import { randomBytes } from 'node:crypto'
import { Refusal } from './answers.ts'
import type { Clock } from './clock.ts'
import type { Database } from './database.ts'

/** Work that a client hands over under a key of its own; asking again with the key answers the same command. */
export const COMMAND_TABLES = `
CREATE TABLE IF NOT EXISTS commands (
  email TEXT NOT NULL, idempotency_key TEXT NOT NULL, answer TEXT NOT NULL, id TEXT, command TEXT, subject TEXT,
  ends_at INTEGER, PRIMARY KEY (email, idempotency_key)
) WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS commands_by_id ON commands (id);
CREATE INDEX IF NOT EXISTS commands_by_subject ON commands (subject);
`

export type Command = {
  type: string
  company: string
  idempotency_key: string
  payload: Record<string, unknown>
  /** Answer when the work is done. */
  run?: boolean
}

type Ending = 'conflict' | 'failed' | 'rejected'
export type CommandAnswer = {
  command_id: string
  status: 'confirmed' | 'pending' | Ending
  last_error: string | null
  result: unknown
  error: null
}

/** Thrown by a worker that has done nothing, and knows what to call it. A `Refusal` ends a command as `failed`. */
export class CommandEnded extends Error {
  override name = 'CommandEnded'
  readonly status: Ending

  constructor(status: Ending, text: string) {
    super(text)
    this.status = status
  }
}

type Work = (me: string, command: Command) => unknown

export type Worker = {
  /** Does it. What it answers is the command's result. */
  work: Work
  /** The command is `pending` for so long. The work is done by whoever asks first after that, so no timer runs. */
  takesMs?: number
  /** Asked before slow work begins. */
  check?: Work
  /** What it is about. Another command about that is refused, with the first one, while that runs and once it is done. */
  subject?: (command: Command) => string
  /** Everybody in the company may read it; else only who sent it. */
  isShared?: boolean
  /** Ends after which nothing has been done, so that the same key may try again. */
  triesAgainAfter?: readonly Ending[]
}

type Row = { email: string; idempotency_key: string; answer: string; command: string | null }

export function createCommands(db: Database, clock: Clock) {
  const workers = new Map<string, Worker>()

  /** What becomes of the command when this is done now. */
  const outcome = (id: string, work: () => unknown): CommandAnswer => {
    const answer = { command_id: id, last_error: null, result: null, error: null }
    try {
      return { ...answer, status: 'confirmed', result: work() ?? null }
    } catch (error) {
      if (error instanceof CommandEnded) return { ...answer, status: error.status, last_error: error.message }
      if (error instanceof Refusal) return { ...answer, status: 'failed', last_error: error.message }
      throw error
    }
  }

  const begin = (me: string, command: Command, worker: Worker, id: string): [CommandAnswer, endsAt: number | null] => {
    if (!worker.takesMs || command.run) return [outcome(id, () => worker.work(me, command)), null]
    const checked = outcome(id, () => void worker.check?.(me, command))
    if (checked.status !== 'confirmed') return [checked, null]
    return [{ ...checked, status: 'pending' }, clock.now() + worker.takesMs]
  }

  /** Does whatever is due by now. Areas with slow work call it before they read what that changes. */
  const settle = () => {
    const due = db.all<Row>('SELECT * FROM commands WHERE ends_at <= ? ORDER BY ends_at', clock.now())
    for (const { answer, command, email, idempotency_key } of due) {
      const order = JSON.parse(command!) as Command
      const { command_id: id } = JSON.parse(answer) as CommandAnswer
      const end = (ended: CommandAnswer) =>
        db.run(
          'UPDATE commands SET answer = ?, ends_at = NULL WHERE email = ? AND idempotency_key = ? AND ends_at IS NOT NULL',
          JSON.stringify(ended),
          email,
          idempotency_key,
        )
      try {
        db.transaction(() => end(outcome(id, () => workers.get(order.type)!.work(email, order))))
      } catch (error) {
        // Nothing of it was done, unless it had ended already. Left as it is, it would stop all others for ever.
        console.error(error)
        end({ command_id: id, status: 'failed', last_error: 'Noe gikk galt på serveren.', result: null, error: null })
      }
    }
  }

  return {
    settle,
    handle: (type: string, worker: Work | Worker) =>
      void workers.set(type, typeof worker === 'function' ? { work: worker } : worker),

    run(me: string, command: Command): CommandAnswer {
      const worker = workers.get(command.type)
      if (!worker) throw new Refusal(400, 'Ukjent kommando.')
      settle()
      return db.transaction(() => {
        const row = db.get<Row>(
          'SELECT * FROM commands WHERE email = ? AND idempotency_key = ?',
          me,
          command.idempotency_key,
        )
        const known = row && (JSON.parse(row.answer) as CommandAnswer)
        if (known && !worker.triesAgainAfter?.includes(known.status as Ending)) return known

        const about = worker.subject?.(command)
        const subject = about === undefined ? null : `${command.type} ${command.company} ${about}`
        const first = subject === null ? [] : db.all<Row>('SELECT * FROM commands WHERE subject = ?', subject)
        const running = first
          .map(({ answer }) => JSON.parse(answer) as CommandAnswer)
          .find(({ status }) => status === 'pending' || status === 'confirmed')
        if (running) throw new Refusal(409, 'Dette er allerede satt i gang.', { command: running })

        const id = known?.command_id ?? randomBytes(12).toString('hex')
        const [answer, endsAt] = begin(me, command, worker, id)
        db.run(
          `INSERT OR REPLACE INTO commands (email, idempotency_key, answer, id, command, subject, ends_at)
           VALUES (?, ?, ?, ?, ?, ?, ?)`,
          me,
          command.idempotency_key,
          JSON.stringify(answer),
          id,
          JSON.stringify(command),
          subject,
          endsAt,
        )
        return answer
      })
    },

    /** Null when there is none that this person may read. */
    read(me: string, company: string, id: string): CommandAnswer | null {
      settle()
      const row = db.get<Row>('SELECT * FROM commands WHERE id = ?', id)
      if (!row?.command) return null
      const command = JSON.parse(row.command) as Command
      const mayRead = row.email === me || workers.get(command.type)?.isShared === true
      return mayRead && command.company === company ? (JSON.parse(row.answer) as CommandAnswer) : null
    },
  }
}
