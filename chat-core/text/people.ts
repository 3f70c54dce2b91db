/** Finding people by what somebody types: part of a name, initials, an address or a company. */
import type { Company, Conversation, DirectoryMember } from '../api/types.ts'
import { foldForSearch, searchWords } from './fold.ts'
import { displayNameFromEmail, inNorwegianOrder } from './names.ts'

export function memberDisplayName(member: DirectoryMember): string {
  return (member.name || member.display_name || '').trim() || displayNameFromEmail(member.email)
}

/** Null when a word of the query doesn't fit the member at all. */
export function memberQueryScore(member: DirectoryMember, query: string): number | null {
  return scoreWords(foldMember(member), searchWords(query))
}

/** How well one folded word fits a member; 0 when it doesn't. */
function scoreWord({ all, name, initials, local, email, companies }: FoldedMember, word: string): number {
  if (!all.includes(word)) return 0
  const wordStart = ` ${word}`
  if (name === wordStart) return 120
  if (name.startsWith(wordStart)) return 100
  if (name.includes(wordStart)) return 90
  if (local.includes(wordStart)) return 80
  if ((word.length === 2 || word.length === 3) && initials.startsWith(word)) return 70
  if (name.includes(word)) return 60
  if (email.split('@', 1)[0]!.includes(word) || (/[@.]/.test(word) && email.includes(word))) return 40
  return word.length >= 2 && companies.includes(wordStart) ? 20 : 0
}

export type RankOptions = {
  companySlug?: string
  /** E-mails, the most recent first. */
  recent?: readonly string[]
  limit?: number
}

/** The members that fit, the best first, then those one talked to last, then by name. */
export function rankMembers(
  members: readonly DirectoryMember[],
  query: string,
  { companySlug = '', recent = [], limit = 0 }: RankOptions = {},
): DirectoryMember[] {
  const words = searchWords(query)
  const recency = new Map(recent.map((email, index) => [email.toLowerCase(), recent.length - index]))
  const ranked = peopleByName(members, companySlug === 'direct' ? '' : companySlug).flatMap(({ email, member, folded }) => {
    const score = scoreWords(folded, words)
    return score === null ? [] : [{ member, score, recency: recency.get(email) ?? 0 }]
  })
  // Those who are equal stay in the order of their names.
  ranked.sort((a, b) => b.score - a.score || b.recency - a.recency)
  return (limit > 0 ? ranked.slice(0, limit) : ranked).map(({ member }) => member)
}

/** Whom I last had a direct conversation with, the newest first. */
export function recentDirectContacts(conversations: readonly Conversation[], me: string, limit = 12): string[] {
  const contacts = conversations
    .filter(conversation => conversation.kind === 'direct')
    .flatMap(({ participants = [], last_message_at }) =>
      participants.map(({ member_email }) => ({ email: member_email, at: last_message_at ?? '' })),
    )
    .filter(({ email }) => email.toLowerCase() !== me.toLowerCase())
    .sort((a, b) => (a.at === b.at ? 0 : a.at < b.at ? 1 : -1))
  const newest = new Map<string, string>()
  for (const { email } of contacts) {
    if (!newest.has(email.toLowerCase())) newest.set(email.toLowerCase(), email)
  }
  return [...newest.values()].slice(0, limit)
}

export type ConcurrentRunner = <Item, Result>(
  items: readonly Item[],
  worker: (item: Item) => Promise<Result>,
  options: { key: (item: Item) => string },
) => Promise<Result[]>

/**
 * Everybody in the person's companies but the person. A company that can't be reached contributes nobody;
 * when none can, the first failure is passed on.
 */
export async function loadDirectoryAcrossCompanies(
  companies: readonly Company[],
  me: string,
  fetchDirectory: (slug: string) => Promise<{ members?: DirectoryMember[] } | null>,
  run: ConcurrentRunner,
): Promise<DirectoryMember[]> {
  const failures: unknown[] = []
  const lists = await run(
    companies,
    async company => {
      try {
        const members = (await fetchDirectory(company.slug))?.members ?? []
        return members.map(member => ({
          ...member,
          name: member.name || member.display_name,
          company_slug: company.slug,
          company_name: company.name,
        }))
      } catch (error) {
        failures.push(error)
        return []
      }
    },
    { key: company => company.slug },
  )
  if (failures.length > 0 && failures.length === lists.length) throw failures[0]
  const directory = new Map<string, DirectoryMember>()
  for (const member of lists.flat()) {
    if (member.email !== me) directory.set(`${member.company_slug}:${member.email}`, member)
  }
  return [...directory.values()]
}

type Person = { email: string; member: DirectoryMember; folded: FoldedMember }

// Folding and sorting five thousand names takes longer than a key press may, so it is done once for each list.
const sorted = new WeakMap<readonly DirectoryMember[], Map<string, Person[]>>()

/** Everybody once, in the company that is given or in all of them. */
function peopleByName(members: readonly DirectoryMember[], company: string): Person[] {
  const lists = sorted.get(members) ?? new Map<string, Person[]>()
  sorted.set(members, lists)
  const known = lists.get(company)
  if (known) return known
  const people = new Map<string, DirectoryMember>()
  for (const member of members) {
    if (company && member.company_slug !== company) continue
    const email = member.email.toLowerCase()
    const other = people.get(email)
    if (!other || (!hasName(other) && hasName(member))) people.set(email, member)
  }
  const list = [...people]
    .map(([email, member]) => ({ email, member, name: memberDisplayName(member), folded: foldMember(member) }))
    .sort((a, b) => inNorwegianOrder(a.name, b.name))
  lists.set(company, list)
  return list
}

const hasName = (member: DirectoryMember) => Boolean(member.name || member.display_name)

function scoreWords(member: FoldedMember, words: readonly string[]): number | null {
  if (words.length === 0) return 0
  let sum = member.name.startsWith(` ${words.join(' ')}`) ? 50 : 0
  for (const word of words) {
    const score = scoreWord(member, word)
    if (score === 0) return null
    sum += score
  }
  return sum
}

/** Texts with a blank before each word, so that " ka" is found where a word begins with "ka". */
type FoldedMember = {
  name: string
  initials: string
  local: string
  email: string
  companies: string
  /** Most members don't fit, and this tells so at once. */
  all: string
}

function foldMember(member: DirectoryMember): FoldedMember {
  const name = ` ${foldForSearch(memberDisplayName(member))}`
  const initials = name.replace(/ (.?)[^ ]*/g, '$1')
  const email = foldForSearch(member.email)
  const local = ` ${email.split('@', 1)[0]!.replace(/[._-]+/g, ' ')}`
  const companies = ` ${foldForSearch([member.company_name, ...(member.companies ?? [])].join(' '))}`
  return { name, initials, local, email, companies, all: [name, initials, email, companies].join('\n') }
}
