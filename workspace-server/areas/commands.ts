/*
 * Takes commands over HTTP, checks the sender's company and hands them to the queue, which can
 * also be asked about a command later. The routes know nothing of what a type means.
 */
import { Refusal } from '../core/answers.ts'
import type { Area } from '../core/core.ts'
import { readBody, text } from '../core/request.ts'
import type { Command } from '../core/commands.ts'

/** The command queue's door. What each type of command does stands in the area that it belongs to. */
export const commandsArea: Area = {
  routes(app, { commands, people }) {
    app.post('/api/commands', async c => {
      const body = await readBody(c)
      // The payload is cast, not checked, so whoever handles the type must check its fields. `run`
      // counts only when it is exactly true.
      const command: Command = {
        type: text(body.type),
        company: text(body.company),
        idempotency_key: text(body.idempotency_key),
        payload: (body.payload ?? {}) as Command['payload'],
        run: body.run === true,
      }
      if (!command.idempotency_key) throw new Refusal(400, 'Kommandoen mangler nøkkel.')
      people.requireCompany(c.var.me, command.company)
      return c.json({ command: commands.run(c.var.me, command) })
    })

    app.get('/api/commands/:id', c => {
      const company = text(c.req.query('company'))
      people.requireCompany(c.var.me, company)
      // Looked up by caller and company as well as id; a miss on them gives a 404.
      const command = commands.read(c.var.me, company, c.req.param('id'))
      if (!command) throw new Refusal(404, 'Kommandoen finnes ikke.')
      return c.json({ command })
    })
  },
}
