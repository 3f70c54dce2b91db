/** Posts of several companies as one list. */
import type { FeedPost, FeedReaction } from '../api/feed.ts'
import { daySeparatorLabel, formatClock, formatShortDate } from '../text/dates.ts'
import { compareTexts, keepSame } from '../values.ts'

/** Names a post among those of all companies. */
export type PostPlace = { company: string; postId: string }

export const placeOf = ({ company_slug: company, post_id: postId }: FeedPost): PostPlace => ({ company, postId })
export const placeKey = ({ company, postId }: PostPlace) => `${company}/${postId}`
export const feedPostKey = (post: FeedPost) => placeKey(placeOf(post))

/** Where the list, an open post and the composer say what went wrong there. */
export const newsPlaces = { list: 'news', composer: 'news new', post: (place: PostPlace) => `news ${placeKey(place)}` }

/** For a person who has gone on. */
export const postName = (post: FeedPost | undefined) =>
  ['Innlegget', post?.author_name || post?.author_email].filter(Boolean).join(' fra ')

export const findPost = (posts: readonly FeedPost[], place: PostPlace) =>
  posts.find(post => post.post_id === place.postId && post.company_slug === place.company)

/** Pinned ones first, then the newest. A post that says nothing new stays the same object. */
export function mergeFeedPosts(list: readonly FeedPost[], more: readonly FeedPost[]): FeedPost[] {
  const byKey = new Map(list.map(post => [feedPostKey(post), post]))
  for (const post of more) {
    const known = byKey.get(feedPostKey(post))
    byKey.set(feedPostKey(post), known ? keepSame(known, post) : post)
  }
  return [...byKey.values()].sort((a, b) =>
    Number(b.pinned ?? false) - Number(a.pinned ?? false) || compareTexts(b.created_at, a.created_at))
}

/** Puts what is known of a post over what the list has of it. */
export const replaceFeedPost = (
  list: readonly FeedPost[],
  post: Partial<FeedPost> & Pick<FeedPost, 'post_id' | 'company_slug'>,
): FeedPost[] =>
  list.map(listed =>
    listed.post_id === post.post_id && listed.company_slug === post.company_slug ? { ...listed, ...post } : listed)

/**
 * An answer that was under way while the person changed things here. What they changed, added and took away since
 * `before` stands as it does in `now`.
 */
export function keepOwnChanges<Item>(
  answer: readonly Item[],
  { before, now, keyOf }: { before: readonly Item[]; now: readonly Item[]; keyOf: (item: Item) => string },
): Item[] {
  const [was, is] = [before, now].map(list => new Map(list.map(item => [keyOf(item), item])))
  const answered = new Set(answer.map(keyOf))
  const known = answer.flatMap(item => {
    const [then, current] = [was!.get(keyOf(item)), is!.get(keyOf(item))]
    if (current === then) return [item]
    return current ? [current] : []
  })
  return [...known, ...now.filter(item => !was!.has(keyOf(item)) && !answered.has(keyOf(item)))]
}

export type FeedRow = { kind: 'heading'; key: string; label: string } | { kind: 'post'; key: string; post: FeedPost }

/** The list as it is drawn: a heading wherever another day begins. */
export function feedListRows(posts: readonly FeedPost[], now: Date): FeedRow[] {
  let last = ''
  return posts.flatMap((post): FeedRow[] => {
    const key = feedPostKey(post)
    const label = post.pinned ? 'Festet' : daySeparatorLabel(post.created_at, now)
    const isNew = label !== '' && label !== last
    if (isNew) last = label
    return [...(isNew ? [{ kind: 'heading' as const, key: `h:${label}:${key}`, label }] : []), { kind: 'post', key, post }]
  })
}

/** "5. jan., 14:30". */
export const postDateText = (time: string | undefined) =>
  [formatShortDate(time), formatClock(time)].filter(Boolean).join(', ')

/** In the order in which they are offered. */
export const feedReactionEmoji = ['👍', '❤️', '🎉', '👏', '😄', '😮'] as const

export const reactedByMe = ({ members }: FeedReaction, me: string): boolean =>
  (members ?? []).some(member => isSamePerson(member, me))

/** Whether somebody has written just this. */
export const isWrittenBy = ({ author_email, body }: Pick<FeedPost, 'author_email' | 'body'>, me: string, text: string) =>
  isSamePerson(author_email, me) && (body ?? '').trim() === text

export const isSamePerson = (email: string | undefined, me: string) => email?.toLowerCase() === me.toLowerCase()
