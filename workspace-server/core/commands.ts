import { Refusal } from './answers.ts'
import type { Database } from './database.ts'

/** Work that a client hands over under a key of its own; asking again with the key answers the same command. */
export const COMMAND_TABLES = `
CREATE TABLE IF NOT EXISTS commands (
  email TEXT NOT NULL, idempotency_key TEXT NOT NULL, answer TEXT NOT NULL, PRIMARY KEY (email, idempotency_key)
) WITHOUT ROWID;
`

export type Command = { type: string; company: string; idempotency_key: string; payload: Record<string, unknown> }
export type CommandAnswer = { status: 'confirmed' | 'failed'; last_error: string | null; result: unknown }
type Worker = (me: string, command: Command) => unknown

export type Commands = ReturnType<typeof createCommands>

export function createCommands(db: Database) {
  const workers = new Map<string, Worker>()

  const work = (me: string, command: Command): CommandAnswer => {
    const worker = workers.get(command.type)
    if (!worker) throw new Refusal(400, 'Ukjent kommando.')
    try {
      return { status: 'confirmed', last_error: null, result: worker(me, command) }
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      return { status: 'failed', last_error: error.message, result: null }
    }
  }

  return {
    handle: (type: string, worker: Worker) => void workers.set(type, worker),
    run(me: string, command: Command): CommandAnswer {
      return db.transaction(() => {
        const known = db.get<{ answer: string }>(
          'SELECT answer FROM commands WHERE email = ? AND idempotency_key = ?',
          me,
          command.idempotency_key,
        )
        if (known) return JSON.parse(known.answer) as CommandAnswer
        const answer = work(me, command)
        db.run(
          'INSERT INTO commands (email, idempotency_key, answer) VALUES (?, ?, ?)',
          me,
          command.idempotency_key,
          JSON.stringify(answer),
        )
        return answer
      })
    },
  }
}
