/*
 * Streams the assistant's answers, carries out the one change it can propose here, and brings in
 * the routes for stored conversations and operations. A question goes to the examples first and
 * then to the assistant that the core had before. In a stream `session` comes first, then the
 * answer's events, then `done`, or the error if something fails. Applying a change is a separate
 * request, made with the proposal sent back by the client.
 */
import { ndjson, Refusal } from '../../core/answers.ts'
import type { Area } from '../../core/core.ts'
import { optionalText, readBody, text, type Body } from '../../core/request.ts'
import { moveOrder } from '../orders.ts'
import { CONVERSATION_TABLES, conversationRoutes, writeConversations } from './conversations.ts'
import { exampleAnswer } from './examples.ts'
import { OPERATION_TABLES, operationRoutes } from './operations.ts'

/** Words come one after the other, as from a model that thinks. Long answers come faster and faster. */
const WORD_MS = 20

/** The assistant: its answers, streamed, what people kept of them, and what they let it do. */
export const assistantArea: Area = {
  tables: CONVERSATION_TABLES + OPERATION_TABLES,

  routes(app, core) {
    // Whatever the examples don't know goes to whoever answered before.
    const { assistant } = core
    // The earlier assistant has to be taken out before this line. Read from `core` inside the
    // function, it would be this function itself, calling itself without end.
    core.assistant = question => exampleAnswer(core, question) ?? assistant(question)

    app.post('/backend/api/assistant', async c => {
      const body = await readBody(c)
      const prompt = text(body.prompt).trim()
      const company = text(body.client)
      if (!prompt) throw new Refusal(400, 'Spørsmålet er tomt.')
      core.people.requireCompany(c.var.me, company)
      // Everything the answer can build on, gathered before the stream opens.
      const question = {
        prompt,
        me: c.var.me,
        company,
        conversation: text(body.conversation_id),
        history: historyOf(body.history),
        context: body.page_context as Body | undefined,
      }
      const session = optionalText(body.session_id) ?? crypto.randomUUID()

      return ndjson((write, close) => {
        // Set by the function returned to `ndjson`. The loop looks at it after each wait, so a
        // stopped answer ends at the next event without `done`.
        let stopped = false
        const answer = async () => {
          write({ event: 'session', session_id: session })
          let sent = 0
          for await (const event of core.assistant(question)) {
            if (stopped) return
            write(event)
            sent += 1
            // The pause shrinks by a tenth of a millisecond for each event: 19.9 ms after the
            // first, 10 after 100, and none from 200 on, where `setTimeout` treats a negative wait
            // as the shortest.
            await new Promise(resolve => setTimeout(resolve, WORD_MS - sent / 10))
          }
          if (stopped) return
          write({ event: 'done' })
          close()
        }
        answer().catch((error: Error) => {
          if (!stopped) close(error)
        })
        return () => {
          stopped = true
        }
      })
    })

    app.post('/backend/api/assistant/apply', async c => {
      const { client, proposal } = await readBody(c)
      const company = text(client)
      core.people.requireCompany(c.var.me, company)
      // A missing proposal becomes an empty object, which then fails the check on `table` with a
      // 400.
      const { doc, table, values } = (proposal ?? {}) as Body
      const day = text((values as Body | undefined)?.delivery_day)
      // Only the delivery day of an order can be changed this way, written as in 2026-12-04. Other
      // values in the proposal are ignored.
      if (table !== 'Ordrer' || !/^\d{4}-\d\d-\d\d$/.test(day)) throw new Refusal(400, 'Endringen kan ikke gjøres herfra.')
      // The order is looked for within the company just checked. A false answer means there was
      // none to move.
      if (!moveOrder(core.db, company, text(doc), day)) throw new Refusal(404, 'Ordren finnes ikke lenger.')
      return c.json({})
    })

    conversationRoutes(app, core)
    operationRoutes(app, core)
  },

  sample: writeConversations,
}

/**
 * Clients send the history themselves, so its shape isn't taken for granted: what isn't a list
 * gives none, and lines without text are left out.
 */
function historyOf(value: unknown): { role: string; text: string }[] {
  if (!Array.isArray(value)) return []
  return value.map((line: Body) => ({ role: text(line?.role), text: text(line?.text) })).filter(line => line.text)
}
