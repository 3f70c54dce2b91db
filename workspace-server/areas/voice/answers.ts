/** What the assistant says and does in a call. The chats that it tells of are the person's own. */
import type { AssistantEvent, Question } from '../../core/assistant.ts'
import type { ConversationRow } from '../../core/conversations.ts'
import type { Core } from '../../core/core.ts'

/** The pages that the person's app can open. */
export type Destination = { id: string; label: string }

/** An answer for something that was said in a call, or null when there is none of its own. */
export function spokenAnswer(core: Core, question: Question): Iterable<AssistantEvent> | null {
  if (!question.call) return null
  // `Hva er nytt?` becomes `Hva er nytt`. Patterns that catch a name or a text to the end would
  // otherwise take the punctuation along.
  const said = question.prompt.trim().replace(/[\s.!?]+$/, '')
  for (const [pattern, answer] of ANSWERS) {
    const found = pattern.exec(said)
    // Drops the whole match and keeps the captured parts, with an empty string for a group that
    // took no part.
    if (found) return answer(core, question, found.slice(1).map(part => part ?? ''))
  }
  return null
}

type Answer = (core: Core, question: Question, parts: string[]) => Iterable<AssistantEvent>

/**
 * The first pattern that fits wins, so the one for chats has to stand above the one for pages:
 * `vis samtalen med Kari` fits both, and the latter would look for a page called `samtalen med
 * Kari`. The arrow functions run only when something is answered, by which time `token` further
 * down has been set.
 */
const ANSWERS: readonly [RegExp, Answer][] = [
  [/^hva er nytt/i, news],
  [/^hva (?:sa|skrev|sier) (\p{L}+)/iu, lastWords],
  [/^(?:svar|skriv til|si til) (\p{L}+)(?: at| :|:)? (.+)$/iu, draft],
  [/^(?:åpne|vis) (?:samtalen|chatten) med (\p{L}+)/iu, openChat],
  [/^(?:nuvra[, ]+)?(?:gå til|bytt til|åpne siden|vis siden|åpne|vis) (.+?)(?: takk)?$/i, openPage],
  [/^(?:ja|jo|ok|greit)?,? ?send (?:den|det|meldingen|svaret)/i, () => [token('Greit.')]],
  [/^(?:nei|avbryt|slett)|ikke send|send den ikke/i, () => [{ event: 'draft_discarded' }, token('Da lar jeg det være.')]],
]

const token = (text: string): AssistantEvent => ({ event: 'token', text })

/** Nothing of secure chats is ever told. */
const openRows = ({ conversations }: Core, me: string) =>
  conversations.rows(me, { archived: false }).filter(row => row.mode !== 'secure')

function news(core: Core, { me }: Question): AssistantEvent[] {
  const unread = openRows(core, me).filter(row => row.unread_count > 0)
  // Chats are counted, not messages. The first unread row is told as the latest, so this leans on
  // `conversations.rows` giving the newest first.
  const [first] = unread
  if (!first) return [token('Ingenting nytt. Du har lest alt.')]
  const chats = unread.length === 1 ? 'én samtale' : `${unread.length} samtaler`
  return [token(`Du har uleste meldinger i ${chats}. Sist skrev noen i ${first.display_title}.`)]
}

/** The direct chat with whoever has that first name; colleagues of the company first. */
function directWith(core: Core, { company, me }: Question, name: string): ConversationRow | undefined {
  // The person asking is a participant too and must be skipped, or their own first name would
  // match all their direct chats.
  const rows = openRows(core, me).filter(row =>
    row.kind === 'direct' && row.participants.some(one => one.member_email !== me && hasName(one.display_name, name)))
  return rows.find(row => row.company_slug === company) ?? rows[0]
}
/**
 * Only the first word of the full name counts, whatever the case: `anne` finds `Anne Marie`, but
 * `marie` doesn't.
 */
const hasName = (fullName: string, name: string) => fullName.toLowerCase().split(' ')[0] === name.toLowerCase()

function lastWords(core: Core, question: Question, [name = '']: string[]): AssistantEvent[] {
  // Goes by who wrote last in each chat, groups included. Once somebody else has answered there,
  // the earlier words are no longer found.
  const row = openRows(core, question.me).find(one => {
    const author = one.participants.find(member => member.member_email === one.last_message_by)
    return author && author.member_email !== question.me && hasName(author.display_name, name)
  })
  if (!row) return [token(`Jeg finner ikke noe nytt fra ${name}.`)]
  return [token(`${capital(name)} skrev: ${row.last_message_preview?.split('\n')[0]}`)]
}

function draft(core: Core, question: Question, [name = '', text = '']: string[]): AssistantEvent[] {
  const row = directWith(core, question, name)
    ?? openRows(core, question.me).find(one => one.title?.toLowerCase() === name.toLowerCase())
  if (!row) return [token(`Jeg finner ingen samtale med ${name}.`)]
  // The closing punctuation was stripped from what was said, so a full stop is put on: `svar Kari
  // at jeg kommer` gives `Jeg kommer.`
  const body = `${capital(text)}.`
  // Nothing is sent here: the draft goes out as an event, followed by the question whether to send
  // it.
  return [
    { event: 'draft', company: row.company_slug, conversation_id: row.conversation_id, recipient: row.display_title, body },
    token(`Jeg har skrevet til ${capital(name)}. Skal jeg sende det?`),
  ]
}

function openChat(core: Core, question: Question, [name = '']: string[]): AssistantEvent[] {
  const row = directWith(core, question, name)
  if (!row) return [token(`Jeg finner ingen samtale med ${name}.`)]
  return [
    { event: 'open_chat', company: row.company_slug, conversation_id: row.conversation_id },
    token(`Her er samtalen med ${row.display_title}.`),
  ]
}

function openPage(_: Core, { destinations = [] }: Question, [name = '']: string[]): AssistantEvent[] {
  // An app that opens pages by itself has named none.
  if (destinations.length === 0) return [token('Greit.')]
  // The whole label has to match, apart from case; part of one isn't enough.
  const found = destinations.find(({ label }) => label.toLowerCase() === name.toLowerCase())
  return found ? [{ event: 'navigate', destination_id: found.id }, token(`Her er ${found.label}.`)] : [token(`Jeg finner ikke ${name}.`)]
}

/**
 * `charAt` gives an empty string for empty text, so that comes back empty.
 */
const capital = (text: string) => text.charAt(0).toUpperCase() + text.slice(1)
