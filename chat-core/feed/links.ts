import { environments } from '../api/environments.ts'

const FEED_PATH = '/s/zuriruruz'

/** `wall`: '' is the company's. */
export type FeedPostLink = { company: string; wall: string; postId: string }

/** Whether a link leads to the company feed, with or without a post. */
export const isFeedPostLink = (link: string, baseUrl?: string): boolean => feedUrl(link, baseUrl) !== null

/** The post that a link of the feed names; null when it names none. */
export function parseFeedPostLink(link: string, baseUrl?: string): FeedPostLink | null {
  const query = feedUrl(link, baseUrl)?.searchParams
  const read = (name: string) => query?.get(name)?.trim() ?? ''
  return read('doc') ? { company: read('client'), wall: read('wall'), postId: read('doc') } : null
}

function feedUrl(link: string, baseUrl = environments[0]!.baseUrl): URL | null {
  const text = link.trim()
  if (!text || !URL.canParse(text, baseUrl)) return null
  const url = new URL(text, baseUrl)
  return url.pathname.replace(/\/+$/, '') === FEED_PATH ? url : null
}
