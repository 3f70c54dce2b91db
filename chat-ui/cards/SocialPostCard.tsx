/*
 * Draws a shared post in the manner of the platform it came from: who wrote it, the caption, the
 * first picture and the counts. Instagram differs in the name it shows, the place of the caption
 * and the shape of the picture. Both the picture and the footer's link open the post itself
 * through `openLink`; the rest only shows.
 */
import type { CSSProperties } from 'react'
import {
  compactCount, socialPostDate, type SocialMediaItem, type SocialPlatform, type SocialPostEmbed,
} from '../../chat-core/cards/socialPost.ts'
import { classes, Pressable, Text, TextButton } from '../kit/index.ts'
import { useOpenLink } from '../openLink.ts'
import styles from './SocialPostCard.module.css'

/**
 * The `Record` type makes TypeScript demand an entry for each platform. The colour reaches the
 * stylesheet as `--platform`.
 */
const platforms: Readonly<Record<SocialPlatform, { label: string; badge: string; color: string }>> = {
  instagram: { label: 'Instagram', badge: 'IG', color: '#E1306C' },
  facebook: { label: 'Facebook', badge: 'f', color: '#1877F2' },
  linkedin: { label: 'LinkedIn', badge: 'in', color: '#0A66C2' },
}

/** A post from elsewhere, as a message shares it. */
export function SocialPostCard({ post }: { post: SocialPostEmbed }) {
  const openLink = useOpenLink()
  const { author, caption, media, permalink, platform, stats } = post
  const { label, badge, color } = platforms[platform]
  const isInstagram = platform === 'instagram'
  // Instagram goes by the handle, and falls back to the name when that is empty.
  const name = (isInstagram && author.handle) || author.name
  // Zero followers still shows, as only null means unknown. In other cases this is false, and the
  // line under the name takes the handle, or else the platform's label.
  const followers = platform === 'linkedin' && author.followers !== null && `${compactCount(author.followers)} følgere`
  // One known count is enough to show the line, and a zero is known. The line then has all three,
  // so `compactCount` may be given null.
  const isCounted = [stats.likes, stats.comments, stats.shares].some(count => count !== null)
  // Built once and placed once: below the counts on Instagram, with the name in front, and above
  // the picture elsewhere.
  const text = caption && (
    <p className={styles.caption}>{isInstagram && <strong>{name} </strong>}{caption}</p>
  )
  return (
    <article
      className={styles.post}
      style={{ '--platform': color } as CSSProperties}
      aria-label={`${label}-innlegg fra ${author.name}`}
    >
      <header className={styles.header}>
        <SocialPostAvatar post={post} />
        <div className={styles.names}>
          <Text as="div" lines={1} weight="600" className={styles.name}>{name}</Text>
          <Text as="div" lines={1} size="meta" tone="muted">
            {followers || (author.handle ? `@${author.handle}` : label)}
          </Text>
        </div>
        <span className={styles.badge} aria-hidden>{badge}</span>
      </header>
      {!isInstagram && text}
      {media[0] && <SocialPostMedia media={media[0]} isSquare={isInstagram} permalink={permalink} />}
      {isCounted && (
        <p className={styles.counts}>
          {compactCount(stats.likes)} likerklikk · {compactCount(stats.comments)} kommentarer ·{' '}
          {compactCount(stats.shares)} delinger
        </p>
      )}
      {isInstagram && text}
      <footer className={styles.footer}>
        <span className={styles.date}>{socialPostDate(post.postedAt)}</span>
        <TextButton role="link" className={styles.link} onPress={() => void openLink(permalink)}>
          Åpne på {label} ↗
        </TextButton>
      </footer>
    </article>
  )
}

/**
 * Shows the poster even for a film, with a play sign over it; a press leads to the post.
 */
function SocialPostMedia({ media, isSquare, permalink }: {
  media: SocialMediaItem
  isSquare: boolean
  permalink: string
}) {
  const openLink = useOpenLink()
  return (
    <Pressable
      role="link"
      className={classes(styles.media, isSquare && styles.square)}
      aria-label={media.kind === 'video' ? 'Se filmen' : 'Se bildet'}
      onPress={() => void openLink(permalink)}
    >
      <img src={media.poster} alt="" draggable={false} />
      {media.kind === 'video' && <span className={styles.play} aria-hidden>▶</span>}
    </Pressable>
  )
}

function SocialPostAvatar({ post: { author, platform } }: { post: SocialPostEmbed }) {
  const look = classes(styles.avatar, platform === 'instagram' && styles.ring)
  if (author.avatarUrl) return <img className={look} src={author.avatarUrl} alt="" draggable={false} />
  // Spreading splits the name by code points, so an emoji at the start isn't cut in half. The
  // handle steps in for an empty name, and if both are empty strings the circle has no letter.
  return <span className={look} aria-hidden>{[...author.name || author.handle][0]?.toUpperCase()}</span>
}
