/** The server calls of a company's news wall. */
import { isRecord } from '../values.ts'
import { emptyAnswer, listIn } from './answers.ts'
import { inCompany, type ApiClient } from './client.ts'
import type { PickedFile } from './types.ts'

/** `tag` is the key by which topics are compared, `label` what people see. */
export type FeedTag = { tag: string; label?: string; count?: number }

export type FeedAttachment = {
  attachment_id: string
  name?: string
  content_type?: string
  size_bytes?: number
  /** What a picture shows. */
  alt?: string | null
}

/** `members` are e-mails. */
export type FeedReaction = { emoji: string; count?: number; members?: readonly string[] }

export type FeedPoll = {
  options: readonly { option_id: string; label?: string; count?: number }[]
  votes?: number
  my_option_id?: string | null
}

export type FeedPost = {
  /** Unique within its company. */
  post_id: string
  /** The company that the post was read from. */
  company_slug: string
  /** Left out for the wall of the company. */
  wall_kind?: string
  wall_key?: string
  author_name?: string
  author_email?: string
  created_at?: string
  edited?: boolean
  pinned?: boolean
  /** Asks its readers to confirm. */
  announcement?: boolean
  body?: string
  tags?: readonly FeedTag[]
  poll?: FeedPoll | null
  attachments?: readonly FeedAttachment[]
  ack_count?: number
  ack_by_me?: boolean
  reactions?: readonly FeedReaction[]
  comment_count?: number
}

export type FeedComment = {
  comment_id: string
  /** Empty for one that answers the post. */
  parent_comment_id?: string | null
  author_name?: string
  author_email?: string
  created_at?: string
  body?: string
}

export type FeedPage = { pinned: FeedPost[]; posts: FeedPost[]; next: string | null }

export type FeedPostInput = {
  wall?: string
  body?: string
  pollOptions?: readonly string[]
  tags?: readonly string[]
  files?: readonly (PickedFile & { alt?: string })[]
}

const PAGE_SIZE = 20
/** Ten large files on a slow line take their time. */
const PUBLISH_MS = 180_000

const BASE = '/api/company-feed'

/** `cursor`: where the page before ended. With tags, only posts that have one of them. */
export async function fetchFeedPage(
  client: ApiClient,
  company: string,
  cursor?: string,
  tags: readonly string[] = [],
): Promise<FeedPage> {
  const query = { company, wall: 'all', limit: PAGE_SIZE, before: cursor, tag: tags.join(',') }
  const answer = await inCompany(client, company).get(`${BASE}/posts`, { query })
  const from = (name: string) => listIn(answer, name, isFeedPost).map(post => ({ ...post, company_slug: company }))
  const { pinned, has_more: hasMore, next_before: next } = answer as Record<string, unknown>
  return {
    posts: from('posts'),
    pinned: pinned ? from('pinned') : [],
    next: hasMore === true && typeof next === 'string' && next ? next : null,
  }
}

export async function fetchFeedTags(client: ApiClient, company: string): Promise<FeedTag[]> {
  const answer = await inCompany(client, company).get(`${BASE}/tags`, { query: { company, wall: 'all' } })
  return isRecord(answer) && Array.isArray(answer.tags) ? answer.tags.filter(isRecord) as FeedTag[] : []
}

export async function getFeedPost(
  client: ApiClient,
  company: string,
  postId: string,
): Promise<{ post: FeedPost; comments: FeedComment[] }> {
  const answer = await inCompany(client, company).get(feedPostPath(postId), { query: { company } })
  return { post: postIn(answer, company), comments: listIn(answer, 'comments', isFeedComment) }
}

export async function createFeedPost(
  client: ApiClient,
  company: string,
  { wall = '', body = '', pollOptions = [], tags = [], files = [] }: FeedPostInput,
): Promise<FeedPost> {
  const form = new FormData()
  form.append('wall', wall)
  form.append('body', body)
  for (const option of filled(pollOptions)) form.append('poll_option', option)
  for (const tag of filled(tags)) form.append('tag', tag)
  // The n-th description belongs to the n-th file.
  for (const { blob, name, alt = '' } of files) {
    if (!blob) continue
    form.append('files', blob, name)
    form.append('file_alt', alt)
  }
  const options = { query: { company }, timeoutMs: PUBLISH_MS }
  return postIn(await inCompany(client, company).post(`${BASE}/posts`, form, options), company)
}

/** Without `tags` the post keeps those that it has. */
export async function editFeedPost(
  client: ApiClient,
  company: string,
  postId: string,
  body: string,
  tags?: readonly string[],
): Promise<FeedPost> {
  const change = { body, ...(tags && { tags }) }
  return postIn(await inCompany(client, company).patch(feedPostPath(postId), change, { query: { company } }), company)
}

