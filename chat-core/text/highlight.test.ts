import { expect, test } from 'vitest'
import { highlightMatches } from './highlight.ts'

const marked = (text: string, query: string) =>
  highlightMatches(text, query).map(run => (run.hit ? `[${run.text}]` : run.text)).join('')

test.each([
  ['Åse Østby', 'øst åse', '[Åse] [Øst]by'],
  ['Åse Østby', 'ost', 'Åse [Øst]by'],
  ['Bjørn Sæther', 'saet', 'Bjørn [Sæt]her'],
  ['Bjørn Sæther', 'sa', 'Bjørn [Sæ]ther'],
  ['Cafe\u0301 Måken 🥐 kafé', 'cafe ka', '[Cafe\u0301] Måken 🥐 [ka]fé'],
  ['faktura og fakturaer', 'faktura fakturaer', '[faktura] og [fakturaer]'],
  ['Ingen treff', 'i kake', 'Ingen treff'],
  ['', 'kake', ''],
])('"%s" searched for "%s" shows "%s"', (text, query, shown) => expect(marked(text, query)).toBe(shown))
