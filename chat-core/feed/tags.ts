/** Topics: how they are written, compared and counted. */
import type { FeedTag } from '../api/feed.ts'
import { cutText } from '../text/cutting.ts'
import { inNorwegianOrder } from '../text/names.ts'

const MOST_CHARACTERS = 48
/** So many topics a post can have. */
export const mostFeedTags = 5

/** As people see a topic that somebody typed. */
function cleanFeedTag(text: string): string {
  const words = text.replaceAll(',', ' ').trim().replaceAll(/\s+/g, ' ')
  return cutText(words.replace(/^#+/, '').trim(), MOST_CHARACTERS)
}

/** As topics are compared. */
export const normalizeFeedTag = (text: string) => cleanFeedTag(text).toLowerCase()

/** The topics with the typed one, unless that is empty, there already or one too many. */
export function withTypedTag(tags: readonly string[], typed: string): readonly string[] {
  const key = normalizeFeedTag(typed)
  if (!key || tags.length >= mostFeedTags || tags.some(tag => normalizeFeedTag(tag) === key)) return tags
  return [...tags, cleanFeedTag(typed)]
}

export const feedTagLabel = ({ label, tag }: FeedTag) => label || tag

/** One list of the lists of several companies. The label is that of the company that uses the topic most. */
export function mergeFeedTags(lists: readonly (readonly FeedTag[])[]): Required<FeedTag>[] {
  const merged = new Map<string, Required<FeedTag> & { most: number }>()
  for (const entry of lists.flat()) {
    if (!entry.tag) continue
    const count = Number(entry.count) || 0
    const known = merged.get(entry.tag)
    if (!known) {
      merged.set(entry.tag, { tag: entry.tag, label: feedTagLabel(entry), count, most: count })
      continue
    }
    known.count += count
    if (count > known.most) Object.assign(known, { label: feedTagLabel(entry), most: count })
  }
  return [...merged.values()]
    .sort((a, b) => b.count - a.count || inNorwegianOrder(a.tag, b.tag))
    .map(({ most: _most, ...entry }) => entry)
}
