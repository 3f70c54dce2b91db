/*
 * Lets a leader approve or reject a proposal that the assistant has put in a conversation, and
 * tells that conversation the outcome. The status lives in the `proposals` table, while the card
 * in the chat carries the same id, which the route takes from its path. A preview for the recipe
 * page is registered as well, and the sample writes messages and proposals that put these to use.
 */
import { ASSISTANT_EMAIL, ENVIRONMENTS } from '../../common/settings.ts'
import { Refusal } from '../core/answers.ts'
import type { Area } from '../core/core.ts'
import { readBody, text } from '../core/request.ts'
import { proposalCard, sharedPost, weeklyReport } from '../sample/cards.ts'
import { cakePicture } from './pictures.ts'

/**
 * `decided_by` is the email of whoever decided last, and is null while the proposal is open.
 */
type Proposal = {
  id: string
  conversation_id: string
  title: string
  status: 'open' | 'approved' | 'rejected'
  decided_by: string | null
}

/**
 * Shared by the registered page and the link in the sample message, which have to agree on the
 * path.
 */
const RECIPE_PAGE = '/oppskrifter/suksessterte'

/** What cards in messages ask for: proposals of the assistant that somebody has to decide. */
export const cardsArea: Area = {
  tables: `
CREATE TABLE IF NOT EXISTS proposals (
  id TEXT PRIMARY KEY, conversation_id TEXT NOT NULL, title TEXT NOT NULL, status TEXT NOT NULL, decided_by TEXT
);
`,

  routes(app, { conversations, db, messages, people, webPages }) {
    app.post('/api/team-chat/operator/proposals/:id/decide', async c => {
      const { company, decision, reason, anyway } = await readBody(c)
      // The detail is passed twice, as the message and as a field of its own in the extra data.
      const refuse = (status: number, detail: string) => new Refusal(status, detail, { detail })
      const proposal = db.get<Proposal>('SELECT * FROM proposals WHERE id = ?', c.req.param('id'))
      if (!proposal) throw refuse(404, 'Forslaget finnes ikke lenger.')
      // The conversation id comes from the stored proposal, not from the request, so a caller
      // can't pair a proposal with another conversation.
      const { conversation } = conversations.seat(c.var.me, text(company), proposal.conversation_id)
      if (!people.leads(c.var.me)) throw refuse(403, 'Bare ledere kan avgjøre forslag.')
      if (decision !== 'approve' && decision !== 'reject') throw refuse(400, 'Ukjent svar.')
      // A decided proposal stays as it is unless `anyway` is exactly true. If Jonas approved it, a
      // later rejection gets a 409 naming him; sent again with `anyway`, it overwrites both the
      // status and `decided_by`.
      if (proposal.status !== 'open' && anyway !== true) {
        // Falls back to a neutral name when no person is found for the stored email.
        const name = people.find(proposal.decided_by ?? '')?.name ?? 'Noen andre'
        throw refuse(409, `${name} har allerede ${proposal.status === 'approved' ? 'godkjent' : 'avvist'} dette.`)
      }
      const status = decision === 'approve' ? 'approved' : 'rejected'
      // One transaction covers both the decision and the message about it, so that neither stands
      // without the other.
      db.transaction(() => {
        db.run('UPDATE proposals SET status = ?, decided_by = ? WHERE id = ?', status, c.var.me, proposal.id)
        // The colon comes with the reason, so without one the message ends at the title. With one
        // it reads "Avvist: 10 % rabatt i juni: for dyrt".
        const why = text(reason) && `: ${text(reason)}`
        messages.post(c.var.me, conversation.company, conversation.id, {
          body: `${status === 'approved' ? 'Godkjent' : 'Avvist'}: ${proposal.title}${why}`,
        })
      })
      return c.json({ ok: true })
    })

    webPages.add(RECIPE_PAGE, 'Suksessterte', () => ({
      title: 'Suksessterte, slik Anders lager den',
      description: 'Mandelbunn uten mel, og en krem av eggeplommer og smør. Holder seg i fem dager, om noen lar den stå.',
      image_url: cakePicture(15),
      site_name: 'Solbakken Bakeri',
    }))
  },

  sample({ conversations, db }, { conversation, email, say }) {
    say('Produksjon', email('Jonas'), {
      clientToken: 'example-report',
      body: 'Ukerapporten er klar.',
      card: weeklyReport(),
    })
    say('Fredagskake', email('Emil'), {
      clientToken: 'example-recipe',
      body: `Jeg har skrevet ned oppskriften: ${ENVIRONMENTS.stage}${RECIPE_PAGE}`,
    })
    say('Fredagskake', email('Åse'), { clientToken: 'example-post', body: sharedPost(cakePicture(85)) })

    const cafe = conversation('Kafé Måken')
    // The proposals need this conversation, so they are skipped where it doesn't exist; the
    // messages above are already written.
    if (!cafe) return
    // Whoever writes has to be there.
    conversations.addMembers(cafe, [ASSISTANT_EMAIL])
    // Sets the role outright, whatever it was before, so the assistant is no owner here.
    db.run(`UPDATE members SET role = 'member' WHERE conversation_id = ? AND email = ?`, cafe.id, ASSISTANT_EMAIL)
    // Writes the row and then the card with the same id. Leaving out `decidedBy` makes the
    // proposal open.
    const propose = (id: string, title: string, about: string, decidedBy?: string) => {
      db.run(
        'INSERT INTO proposals (id, conversation_id, title, status, decided_by) VALUES (?, ?, ?, ?, ?)',
        id,
        cafe.id,
        title,
        decidedBy ? 'approved' : 'open',
        decidedBy,
      )
      say('Kafé Måken', ASSISTANT_EMAIL, {
        clientToken: `example-${id}`,
        body: title,
        card: proposalCard(id, title, about),
      })
    }
    // Already approved by Jonas, so deciding it again meets the 409 above. The next one is open
    // and can be decided straight away.
    propose('fast-levering', 'Fast levering på lørdager', '20 skoleboller hver lørdag, sammen med brødet.', email('Jonas'))
    propose('rabatt', '10 % rabatt i juni', 'De har bestilt for 48 000 kr hittil i år, dobbelt så mye som i fjor.')
  },
}
