/*
 * Fills the database with example conversations by writing rows directly, without posting each
 * message. Scripts, one long thread and hundreds of small groups are all turned into a place and a
 * list of rows, which `addConversation` inserts with sequence numbers, members and reactions. It
 * marks everything as read, so unread counts, drafts and reading help are updates that must come
 * afterwards. Talk and its spacing come from seeded generators, while the times are counted back
 * from the clock.
 */
import { randomUUID } from 'node:crypto'
import { newConversationId } from '../core/conversations.ts'
import type { Core, Example } from '../core/core.ts'
import type { Attachment, LiveLocation } from '../core/messages.ts'
import { MORE_SCRIPTS, SCRIPTS, type SampleAppearance, type Script } from './conversations.ts'
import { document, photo, table, type SampleFile } from './files.ts'
import { email } from './people.ts'
import { createRandom, CUSTOMERS, dailyCard, exchange, pick, recipe, type Random } from './talk.ts'

/** Writes what the example people talk about: the few conversations of the scripts, and for `full` very many more. */
export function writeConversations(core: Core, size: Example['size']) {
  // Stored once, before any script, so that all conversations refer to the same three files.
  const files = storeFiles(core)
  if (size === 'small') return SCRIPTS.forEach(script => void addScript(core, script, files))
  // The arguments are evaluated first, so `addScript` has inserted the members by the time
  // `addHelp` updates them. The small size returns above and gets no help settings.
  for (const script of [...MORE_SCRIPTS, ...SCRIPTS]) addHelp(core, script, addScript(core, script, files))
  addLongThread(core, files)
  addManyConversations(core)
}

/**
 * The keys are the names that a script's line lists under `files`.
 */
type SampleFiles = Record<'photo' | 'rota' | 'invoice', Attachment>

/**
 * Takes the core first and the file second, so that the result can be handed to `map`. The bytes
 * go to the file store, and the attachment keeps only what `store` answers.
 */
const storeIn = ({ files }: Core) => ({ name, contentType, bytes, width, height }: SampleFile): Attachment => ({
  name,
  content_type: contentType,
  size_bytes: bytes.length,
  width,
  height,
  file: files.store(bytes, name, contentType),
})

function storeFiles(core: Core): SampleFiles {
  const store = storeIn(core)
  return {
    photo: store(photo('suksessterte.png', 0.1)),
    rota: store(
      document('vaktliste.pdf', [
        'Vaktliste',
        '',
        'Mandag: Piotr, Emil',
        'Tirsdag: Silje, Piotr',
        'Onsdag: Silje, Anders',
      ]),
    ),
    invoice: store(
      document('faktura-20417.pdf', ['Faktura 20417', 'Kafé Måken', '', 'Rundstykker, 120 stk.: 1 560 kr']),
    ),
  }
}

/**
 * The place in the list decides the sequence number: the first row is 1. `replyTo` is such a
 * number, not an index. `at` is in milliseconds, and rows have to stand in order of time.
 */
type Row = {
  sender: string
  body: string
  at: number
  replyTo?: number
  edited?: boolean
  deleted?: boolean
  attachments?: Attachment[]
  card?: unknown
  liveLocation?: LiveLocation
  reactions?: [emoji: string, email: string][]
}

/**
 * People are given by e-mail. The first of `members` becomes the owner.
 */
type Place = {
  company: string
  kind: string
  members: string[]
  guests?: string[]
  title?: string
  topic?: string
  mode?: string
  appearance?: SampleAppearance
  postingPolicy?: string
  pinned?: number
}

/** Writes a whole conversation at once: posting ten thousand messages one by one would take many seconds. */
function addConversation({ db, clock }: Core, place: Place, rows: Row[]): string {
  // The conversation starts a minute before its first message, or a minute before now when there
  // are no rows. `last_seq` must equal the number of rows, since the messages below are numbered 1
  // to that number.
  const id = newConversationId()
  db.run(
    `INSERT INTO conversations (id, company, kind, mode, title, topic, appearance, posting_policy, created_at, last_seq,
       pinned_seq) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    id,
    place.company,
    place.kind,
    place.mode,
    place.title,
    place.topic,
    place.appearance ? JSON.stringify(place.appearance) : null,
    place.postingPolicy ?? 'open',
    clock.iso((rows[0]?.at ?? clock.now()) - 60_000),
    rows.length,
    place.pinned,
  )
  // Everybody starts with all messages read. Without rows that means 0 and no time of reading.
  const addMember = (email: string, role: string) =>
    db.run(
      'INSERT INTO members (conversation_id, email, role, last_read_seq, last_read_at) VALUES (?, ?, ?, ?, ?)',
      id,
      email,
      role,
      rows.length,
      rows.length ? clock.iso(rows.at(-1)!.at) : null,
    )
  place.members.forEach((email, index) => addMember(email, index === 0 ? 'owner' : 'member'))
  for (const email of place.guests ?? []) addMember(email, 'guest')
  // A deleted message keeps its row, so the numbers have no gap, but its text is left empty. An
  // edit is dated 40 seconds after the message.
  rows.forEach((row, index) => {
    db.run(
      `INSERT INTO messages (conversation_id, seq, sender, body, created_at, edited_at, deleted, client_token,
         reply_to_seq, mentions, attachments, extras) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      id,
      index + 1,
      row.sender,
      row.deleted ? '' : row.body,
      clock.iso(row.at),
      row.edited ? clock.iso(row.at + 40_000) : null,
      row.deleted ?? false,
      randomUUID(),
      row.replyTo,
      mentions(row.body, place.members),
      row.attachments ? JSON.stringify(row.attachments) : null,
      row.card || row.liveLocation ? JSON.stringify({ card: row.card, live_location: row.liveLocation }) : null,
    )
    for (const [emoji, email] of row.reactions ?? []) {
      db.run(
        'INSERT INTO reactions (conversation_id, seq, emoji, email) VALUES (?, ?, ?, ?)',
        id,
        index + 1,
        emoji,
        email,
      )
    }
  })
  return id
}

