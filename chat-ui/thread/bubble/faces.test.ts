/*
 * Checks what `faceOf` makes of a message: which words are left to read, and whether a view stands
 * with them. The helper `face` builds a message around a text and finds its link with
 * `linkInMessage`. The tables hold texts that get a view and links that must stay plain, and the
 * last tests cover previews and cards.
 */
import { expect, test } from 'vitest'
import { ENVIRONMENTS, MAP_SEARCH_PAGE } from '../../../common/settings.ts'
import type { Message } from '../../../chat-core/api/types.ts'
import { composerPrefsOf } from '../../../chat-core/profile/preferences.ts'
import { linkInMessage } from '../../../chat-core/text/markup.ts'
import { faceOf } from './faces.tsx'

const BASE = ENVIRONMENTS.stage
const PAY = `${BASE}/s/zelto-pay?payment=p-1`
const TASK = `${BASE}/tasks?doc=8`
const preview = { url: 'https://example.com/', title: 'Et sted' }

/**
 * `fields` is spread last and can replace any of the defaults, such as adding a card or a link
 * preview.
 */
function face(text: string, fields: Partial<Message> = {}, linkPreviews = true) {
  const message: Message = {
    message_seq: 1, conversation_id: 'a:1', sender_email: '', body: text, created_at: '', ...fields,
  }
  const preferences = composerPrefsOf({ linkPreviews })
  return faceOf({ message, text, link: linkInMessage(text), mine: false, baseUrl: BASE, preferences })
}

// Brackets around a link go with it, while the full stop after them stays: "Melet venter (…)."
// leaves "Melet venter.". Below a contact or a place, only the lines that the card itself shows
// are taken away.
test.each([
  [`Her er den: ${PAY}.`, 'Her er den:.'],
  [`Melet venter (${PAY}).`, 'Melet venter.'],
  [`Melet venter [${PAY}]`, 'Melet venter'],
  [PAY, ''],
  [`Pakken står stille.\nGodkjenn eller avvis:\n${BASE}/kundeservice?approval=a-1`, 'Pakken står stille.'],
  [`Bør sperres.\nAvgjør i Zelto:\n${BASE}/kredittkontroll?case=k-1`, 'Bør sperres.'],
  [`🔔 Forfalt\nKafé Måken (10020)\n${BASE}/kredittkontroll?doc=10020`, ''],
  ['🔔 Forfalt\nKafé Måken (10020)\nSelskap: solbakken', ''],
  [`Hvem tar denne? ${TASK}`, 'Hvem tar denne?'],
  [`📍 Kontoret\n${MAP_SEARCH_PAGE}?api=1&query=62.4,6.1`, ''],
  [`📍 Kontoret\n${MAP_SEARCH_PAGE}?api=1&query=62.4,6.1\n\nRing på to ganger`, 'Ring på to ganger'],
  ['👤 Kari Moe\n+47 911 22 333 · kari@x.no', ''],
  ['👤 Kari Moe\nkari@x.no\n911 22 333', ''],
  ['👤 Kari Moe\n(+47) 911 22 333 · kari@x.no\nHun er sint.\n\nRing henne!', 'Hun er sint.\n\nRing henne!'],
  ['👤 Kari Moe\n911 22 333\nHun er sint, ring henne før kl. 12\nBestilt 12.03.2026', 'Hun er sint, ring henne før kl. 12\nBestilt 12.03.2026'],
  ['👤 Kari Moe\nSentralbord: 911 22 333', 'Sentralbord: 911 22 333'],
])('%j leaves the words %j', (text, words) => {
  // `expect.anything()` refuses null, so a text that is merely shortened, without a view, fails.
  expect(face(text)).toMatchObject({ text: words, view: expect.anything() })
})

// Each row spoils one condition for a card, and the text has to come back untouched.
test.each([
  ['another environment', PAY.replace('stage', 'prod')],
  ['somebody\'s name in it', PAY.replace('//', '//kari@')],
  ['no encryption', PAY.replace('https', 'http')],
  ['no alert around its customer', `Se her: ${BASE}/kredittkontroll?doc=10020`],
  ['code', `Slik:\n\`\`\`\n${PAY}\n\`\`\``],
])('a link with %s is a link', (_, text) => {
  // Unlike toMatchObject above, this also fails if `wide` or `alone` is set.
  expect(face(text)).toEqual({ text, view: null })
})

test('who wants no previews still sees tasks and orders', () => {
  expect(face('Se her', { link_preview: preview }).view).not.toBeNull()
  expect(face('Se her', { link_preview: preview }, false).view).toBeNull()
  // The preference is read by the face for ordinary previews alone; the one for tasks and orders
  // comes before it and doesn't ask.
  expect(face('Se her', { link_preview: { url: TASK } }, false).view).not.toBeNull()
})

test('a card speaks for the whole message, and a broken one doesn\'t hide its words', () => {
  const card = { blocks: [{ type: 'note', text: 'Hei' }] }
  // The card is asked first and is wide, so neither the payment link nor the preview adds
  // anything.
  expect(face(`Tallene ${PAY}`, { card, link_preview: preview })).toMatchObject({ text: '', wide: true })
  // A card without blocks gives no face, and the message falls back to its words.
  expect(face('Tallene', { card: { blocks: [] } })).toEqual({ text: 'Tallene', view: null })
})
