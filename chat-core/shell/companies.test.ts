import { expect, test } from 'vitest'
import type { Conversation } from '../api/types.ts'
import { companyFilterLabel, companyFolders, isNarrowed } from './companies.ts'
import type { CompanyRequest } from './shell.ts'

const companies = [...'abcdefg'].map(slug => ({ slug, name: `${slug.toUpperCase()}${slug} AS` }))
const rows = (company: string, count: number, more: Partial<Conversation> = {}): Conversation[] =>
  Array.from({ length: count }, (_, index) => ({
    conversation_id: `${company}:${index}`,
    company_slug: company,
    kind: 'group',
    unread_count: 1,
    ...more,
  }))

test('the busiest companies have folders, and so has the one that is chosen', () => {
  const conversations = [
    ...companies.flatMap(({ slug }, index) => rows(slug, index)),
    ...rows('a', 9, { archived: true }),
    ...rows('a', 9, { kind: 'direct' }),
    ...rows('g', 2, { kind: 'portal', unread_count: 4 }),
  ]
  const folders = (current: string) =>
    companyFolders(companies, conversations, { current, unread: 30 }).map(({ label, unread }) => `${label} ${unread}`)
  expect(folders('')).toEqual(['Alle 30', 'Kundechat 8', 'Gg 14', 'Ff 5', 'Ee 4', 'Dd 3', 'Cc 2'])
  expect(folders('a').slice(-2)).toEqual(['Cc 2', 'Aa 0'])
})

const onSelect = () => {}
const several = (...values: string[]): CompanyRequest => ({ mode: 'multi', values, onValues: onSelect })
const filter = (value: string, allowAll = true): CompanyRequest => ({ mode: 'filter', value, onSelect, allowAll })

test.each<[CompanyRequest, string, boolean]>([
  [{ mode: 'home' }, 'Bb AS', false],
  [filter(''), 'Alle selskaper', false],
  [filter('direct'), 'Direktemeldinger', true],
  [filter('a'), 'Aa AS', true],
  [filter('gone'), 'gone', true],
  [filter('a', false), 'Aa AS', false],
  [several(), 'Ingen selskaper valgt', true],
  [several('a'), 'Aa AS', true],
  [several('a', 'b'), '2 selskaper', true],
  [several(...'abcdefg'), 'Alle selskaper', false],
])('%o is called %s', (request, label, narrowed) => {
  expect(companyFilterLabel(request, companies, 'b')).toBe(label)
  expect(isNarrowed(request, companies)).toBe(narrowed)
})
