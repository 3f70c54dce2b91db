/*
 * Translates texts and messages, stores each member's language and assistant settings, and
 * suggests short answers. Routes under a conversation first find the caller's seat, which yields
 * both the conversation and the member row, and then turn secure conversations away before they
 * read or write anything. Settings belong to the member and not to the conversation, so one
 * person's choice leaves the others' alone. Values from the body go through small checking
 * functions that answer 400 to unknown codes.
 */
import { Refusal } from '../core/answers.ts'
import type { Area } from '../core/core.ts'
import { LANGUAGES, translate } from '../core/language.ts'
import { optionalText, pathSeq, readBody, seatOf, text, type Body } from '../core/request.ts'

const BASE = '/api/team-chat/conversations/:id'

/** Translation, and what the assistant may do in a conversation. Neither works in secure ones. */
export const languageArea: Area = {
  routes(app, core) {
    const { conversations, db, messages } = core

    app.get('/api/team-chat/languages', c => c.json({ languages: LANGUAGES }))

    app.post('/api/team-chat/translate', async c => {
      const body = await readBody(c)
      const id = optionalText(body.conversation_id)
      // The text itself comes from the client. Only when it names a conversation can the rule
      // about secure ones be checked, and then the caller needs a seat there.
      if (id) {
        conversations.refuseSecure(conversations.seat(c.var.me, c.req.query('company') ?? '', id).conversation)
      }
      return c.json({ translation: translate(text(body.text), languageOf(body.to) ?? 'nb') })
    })

    app.post(`${BASE}/messages/:seq/translate`, async c => {
      const { conversation, member } = seatOf(c, core)
      conversations.refuseSecure(conversation)
      // The language in the body wins, then the member's own setting, then `nb`. An unknown code
      // is refused and doesn't fall through.
      const to = languageOf((await readBody(c)).to) ?? member.translate_to ?? 'nb'
      return c.json({ translation: translate(messages.stored(conversation, pathSeq(c)).body, to) })
    })

    app.put(`${BASE}/translation`, async c => {
      const { conversation, member } = seatOf(c, core)
      conversations.refuseSecure(conversation)
      const body = await readBody(c)
      // Tells an absent field from an empty one: absent keeps the stored value, while null or an
      // empty string switches that translation off.
      const wanted = (field: 'translate_to' | 'translate_send_to') =>
        field in body ? languageOf(body[field]) : member[field]
      const answer = { translate_to: wanted('translate_to'), translate_send_to: wanted('translate_send_to') }
      db.run(
        'UPDATE members SET translate_to = ?, translate_send_to = ? WHERE conversation_id = ? AND email = ?',
        answer.translate_to,
        answer.translate_send_to,
        conversation.id,
        c.var.me,
      )
      return c.json(answer)
    })

    app.put(`${BASE}/nuvra`, async c => {
      const { conversation, member } = seatOf(c, core)
      conversations.refuseSecure(conversation)
      const body = await readBody(c)
      const answer = {
        nuvra_read: flag(body, 'nuvra_read', member.nuvra_read),
        nuvra_suggest: 'nuvra_suggest' in body ? suggestModeOf(body.nuvra_suggest) : member.nuvra_suggest,
      }
      db.run(
        'UPDATE members SET nuvra_read = ?, nuvra_suggest = ? WHERE conversation_id = ? AND email = ?',
        answer.nuvra_read,
        answer.nuvra_suggest,
        conversation.id,
        c.var.me,
      )
      return c.json(answer)
    })

    app.post(`${BASE}/suggest`, c => {
      const { conversation, member } = seatOf(c, core)
      // Suggestions need reading, so a member who hasn't let the assistant read gets the same
      // refusal as in a secure conversation.
      if (conversations.isSecure(conversation) || !member.nuvra_read) {
        throw new Refusal(403, 'Nuvra har ikke lov til å lese samtalen.', { code: 'nuvra_not_allowed' })
      }
      // The newest message from somebody else that is neither deleted nor blank. One's own
      // messages need no answer.
      const asked = db.get<{ seq: number; body: string }>(
        `SELECT seq, body FROM messages
         WHERE conversation_id = ? AND sender <> ? AND NOT deleted AND trim(body) <> '' ORDER BY seq DESC LIMIT 1`,
        conversation.id,
        c.var.me,
      )
      // With nothing to answer, `for_seq` is 0 and the list is empty.
      return c.json({ for_seq: asked?.seq ?? 0, suggestions: asked ? answersTo(asked.body) : [] })
    })
  },
}

/** Short answers that fit the last question of a text. */
function answersTo(body: string): string[] {
  // Takes the last stretch that ends in a question mark: "Hei. Når kommer du?" gives "Når kommer
  // du?".
  const question = body.match(/[^.!?\n]+\?/g)?.at(-1)?.trim() ?? ''
  if (!question) return ['Takk for beskjed!', 'Den er god 👍', 'Jeg ser på det.']
  // Has to come before the next test, since "hvor lenge" also begins with "hv" and would get the
  // general answers.
  if (/^når |hvor lenge|klokka/i.test(question)) return ['I morgen tidlig.', 'I løpet av dagen.', 'Jeg sier fra når jeg vet.']
  if (/^hv/i.test(question)) return ['Jeg sjekker og kommer tilbake.', 'Godt spørsmål, det vet jeg ikke.', 'Kan vi ta det på telefon?']
  return ['Ja, det går fint.', 'Nei, dessverre ikke.', 'Jeg sjekker og sier fra.']
}

/** Null switches a translation off. */
function languageOf(value: unknown): string | null {
  if (value === null || value === undefined || value === '') return null
  const known = LANGUAGES.find(({ code }) => code === value)
  if (!known) throw new Refusal(400, 'Ukjent språk.')
  return known.code
}

function suggestModeOf(value: unknown): 'auto' | 'manual' {
  if (value !== 'auto' && value !== 'manual') throw new Refusal(400, 'Ukjent valg for forslag.')
  return value
}

/**
 * The database keeps the flag as 1 or 0. A value that isn't a boolean leaves the setting as it was
 * and isn't refused.
 */
function flag(body: Body, field: string, current: number): boolean {
  return typeof body[field] === 'boolean' ? body[field] : current === 1
}
