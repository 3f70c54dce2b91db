import type { ApiClient } from '../api/client.ts'

/** What notifications ask of the company feed. */
export type Feed = {
  /** Shows what a link of the feed leads to. Answers false for any other link. */
  open(link: string, baseUrl: string): boolean
  /** Tells the authors that the person has read their post. */
  acknowledge(client: ApiClient, company: string, post: string): Promise<unknown>
}

/** A workspace without a feed. */
export const noFeed: Feed = {
  open: () => false,
  acknowledge: async () => {
    throw new Error('the workspace has no feed')
  },
}
