/** What a key costs in the search for people, where everybody has five thousand colleagues. */
import type { DirectoryMember } from '../chat-core/api/types.ts'
import { rankMembers } from '../chat-core/text/people.ts'
import type { Measurement } from './measurement.ts'

/**
 * About 33.3 ms, at 60 frames a second.
 */
const TWO_FRAMES_MS = 2000 / 60
const FIRST = ['Kari', 'Ola', 'Åse', 'Per', 'Anne', 'Bjørn', 'Ingrid', 'Jonas', 'Øyvind', 'Tariq', 'Lina']
const LAST = ['Nordmann', 'Hansen', 'Østby', 'Lie', 'Berg', 'Vik', 'Dahl', 'Sæther', 'Solberg', 'Krogh']

export default function measurePeople(): Measurement[] {
  // Eleven first and ten last names pair up in 110 ways before they repeat; the number at the end
  // keeps the names apart.
  const colleagues = Array.from({ length: 5000 }, (_, index): DirectoryMember => ({
    email: `person.${index}@solbakken.example`,
    name: `${FIRST[index % FIRST.length]} ${LAST[index % LAST.length]} ${index}`,
    company_slug: 'solbakken',
    company_name: 'Solbakken Bakeri',
  }))
  // What a first call does once is not charged to a key.
  rankMembers(colleagues, '')
  // Each text as it grows under typing: østby gives ø, øs, øst, østb and østby. That makes 29
  // queries in all.
  const queries = ['kari nordmann', 'østby', 'an', 'solbakken'].flatMap(text =>
    Array.from(text, (_, index) => text.slice(0, index + 1)))
  const times = queries.map(query => {
    const began = performance.now()
    rankMembers(colleagues, query)
    return performance.now() - began
  })
  const slowest = Math.max(...times)
  return [{
    what: 'people search among 5,000 colleagues, the slowest key',
    value: `${slowest.toFixed(1)} ms`,
    aim: 'under 2 frames',
    reached: slowest < TWO_FRAMES_MS,
  }]
}