export async function deleteFeedPost(client: ApiClient, company: string, postId: string): Promise<void> {
  await inCompany(client, company).del(feedPostPath(postId), { query: { company } })
}

export async function addFeedComment(
  client: ApiClient,
  company: string,
  postId: string,
  body: string,
  parentId?: string,
): Promise<FeedComment> {
  const comment = { body, ...(parentId && { parent_comment_id: parentId }) }
  return commentIn(
    await inCompany(client, company).post(feedPostPath(postId, '/comments'), comment, { query: { company } }),
  )
}

export async function editFeedComment(
  client: ApiClient,
  company: string,
  postId: string,
  commentId: string,
  body: string,
): Promise<FeedComment> {
  const path = feedPostPath(postId, `/comments/${segment(commentId)}`)
  return commentIn(await inCompany(client, company).patch(path, { body }, { query: { company } }))
}

export async function deleteFeedComment(
  client: ApiClient,
  company: string,
  postId: string,
  commentId: string,
): Promise<void> {
  await inCompany(client, company).del(feedPostPath(postId, `/comments/${segment(commentId)}`), { query: { company } })
}

/** Adds my reaction, or takes it away. */
export async function setFeedReaction(
  client: ApiClient,
  company: string,
  postId: string,
  emoji: string,
  on: boolean,
): Promise<FeedReaction[]> {
  const path = feedPostPath(postId, '/reactions')
  const answer = await inCompany(client, company).post(path, { emoji, on }, { query: { company } })
  return listIn(answer, 'reactions', isFeedReaction)
}

export async function voteFeedPoll(
  client: ApiClient,
  company: string,
  postId: string,
  optionId: string,
): Promise<FeedPost> {
  const vote = { option_id: optionId }
  return postIn(await inCompany(client, company).post(feedPostPath(postId, '/vote'), vote, { query: { company } }), company)
}

/** Tells the author of an announcement that the person has read it. */
export async function ackFeedPost(client: ApiClient, company: string, postId: string): Promise<FeedPost> {
  const answer = await inCompany(client, company).post(feedPostPath(postId, '/ack'), undefined, { query: { company } })
  return postIn(answer, company)
}

/** `wall`: '' is the company's. */
export async function markFeedWallSeen(client: ApiClient, company: string, wall: string): Promise<void> {
  await inCompany(client, company).post(`${BASE}/seen`, { wall }, { query: { company } })
}

export async function fetchFeedUnread(client: ApiClient, company: string): Promise<number> {
  const answer = await inCompany(client, company).get(`${BASE}/unread`, { query: { company } })
  return Math.max(0, Number(isRecord(answer) && answer.unread_total) || 0)
}

/** An address that works for a quarter of an hour. */
export async function feedAttachmentUrl(client: ApiClient, company: string, attachmentId: string): Promise<string> {
  return inCompany(client, company).resolveRedirect(`${BASE}/attachments/${segment(attachmentId)}`, { company })
}

const feedPostPath = (postId: string, suffix = '') => `${BASE}/posts/${segment(postId)}${suffix}`

/** Ids come from links too, and one of dots alone would lead to another call. */
function segment(id: string): string {
  if (/^\.*$/.test(id)) throw new Error('Innlegget finnes ikke.')
  return encodeURIComponent(id)
}

const filled = (texts: readonly string[]) => texts.map(text => text.trim()).filter(Boolean)

function postIn(answer: unknown, company: string): FeedPost {
  const post = isRecord(answer) ? answer.post : undefined
  if (!isFeedPost(post)) throw emptyAnswer('post')
  return { ...post, company_slug: company }
}

function commentIn(answer: unknown): FeedComment {
  const comment = isRecord(answer) ? answer.comment : undefined
  if (!isFeedComment(comment)) throw emptyAnswer('comment')
  return comment
}

const isId = (value: unknown) => typeof value === 'string' && value !== ''
const isList = (value: unknown) => value === undefined || value === null || Array.isArray(value)

const isFeedPost = (value: unknown): value is FeedPost =>
  isRecord(value) && isId(value.post_id) && [value.tags, value.attachments, value.reactions].every(isList)
  && (!value.poll || (isRecord(value.poll) && Array.isArray(value.poll.options)))

const isFeedComment = (value: unknown): value is FeedComment => isRecord(value) && isId(value.comment_id)
const isFeedReaction = (value: unknown): value is FeedReaction => isRecord(value) && isId(value.emoji)
