/*
 * Checks message search from a signed-in chat to its hits, and then the cache, the snippet filter
 * and the status texts of a search field. The first test sends requests through a wire that counts
 * them, which tells a search on the server from one on this device. Its steps share one workspace
 * and build on each other: messages, counts and faults stay for the steps that follow. The other
 * tests call their functions directly, without a server.
 */
import { expect, test } from 'vitest'
import { accountId } from '../../common/account.ts'
import type { ConversationRef } from '../api/types.ts'
import { createWire, directWith, INGRID, JONAS, sessionOf } from '../chat/testing/client.ts'
import { withWorkspace } from '../chat/testing/office.ts'
import { noSecureEngine, withoutKeys, type SecureEngine } from '../secure/engine.ts'
import { filterHitsBySnippet, SearchHitCache, searchStatusLine } from './hits.ts'
import { createMessageSearch, searchCompaniesFor, type SearchHit } from './messageSearch.ts'

const office = withWorkspace()

/** Keys with one text that this device has kept. */
function keeping(ref: ConversationRef, text: string, at: string): SecureEngine {
  return {
    ...noSecureEngine,
    forAccount: account => ({
      ...withoutKeys,
      search(query, only = ref) {
        // The query isn't folded here, so the tests have to search in lower case. A search of
        // everything leaves `only` at its default and matches; the account must be the id of the
        // signed-in person.
        const isFound = text.toLowerCase().includes(query) && only === ref && account === accountId(sessionOf(INGRID))
        return isFound ? [{ conversationRef: ref, seq: 4, record: { text, sender: JONAS, at } }] : []
      },
    }),
  }
}

test('everything is searched at once: each company on the server, secure conversations here alone', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const ref = directWith(chat, JONAS)
  const secure = chat.getState().conversations.find(row => row.mode === 'secure' && row.company_slug === 'direct')!
  const { searchMessages } = createMessageSearch(chat, {
    secure: keeping(secure.conversation_id, `${'Bla '.repeat(25)}Marsipankake til alle`, '2020-01-01T00:00:00Z'),
  })
  office.write(JONAS, ref, 'Marsipankaken står klar')
  const { hits, isWhole } = await searchMessages(' marsipankake ')
  expect(isWhole).toBe(true)
  expect(hits).toMatchObject([
    { conversation_id: ref, company_slug: 'direct', snippet: 'Marsipankaken står klar' },
    { conversation_id: secure.conversation_id, message_seq: 4, local: true },
  ])
  // 25 times «Bla » is 100 characters, so the match is at 100 and the snippet starts at 40, where
  // a «Bla » begins. The text ends at 121, well within the 160 characters.
  expect(hits[1]!.snippet).toMatch(/^…Bla .*Marsipankake til alle$/)
  // One request each for direct and the two other companies that have conversations.
  expect(wire.count('/search')).toBe(3)

  // Pasted from a Mac, its letters come in pieces.
  office.write(JONAS, ref, 'Kafé Måken ringte')
  expect((await searchMessages('Kafé Måken'.normalize('NFD'), { conversationId: ref })).hits).toHaveLength(1)

  expect((await searchMessages('marsipan', { conversationId: secure.conversation_id })).hits).toHaveLength(1)
  expect((await searchMessages(' m ')).hits).toEqual([])
  // Only the search for «Kafé Måken» has added a request; the secure conversation and the query of
  // one letter asked nothing.
  expect(wire.count('/search')).toBe(4)

  // Nobody shall read that something was never written because the server couldn't look.
  const { faults } = office.workspace
  faults.add({ path: '/search', query: 'company=direct', status: 503, times: 1 })
  expect(await searchMessages('marsipan')).toMatchObject({ hits: [{ local: true }], isWhole: false })
  // Without `times` this fault lasts for the rest of the test. The hit on this device still saves
  // the search of everything, while «kanelbolle» is found nowhere and rejects.
  faults.add({ path: '/search', status: 503 })
  await expect(searchMessages('marsipan', { conversationId: ref })).rejects.toMatchObject({ status: 503 })
  expect((await searchMessages('marsipan')).hits).toHaveLength(1)
  await expect(searchMessages('kanelbolle')).rejects.toMatchObject({ status: 503 })
})

test('only companies with something to find are asked', () => {
  const companies = [{ slug: 'a', name: 'A' }, { slug: 'b', name: 'B' }]
  expect(searchCompaniesFor(companies, [])).toEqual(['a', 'b', 'direct'])
  expect(searchCompaniesFor(companies, [{ conversation_id: 'b:1' }])).toEqual(['b', 'direct'])
})

const hit = (snippet: string): SearchHit => ({ conversation_id: 'a:1', message_seq: 1, company_slug: 'a', snippet })

test('a search field remembers its last answers', () => {
  const cache = new SearchHitCache(2)
  cache.set('Kake', [hit('kake')])
  cache.set('brød', [], 'a:1')
  // Reading moves «kake» behind «brød», so «bolle» pushes out «brød» though it was stored later.
  expect(cache.get('  KAKE ')).toHaveLength(1)
  cache.set('bolle', [])
  expect([cache.size, cache.get('brød', 'a:1'), cache.get('kake')]).toEqual([2, undefined, [hit('kake')]])
  // The server answers each of them something else.
  cache.set('far', [])
  expect([cache.get('får'), cache.get(' FAR')]).toEqual([undefined, []])
  expect(filterHitsBySnippet([hit('Blåbærkake'), hit('Brød')], 'blabær')).toHaveLength(1)
  // A blank query folds to '', which every snippet includes; the filter answers nothing instead of
  // all.
  expect(filterHitsBySnippet([hit('Brød')], ' ')).toEqual([])
})

test.each([
  [{ query: ' a ' }, 'Skriv minst 2 tegn.'],
  [{ query: 'kake', hits: 3, error: 'nede' },
    'Søket kunne ikke fullføres: nede Treffene under er fra forrige svar.'],
  [{ query: 'kake', searching: true }, 'Søker…'],
  [{ query: 'kake', searching: true, hits: 2 }, ''],
  [{ query: ' kake ' }, 'Ingen meldinger inneholder «kake».'],
  [{ query: 'kake', hits: 1, stale: true }, 'Viser forrige svar.'],
])('%j says "%s"', (state, text) =>
  expect(searchStatusLine({ hits: 0, searching: false, ...state }).text).toBe(text))
