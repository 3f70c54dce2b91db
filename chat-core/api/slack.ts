/** What the workspace fetches from somebody's Slack. It belongs to the person, so no company is named. */
import { isRecord } from '../values.ts'
import { listIn } from './answers.ts'
import type { ApiClient } from './client.ts'

export type SlackStatus = {
  /** The workspace has Slack at all. */
  configured?: boolean
  /** The person has. */
  connected?: boolean
  accounts?: readonly { team_id?: string; team_name?: string | null; connected?: boolean }[] | null
  /** Changes with whatever changes in the person's Slack. Some servers leave it out. */
  change_counter?: number | null
}
export type SlackConversation = {
  id: string
  /** `im`, `mpim`, `private` or `public`. */
  kind?: string
  title?: string | null
  topic?: string | null
}
export type SlackMessage = {
  id: string
  is_me?: boolean
  author?: string | null
  text?: string | null
  files?: readonly { name?: string | null }[] | null
  sent_at?: string | null
  edited?: boolean
  reply_count?: number | null
}

export const getSlackStatus = async (client: ApiClient): Promise<SlackStatus | null> => client.get('/api/slack/status')

/** The address at which the person allows the access. */
export async function getSlackOAuthUrl(client: ApiClient, returnPath?: string): Promise<string | undefined> {
  const answer: { url?: string } | null = await client.get('/api/slack/oauth/url', { query: { return_path: returnPath } })
  return answer?.url
}

/** Left out, `teamId` means all of the person's accounts. */
export async function disconnectSlack(client: ApiClient, teamId?: string): Promise<void> {
  await client.del('/api/slack/disconnect', { query: { team_id: teamId } })
}

export async function listSlackConversations(
  client: ApiClient,
  { teamId, cursor }: { teamId?: string; cursor?: string } = {},
): Promise<SlackConversation[]> {
  const answer = await client.get('/api/slack/conversations', { query: { team_id: teamId, cursor } })
  return listIn(answer, 'conversations', hasId)
}

export async function listSlackMessages(
  client: ApiClient,
  conversationId: string,
  { teamId, cursor, limit, threadTs }: { teamId?: string; cursor?: string; limit?: number; threadTs?: string } = {},
): Promise<SlackMessage[]> {
  const query = { team_id: teamId, cursor, limit, thread_ts: threadTs }
  const answer = await client.get(`/api/slack/conversations/${encodeURIComponent(conversationId)}/messages`, { query })
  return listIn(answer, 'messages', hasId)
}

const hasId = <Item extends { id: string }>(value: unknown): value is Item =>
  isRecord(value) && typeof value.id === 'string' && value.id !== ''