function mentions(body: string, members: string[]): string | null {
  const found = body.includes('@') ? members.filter(email => body.includes(`@${email.split('@')[0]}`)) : []
  return found.length ? JSON.stringify(found) : null
}

function addHelp({ db }: Core, { help = {} }: Script, id: string) {
  for (const [name, { reads = false, language, writes }] of Object.entries(help)) {
    db.run(
      `UPDATE members SET nuvra_read = ?, translate_to = ?, translate_send_to = ?
       WHERE conversation_id = ? AND email = ?`,
      reads,
      language,
      writes,
      id,
      email(name),
    )
  }
}

function addScript(core: Core, script: Script, files: SampleFiles): string {
  const lines = script.lines ?? []
  // `MINUTE_MS` is declared further down, which works because this runs only after the whole
  // module has loaded.
  const end = core.clock.now() - (script.hoursAgo ?? 0) * 60 * MINUTE_MS
  // The seed comes from the script's size: 6 lines and 3 members give 9. A script keeps its rhythm
  // from start to start until a line or member is added.
  const times = workingTimes(end, lines.length, createRandom(lines.length + script.members.length))
  // The spread passes on fields such as title and topic, and the ones after it replace names with
  // addresses. They must stay after the spread.
  const id = addConversation(
    core,
    {
      ...script,
      mode: script.secure && 'secure',
      members: script.members.map(email),
      guests: script.guests?.map(email),
    },
    lines.map((line, index) => ({
      sender: email(line.from),
      body: line.text,
      at: times[index]!,
      replyTo: line.replyTo,
      edited: line.edited,
      deleted: line.deleted,
      attachments: line.files?.map(name => files[name]),
      liveLocation: line.sharesLocation && onTheRoad(core, email(line.from)),
      reactions: Object.entries(line.reactions ?? {}).flatMap(([emoji, names]) =>
        names.map((name): [string, string] => [emoji, email(name)]),
      ),
    })),
  )
  // Counts back from the end: with 10 lines and 3 unread, the last read is 7. A count above the
  // number of lines would go below zero.
  for (const [name, count] of Object.entries(script.unread ?? {})) {
    core.db.run(
      'UPDATE members SET last_read_seq = ? WHERE conversation_id = ? AND email = ?',
      lines.length - count,
      id,
      email(name),
    )
  }
  for (const [name, text] of Object.entries(script.drafts ?? {})) {
    core.db.run('UPDATE members SET draft = ? WHERE conversation_id = ? AND email = ?', text, id, email(name))
  }
  return id
}

/** A driver who shares the way until the evening. */
function onTheRoad({ clock }: Core, sharer: string): LiveLocation {
  // Counted from now and not from the time of the line, so the sharing has eight hours left when
  // the data is written.
  return {
    sharer_email: sharer,
    latitude: 62.4722,
    longitude: 6.1549,
    accuracy_m: 12,
    started_at: clock.iso(),
    updated_at: clock.iso(),
    expires_at: clock.iso(clock.now() + 8 * 3_600_000),
    stopped_at: null,
  }
}

const LONG_THREAD = 10_000

