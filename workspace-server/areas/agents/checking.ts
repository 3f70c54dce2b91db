import { ENVIRONMENTS } from '../../../common/settings.ts'
import { Refusal } from '../../core/answers.ts'
import type { Core } from '../../core/core.ts'
import { DIRECT } from '../../core/people.ts'
import { requirePlace, writeAsNuvra } from './writing.ts'

export type Agent = {
  id: string
  company: string
  owner: string
  name: string
  status: 'active' | 'paused'
  instruction: string
  schedule: string
  quiet: number
  template: string | null
  /** Where it writes: a thread of its own, or a group or channel. */
  conversation_id: string
  own_thread: number
  /** The whole company sees it in the list, not only whoever reads where it writes. */
  shared: number
  last_error: string | null
  /** Null: only when somebody asks. */
  next_at: number | null
  /** What has happened up to this event is no news any more. */
  seen_event: number
}

type Found = { conversation_id: string; title: string | null; company: string; seq: number; body: string; name: string }

const SHOWN = 3

/** Looks through what its owner may read and writes down what is new. Answers whether it wrote, or why it couldn't. */
export function checkAgent(core: Core, agent: Agent): { posted: boolean; error: string } {
  const { db, events } = core
  const found = db
    .all<Found>(
      `SELECT c.id AS conversation_id, c.title, c.company, m.seq, m.body, p.name
       FROM events e JOIN conversations c ON c.id = e.conversation_id
       JOIN members mine ON mine.conversation_id = c.id AND mine.email = ? AND mine.left_at IS NULL
       JOIN messages m ON m.conversation_id = c.id AND m.seq = json_extract(e.data, '$.message_seq')
       JOIN people p ON p.email = m.sender
       WHERE e.id > ? AND e.event = 'message' AND c.company = ? AND c.mode IS NOT 'secure' AND m.deleted = 0
         AND NOT EXISTS (SELECT 1 FROM agent_reports r WHERE r.conversation_id = c.id AND r.seq = m.seq)
         AND NOT EXISTS (SELECT 1 FROM agents a WHERE a.conversation_id = c.id AND a.own_thread = 1)
       ORDER BY e.id`,
      agent.owner, agent.seen_event, agent.company,
    )
    .filter(isAbout(agent.instruction))
  const body = found.length > 0 ? reportOf(found) : agent.quiet ? '' : 'Ingenting nytt siden sist.'
  const seen = events.newest()
  try {
    if (body) {
      // The owner may have left since, or the conversation may belong to another company now.
      requirePlace(core, agent.owner, agent.company, agent.conversation_id)
      db.transaction(() => {
        const seq = writeAsNuvra(core, agent.conversation_id, body)
        db.run('INSERT INTO agent_reports (conversation_id, seq, agent) VALUES (?, ?, ?)', agent.conversation_id, seq, agent.id)
      })
    }
    db.run('UPDATE agents SET last_error = NULL, seen_event = ? WHERE id = ?', seen, agent.id)
    return { posted: body !== '', error: '' }
  } catch (error) {
    if (!(error instanceof Refusal)) throw error
    db.run('UPDATE agents SET last_error = ? WHERE id = ?', error.message, agent.id)
    return { posted: false, error: error.message }
  }
}

/** A message is about a task when it holds one of its numbers, or two of its longer words. */
function isAbout(instruction: string) {
  const numbers = withoutGaps(instruction).match(/\d{5,20}/g) ?? []
  const words = [...new Set(instruction.toLowerCase().match(/\p{L}{6,}/gu))]
  return ({ body }: Found) => {
    const text = withoutGaps(body).toLowerCase()
    return numbers.some(number => text.includes(number)) || words.filter(word => text.includes(word)).length >= 2
  }
}

/** People write "440 112 908". */
const withoutGaps = (text: string) => text.replaceAll(/(?<=\d)\s+(?=\d)/g, '')

function reportOf(found: readonly Found[]): string {
  const lines = found.slice(0, SHOWN).map(({ body, company, conversation_id, name, seq, title }) => {
    const link = new URL('/meldinger', ENVIRONMENTS.stage)
    if (company !== DIRECT) link.searchParams.set('client', company)
    link.searchParams.set('doc', `${company}:${conversation_id}`)
    link.searchParams.set('msg', String(seq))
    const said = body.replaceAll(/\s+/g, ' ').trim()
    const place = title ? ` i ${title}` : ''
    return `${name} skrev${place}: «${said.length > 140 ? `${said.slice(0, 140).trimEnd()}…` : said}»\n${link.href}`
  })
  const more = found.length - SHOWN
  return [...lines, ...(more > 0 ? [`og ${more} til`] : [])].join('\n\n')
}
