/*
 * Reads an unknown value into a post from another platform, and puts its counts and date into
 * words. The platform is settled first, because the permalink must lie on that platform's own
 * domains, while pictures and avatars are checked against one shared list. Without a platform, a
 * named author and a permalink there is no post, and neither is there one with no caption and no
 * readable media.
 */
import { SOCIAL_PICTURE_DOMAINS, SOCIAL_PLATFORM_DOMAINS } from '../../common/settings.ts'
import { readIsoTime, shortDateAndYear } from '../text/dates.ts'
import { isRecord } from '../values.ts'
import { httpsUrl, oneOf, quantity, readableOfFirst, trimText } from './reading.ts'

export type SocialPlatform = keyof typeof SOCIAL_PLATFORM_DOMAINS

/** A post from elsewhere, shown in a message. Texts that are missing are ''. */
export type SocialPostEmbed = {
  version: 1
  platform: SocialPlatform
  author: SocialPostAuthor
  caption: string
  media: SocialMediaItem[]
  permalink: string
  /** As its source wrote it. */
  postedAt: string
  stats: SocialPostStats
}

/** `handle` stands without its "@". */
export type SocialPostAuthor = { name: string; handle: string; avatarUrl: string; followers: number | null }
/** `poster` is the picture to show. */
export type SocialMediaItem = { kind: 'image' | 'video'; url: string; poster: string }
/** Null: not known. */
export type SocialPostStats = { likes: number | null; comments: number | null; shares: number | null }

const socialPlatforms = Object.keys(SOCIAL_PLATFORM_DOMAINS) as SocialPlatform[]

export function sanitizeSocialPost(raw: unknown): SocialPostEmbed | null {
  if (!isRecord(raw) || raw.version !== 1) return null
  const platform = oneOf(raw.platform, socialPlatforms)
  const author = sanitizeSocialAuthor(raw.author)
  // An unknown platform stops here, before it is used to look up domains that don't exist for it.
  const permalink = platform && socialPermalink(raw.permalink, platform)
  if (!platform || !author || !permalink) return null
  const caption = trimText(raw.caption, 2200)
  const media = readableOfFirst(raw.media, 10, sanitizeSocialMedia)
  if (!caption && media.length === 0) return null
  // Stats that are no record give three undefined counts, which `whole` turns into null, so the
  // post survives without them.
  const { likes, comments, shares } = isRecord(raw.stats) ? raw.stats : {}
  return {
    version: 1,
    platform,
    author,
    caption,
    media,
    permalink,
    postedAt: trimText(raw.postedAt, 80),
    stats: { likes: whole(likes), comments: whole(comments), shares: whole(shares) },
  }
}

export function sanitizeSocialAuthor(raw: unknown): SocialPostAuthor | null {
  if (!isRecord(raw)) return null
  const name = trimText(raw.name, 120)
  return name ? {
    name,
    handle: trimText(raw.handle, 120).replace(/^@+/, ''),
    avatarUrl: allowedSocialCdnUrl(raw.avatarUrl) ?? '',
    followers: whole(raw.followers),
  } : null
}

export function sanitizeSocialMedia(raw: unknown): SocialMediaItem | null {
  if (!isRecord(raw)) return null
  const url = allowedSocialCdnUrl(raw.url)
  // Either address is enough, and each stands in for the other. A video with only a poster
  // therefore has the picture as its `url` too.
  const poster = allowedSocialCdnUrl(raw.poster) ?? url
  return poster ? { kind: raw.kind === 'video' ? 'video' : 'image', url: url ?? poster, poster } : null
}

export const allowedSocialCdnUrl = (raw: unknown) => urlOn(SOCIAL_PICTURE_DOMAINS, raw)

export const socialPermalink = (raw: unknown, platform: SocialPlatform) => urlOn(SOCIAL_PLATFORM_DOMAINS[platform], raw)

function urlOn(domains: readonly string[], raw: unknown): string | null {
  const url = httpsUrl(trimText(raw, 1200))
  // The dot before both sides makes the match end at a whole name: 'example.com' lets in itself
  // and 'cdn.example.com', but not 'notexample.com'.
  const isThere = url && !url.port && domains.some(domain => `.${url.hostname}`.endsWith(`.${domain}`))
  return isThere ? url.href : null
}

function whole(value: unknown): number | null {
  const number = quantity(value)
  // Rounded down only after `quantity` has refused what is negative: 12.9 becomes 12, and -0.5 is
  // null rather than -1.
  return number === null ? null : Math.floor(number)
}

const compact = new Intl.NumberFormat('nb-NO', { notation: 'compact', maximumFractionDigits: 1 })

export const compactCount = (count: number | null): string => (count === null ? '—' : compact.format(count))

/** What is no date stands as its source wrote it. */
export function socialPostDate(text: string): string {
  const time = readIsoTime(text)
  return time ? shortDateAndYear(time) : text
}
