import { withoutNulls } from '../values.ts'
import { refusePage, type ApiClient } from './client.ts'
import type { Conversation } from './types.ts'

/** `unchanged`: the server still has what belongs to the entity tag. */
export async function getManifest(
  client: ApiClient,
  company: string,
  etag: string,
): Promise<'unchanged' | { manifest: unknown; etag: string }> {
  const response = await client.get('/api/chat-app/manifest', {
    query: { company, vocab: 2 },
    headers: etag ? { 'If-None-Match': etag } : {},
    raw: true,
  })
  if (response.status === 304) return 'unchanged'
  refusePage(response)
  return { manifest: withoutNulls(await response.json()), etag: response.headers.get('etag') ?? '' }
}

/** A page that the company's server describes. */
export const fetchServerScreen = (client: ApiClient, company: string, slug: string): Promise<unknown> =>
  client.get(`/api/chat-app/screens/${encodeURIComponent(slug)}`, { query: { company, vocab: 2 } })

/** A group or channel made after one of the company's templates. */
export function createChatAppChannel(
  client: ApiClient,
  company: string,
  channel: { template_key: string; title: string; member_emails: string[] },
): Promise<{ conversation?: Conversation }> {
  return client.post('/api/chat-app/channels', channel, { query: { company } })
}
