/*
 * Answers a question to the assistant as a stream of JSON lines. The request is checked before the
 * stream opens, so a refusal can still have its own status. Then a `session` event comes first,
 * the core's events follow with a short pause after each, and `done` comes last. A failure on the
 * way closes the stream with the error instead of `done`.
 */
import { ndjson, Refusal } from '../core/answers.ts'
import type { Area } from '../core/core.ts'
import { optionalText, readBody, text, type Body } from '../core/request.ts'

/** Words come one after the other, as from a model that thinks. */
const WORD_MS = 20

/** The assistant's answers, streamed. Who answers is the core's matter. */
export const assistantArea: Area = {
  routes(app, core) {
    app.post('/backend/api/assistant', async c => {
      const body = await readBody(c)
      const prompt = text(body.prompt).trim()
      const company = text(body.client)
      if (!prompt) throw new Refusal(400, 'Spørsmålet er tomt.')
      core.people.requireCompany(c.var.me, company)
      const question = {
        prompt,
        me: c.var.me,
        company,
        history: historyOf(body.history),
        context: body.page_context as Body | undefined,
      }
      const session = optionalText(body.session_id) ?? crypto.randomUUID()

      return ndjson((write, close) => {
        // Shared by the loop and the function returned below. Once set, nothing more is written
        // and the stream isn't closed a second time.
        let stopped = false
        const answer = async () => {
          write({ event: 'session', session_id: session })
          // Returning from inside the loop also ends the core's iterator, so no further events are
          // drawn from it.
          for await (const event of core.assistant(question)) {
            if (stopped) return
            write(event)
            await new Promise(resolve => setTimeout(resolve, WORD_MS))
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
  },
}

/**
 * Anything but a list counts as no history. Lines without text are dropped, and a line that is
 * null becomes empty and goes the same way.
 */
function historyOf(value: unknown): { role: string; text: string }[] {
  if (!Array.isArray(value)) return []
  return value.map((line: Body) => ({ role: text(line?.role), text: text(line?.text) })).filter(line => line.text)
}