function addLongThread(core: Core, files: SampleFiles) {
  const random = createRandom(7)
  const members = ['Jonas', 'Ingrid', 'Marte', 'Silje', 'Anders', 'Piotr', 'Åse', 'Ragnhild', 'Daniel'].map(email)
  const pictures = [0.3, 0.5, 0.7, 0.9].map((hue, index) => {
    const { bytes, ...rest } = photo(`kake-${index + 1}.png`, hue)
    return { ...files.photo, name: rest.name, file: core.files.store(bytes, rest.name, rest.contentType) }
  })
  const papers = ['Salg', 'Svinn', 'Bestillinger'].flatMap(name => [
    table(`${name}.csv`, [['Vare', 'Antall'], ['Rundstykker', '1240'], ['Kanelboller', '310'], ['Grovbrød', '96']]),
    document(`${name}.pdf`, [name, '', 'Rundstykker: 1240', 'Kanelboller: 310', 'Grovbrød: 96']),
  ]).map(storeIn(core))
  // The extras below are put into finished chatter, before anything reaches the database.
  const rows = chatter(core.clock.now(), LONG_THREAD, members, random)
  for (const [index, row] of rows.entries()) {
    // Rows 35, 105, 175 and so on get a paper, going round the six in turn. A picture drawn for
    // the same row replaces it.
    if (index % 70 === 35) row.attachments = [papers[Math.floor(index / 70) % papers.length]!]
    const kind = random()
    // One draw decides: about 4 % pictures, 3 % recipes and 3 % cards.
    if (kind < 0.04) row.attachments = [pick(random, pictures)]
    else if (kind < 0.07) row.body = recipe(random)
    else if (kind < 0.1) Object.assign(row, { body: 'Dagens tall er klare.', card: dailyCard(random) })
    if (random() < 0.06) row.reactions = [[pick(random, ['👍', '😂', '❤️', '👏', '🙏']), pick(random, members)]]
  }
  addConversation(
    core,
    { company: 'solbakken', kind: 'channel', title: 'Drift', topic: 'Alt som skjer på huset', members },
    rows,
  )
}

const MATTERS = [
  'levering',
  'fakturaer',
  'sommermeny',
  'julebestilling',
  'nye priser',
  'allergener',
  'selskap',
  'prøvesmaking',
  'returer',
  'avtale',
  'helgelevering',
  'kaker',
  'konfirmasjoner',
  'frokost',
  'emballasje',
  'kjøretider',
  'lunsj',
]

/** Marte follows up each customer in a group for each matter: four hundred conversations in one list. */
function addManyConversations(core: Core) {
  const random = createRandom(11)
  const marte = email('Marte')
  const helpers = ['Hanne', 'Åse', 'Ragnhild', 'Daniel', 'Anders', 'Emil', 'Piotr'].map(email)
  CUSTOMERS.forEach((customer, customerIndex) => {
    MATTERS.forEach((matter, matterIndex) => {
      // Numbers the groups from 0 across all customers, and each ends five hours before the one
      // ahead of it: the second customer's first matter is 17, so 85 hours ago.
      const index = customerIndex * MATTERS.length + matterIndex
      // Both draws may give the same helper; the set then leaves a group of two.
      const members = [marte, ...new Set([pick(random, helpers), pick(random, helpers)])]
      const end = core.clock.now() - index * 5 * 3_600_000
      const id = addConversation(
        core,
        { company: 'solbakken', kind: 'group', title: `${customer}: ${matter}`, members },
        chatter(end, 2 + Math.floor(random() * 20), members, random),
      )
      // Leaves Marte one unread message in about 8 % of the groups. Each has at least two
      // messages, so the number stays above zero.
      if (random() < 0.08) {
        core.db.run(
          'UPDATE members SET last_read_seq = last_read_seq - 1 WHERE conversation_id = ? AND email = ?',
          id,
          marte,
        )
      }
    })
  })
}

/** `count` messages of small exchanges between these people, the last one shortly before `end`. */
function chatter(end: number, count: number, people: string[], random: Random): Row[] {
  const times = workingTimes(end, count, random)
  const rows: Row[] = []
  while (rows.length < count) {
    // The speakers are counted on from a random person and wrap round: in a group of two, c is the
    // same person as a.
    const first = Math.floor(random() * people.length)
    const start = rows.length
    for (const { speaker, text } of exchange(random)) {
      // Cuts the last exchange short, so there are exactly as many rows as times.
      if (rows.length === count) break
      rows.push({
        sender: people[(first + speaker) % people.length]!,
        body: text,
        at: times[rows.length]!,
        replyTo: speaker > 0 && random() < 0.08 ? start + 1 : undefined,
      })
    }
  }
  return rows
}

const MINUTE_MS = 60_000

/** Ascending times before `end`, on working days between five and four o'clock (UTC). */
function workingTimes(end: number, count: number, random: Random): number[] {
  const times: number[] = []
  let at = end
  while (times.length < count) {
    // Walks backwards from `end`. Seven steps in ten are at most 4 minutes and the rest at most
    // 40, which gives bursts with pauses between.
    at -= Math.ceil((random() < 0.7 ? 4 : 40) * random() * MINUTE_MS)
    const date = new Date(at)
    // The first time found, the newest, is kept at any hour, so that a conversation ends close to
    // `end`.
    if (times.length && (date.getUTCHours() < 5 || date.getUTCHours() > 15 || date.getUTCDay() === 0)) {
      // Wednesday 17:20 goes to 15:50 the same day, and Wednesday 04:58 to 15:50 on Tuesday.
      // `Date.UTC` turns day 0 into the last day of the month before.
      at = Date.UTC(
        date.getUTCFullYear(),
        date.getUTCMonth(),
        date.getUTCDate() - (date.getUTCHours() > 15 && date.getUTCDay() !== 0 ? 0 : 1),
        15,
        50,
      )
    }
    times.push(at)
  }
  // They were gathered newest first, while the rows need the oldest first.
  return times.reverse()
}
