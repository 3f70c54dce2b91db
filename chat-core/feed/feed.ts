import type { ApiClient } from '../api/client.ts'
import { ackFeedPost } from '../api/feed.ts'
import { isFeedPostLink, parseFeedPostLink } from './links.ts'
import type { FeedOpenRequestStore } from './requests.ts'

/** What notifications ask of the company feed. */
export type Feed = {
  /** Shows what a link of the feed leads to. Answers false for any other link. */
  open(link: string, baseUrl: string): boolean
  /** Tells the authors that the person has read their post. */
  acknowledge(client: ApiClient, company: string, post: string): Promise<unknown>
}

export const createFeed = (requests: FeedOpenRequestStore): Feed => ({
  open(link, baseUrl) {
    if (!isFeedPostLink(link, baseUrl)) return false
    requests.getState().request(parseFeedPostLink(link, baseUrl))
    return true
  },
  acknowledge: ackFeedPost,
})
