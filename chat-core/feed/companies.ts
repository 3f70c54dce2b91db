/** The walls of several companies, asked side by side. One that fails leaves the others alone. */
import type { ApiClient } from '../api/client.ts'
import {
  fetchFeedPage, fetchFeedTags, fetchFeedUnread, markFeedWallSeen, type FeedPost, type FeedTag,
} from '../api/feed.ts'
import { runWithConcurrency, uniqueBy } from '../flights.ts'
import { mergeFeedPosts } from './posts.ts'
import { mergeFeedTags } from './tags.ts'

/** Where the next page of each company begins; '' is at the newest post. */
export type FeedCursors = Readonly<Record<string, string>>

const AT_ONCE = 6

/** `next` and `failed` are left out when there are none. With cursors, only companies that have one are asked. */
export async function fetchFeedPosts(
  client: ApiClient,
  companies: readonly string[],
  cursors?: FeedCursors,
  tags: readonly string[] = [],
): Promise<{ posts: FeedPost[]; next?: FeedCursors; failed?: string[] }> {
  const asked = unique(companies).filter(company => !cursors || Object.hasOwn(cursors, company))
  const pages = await each(asked, company => fetchFeedPage(client, company, cursors?.[company], tags))
  const next = pages.flatMap(({ company, answer }) => (answer?.next ? [[company, answer.next]] : []))
  const failed = pages.filter(({ answer }) => !answer).map(({ company }) => company)
  return {
    posts: mergeFeedPosts([], pages.flatMap(({ answer }) => (answer ? [...answer.pinned, ...answer.posts] : []))),
    ...(next.length > 0 && { next: Object.fromEntries(next) }),
    ...(failed.length > 0 && { failed }),
  }
}

export async function fetchAllFeedTags(client: ApiClient, companies: readonly string[]): Promise<FeedTag[]> {
  const lists = await each(unique(companies), company => fetchFeedTags(client, company))
  return mergeFeedTags(lists.map(({ answer }) => answer ?? []))
}

export async function fetchFeedUnreadTotals(
  client: ApiClient,
  companies: readonly string[],
): Promise<{ total: number; byCompany: Record<string, number>; failed?: string[] }> {
  const counts = await each(unique(companies), company => fetchFeedUnread(client, company))
  const known = counts.flatMap(({ company, answer }) => (answer === null ? [] : [[company, answer] as const]))
  const failed = counts.filter(({ answer }) => answer === null).map(({ company }) => company)
  return {
    total: known.reduce((sum, [, count]) => sum + count, 0),
    byCompany: Object.fromEntries(known),
    ...(failed.length > 0 && { failed }),
  }
}

/** Tells each wall that the person has seen its posts. Nobody misses a call that fails: the next load makes it again. */
export async function markFeedWallsSeen(client: ApiClient, posts: readonly FeedPost[]): Promise<void> {
  const walls = posts.flatMap(({ company_slug: company, wall_kind: kind = 'company', wall_key: key }) => {
    if (!company || (kind !== 'company' && !key)) return []
    return [{ company, wall: kind === 'company' ? '' : `${kind}:${key}` }]
  })
  const distinct = uniqueBy(walls, ({ company, wall }) => `${company} ${wall}`)
  await Promise.allSettled(distinct.map(({ company, wall }) => markFeedWallSeen(client, company, wall)))
}

const unique = (companies: readonly string[]) => [...new Set(companies)].filter(Boolean)

/** Answers in the order of the companies, with null for one that failed. */
const each = <Answer>(companies: readonly string[], ask: (company: string) => Promise<Answer>) =>
  runWithConcurrency(
    companies,
    async company => ({ company, answer: await ask(company).catch(() => null) }),
    { concurrency: AT_ONCE },
  )
