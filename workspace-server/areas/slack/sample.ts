/*
 * Fills the Slack tables with example accounts and conversations. The local add function writes
 * one conversation and then its messages as JSON, in the shape that the message route reads back.
 * The texts are chosen to cover cases a client must display: files without text, edits, replies,
 * markup, an empty message and an empty conversation. The tables must exist before it runs.
 */
import type { Core, Example } from '../../core/core.ts'

const MINUTE = 60_000

const TALK = [
  'Hvem tar telefonen i dag?', 'Jeg tar den til lunsj.', 'Kortterminalen i butikken er treg igjen.',
  'Den trenger bare en omstart.', 'Nå virker den, takk!', 'Kan noen bestille flere brødposer?', 'Bestilt.',
  'Nye bilder til nettsiden ligger her: https://stage.zelto.localhost/filer', 'Så fine!', 'Husk vareopptelling på fredag.',
]
const AUTHORS = ['Åse Østby', 'Daniel Tesfay', 'Ragnhild Fosse', 'Marte Lien']

/** Ingrid reads along, Jonas never connected, and at Piotr's the connection is lost. */
export function sampleSlack({ clock, db }: Core, { email }: Example): void {
  // All three are members of every conversation below; what differs between them is the account
  // row, and one gets none.
  const [ingrid, piotr, jonas] = [email('Ingrid'), email('Piotr'), email('Jonas')]
  // The values follow the column order of slack_accounts: email, team_id, team_name, connected.
  db.run(`INSERT INTO slack_accounts VALUES (?, 'T100', 'Solbakken', 1)`, ingrid)
  db.run(`INSERT INTO slack_accounts VALUES (?, 'T100', 'Solbakken', 0)`, piotr)

  // Fields left out get their defaults in add, so a line states only what is special about it.
  type Line = { author?: string; mine?: true; text?: string; files?: { name: string }[]; edited?: true; reply_count?: number }
  const add = (id: string, kind: string, title: string, topic: string | null, lines: readonly Line[]) => {
    db.run(
      'INSERT INTO slack_conversations (id, kind, title, topic, members) VALUES (?, ?, ?, ?, ?)',
      id,
      kind,
      title,
      topic,
      JSON.stringify([ingrid, piotr, jonas]),
    )
    lines.forEach(({ author = 'Åse Østby', mine, text = '', files = [], edited = false, reply_count = 0 }, index) => {
      // Lines are seven minutes apart and the last is seven minutes old. With three lines the
      // first is 3 * 7 = 21 minutes old; with 200 it is 1,400 minutes, a little over 23 hours.
      const sent_at = clock.iso(clock.now() - (lines.length - index) * 7 * MINUTE)
      // Only the reader's own lines carry an email. The message route compares it with the person
      // asking to set is_me.
      const message = { ...(mine ? { email: ingrid, author: 'Ingrid Aune' } : { author }), text, files, sent_at, edited, reply_count }
      db.run('INSERT INTO slack_messages (conversation_id, message) VALUES (?, ?)', id, JSON.stringify(message))
    })
  }

  add('D1', 'im', 'Åse Østby', null, [
    { text: 'Kassa er 40 kr for mye i dag. Skal jeg la dem ligge?' },
    { mine: true, text: 'Ja, legg dem i konvolutten.' },
    { text: 'Her er bongen.', files: [{ name: 'bong-fredag.jpg' }] },
  ])
  // No text is given, so the message has an empty text and two files.
  add('D2', 'im', 'Ragnhild Fosse', null, [{ author: 'Ragnhild Fosse', files: [{ name: 'tilbud-mel.pdf' }, { name: 'prisliste.xlsx' }] }])
  add('G1', 'mpim', 'Åse, Daniel, Ingrid', null, [
    { author: 'Daniel Tesfay', text: 'Kan vi bytte lørdagen?', edited: true },
    { mine: true, text: 'Helt greit for meg.' },
  ])
  add('P1', 'private', 'sommerfest', 'Hysj! Det er en overraskelse', [
    { author: 'Marte Lien', text: 'Vi trenger noen som kan grille.', reply_count: 4 },
  ])
  // The remainders spread the special cases without random numbers, so each run gives the same
  // talk. Own lines fall on index 4, 13, 22 and so on, edits on 7, 30, 53. Index 5 gets 1 + 5 % 4
  // = 2 replies, index 3 the file bilde-3.jpg.
  add('C1', 'public', 'butikken', 'Alt om butikken', Array.from({ length: 200 }, (_, index) => ({
    ...(index % 9 === 4 ? { mine: true as const } : { author: AUTHORS[index % AUTHORS.length]! }),
    text: TALK[index % TALK.length]!,
    ...(index % 23 === 7 && { edited: true as const }),
    ...(index % 31 === 5 && { reply_count: 1 + (index % 4) }),
    ...(index % 41 === 3 && { files: [{ name: `bilde-${index}.jpg` }] }),
  })))
  // The first text mixes HTML with Slack's own markup, to be stored exactly as written; the second
  // message has neither text nor files.
  add('C2', 'public', 'tilfeldig', null, [
    { text: '<b>Ikke</b> *rør* <https://stage.zelto.localhost|vaffeljernet>. Det er varmt.' },
    { text: '' },
  ])
  add('C3', 'public', 'kunngjøringer', 'Bare det viktigste', [])
}
