/*
 * Draws all of a post: badge, author, text, topics, poll, attachments, acknowledgement and
 * reactions. A vote, an acknowledgement or a reaction is sent to the feed store together with the
 * post. The components keep no counts of their own but read them from the post, so a number
 * changes when a new post object comes down. The one local state is whether the choice of
 * reactions is open.
 */
import { useState } from 'react'
import type { FeedPoll as Poll, FeedPost } from '../../chat-core/api/feed.ts'
import { feedReactionEmoji, postDateText, reactedByMe } from '../../chat-core/feed/posts.ts'
import { feedTagLabel } from '../../chat-core/feed/tags.ts'
import { classes, Column, FilterChip, Pressable, PrimaryPillButton, Row, Text } from '../kit/index.ts'
import { MarkdownView } from '../markdown/MarkdownView.tsx'
import { useChat, useFeed, useStores } from '../stores.tsx'
import { FeedAttachments } from './FeedAttachments.tsx'
import styles from './feed.module.css'

/** Everything of a post. In the list a long text is cut, and topics can be pressed. */
export function PostContent({ post, isWhole = false }: { post: FeedPost; isWhole?: boolean }) {
  // Being pinned wins over being an announcement for the badge, so there is never more than one.
  // The button to acknowledge depends on the announcement alone, and is there for a pinned one
  // too.
  return (
    <>
      {post.pinned && <div className={styles.badge}>FESTET BESKJED</div>}
      {!post.pinned && post.announcement && <div className={styles.badge}>KUNNGJØRING</div>}
      <div>
        <Text as="div" weight="600" lines={1}>{post.author_name || post.author_email}</Text>
        <Text as="div" size="meta" tone="muted">{postDateText(post.created_at)}{post.edited && ' · endret'}</Text>
      </div>
      {post.body && (
        <div className={isWhole ? undefined : styles.clipped}><MarkdownView text={post.body} /></div>
      )}
      <TagRow tags={post.tags ?? []} isPlain={isWhole} />
      {post.poll && <FeedPoll post={post} poll={post.poll} />}
      <FeedAttachments company={post.company_slug} attachments={post.attachments ?? []} />
      {post.announcement && <FeedAck post={post} />}
      <FeedReactions post={post} />
    </>
  )
}

function TagRow({ tags, isPlain }: { tags: NonNullable<FeedPost['tags']>; isPlain: boolean }) {
  const { feed } = useStores()
  const active = useFeed(state => state.tags)
  if (tags.length === 0) return null
  // In the whole post the spread gets false, which adds no props, so the chips there are without a
  // press handler or a selected state.
  return (
    <Row wrap gap="sm">
      {tags.map(tag => (
        <FilterChip
          key={tag.tag}
          size="sm"
          label={feedTagLabel(tag)}
          {...(!isPlain && {
            accessibilityLabel: `Vis bare ${feedTagLabel(tag)}`,
            selected: active.includes(tag.tag),
            // The same action and the same active topics as in the filter above the list, so a
            // press here also shows there.
            onPress: () => void feed.getState().toggleTag(tag.tag),
          })}
        />
      ))}
    </Row>
  )
}

function FeedPoll({ post, poll: { options, votes = 0, my_option_id: mine } }: { post: FeedPost; poll: Poll }) {
  const { feed } = useStores()
  // One flag for the whole feed: while it is set, the alternatives of all polls are marked as
  // disabled, and so are the buttons to acknowledge.
  const isBusy = useFeed(state => state.busy)
  return (
    <Column gap={6}>
      {options.map(({ option_id: id, label = '', count = 0 }) => {
        // 3 of 8 votes is 37.5, shown as 38. The floor of 1 keeps a poll without votes from
        // dividing 0 by 0. Shares are rounded one by one, so they need not add up to 100: three
        // equal ones give 33 each.
        const share = Math.round((count / Math.max(1, votes)) * 100)
        return (
          <Pressable
            key={id}
            className={classes(styles.option, id === mine && styles.mine)}
            aria-label={`${label} — ${count} stemmer`}
            aria-pressed={id === mine}
            aria-disabled={isBusy}
            onPress={() => void feed.getState().vote(post, id)}
          >
            {votes > 0 && <span className={styles.bar} style={{ width: `${share}%` }} />}
            <span className={styles.choice}>{id === mine && '✓ '}{label}</span>
            <span className={styles.share}>{votes > 0 ? `${share} %` : '—'}</span>
          </Pressable>
        )
      })}
      <Text size="meta" tone="muted">
        {votes === 1 ? '1 stemme' : `${votes} stemmer`}{mine && ' · trykk igjen for å endre stemmen din'}
      </Text>
    </Column>
  )
}

function FeedAck({ post }: { post: FeedPost }) {
  const { feed } = useStores()
  const isBusy = useFeed(state => state.busy)
  const count = post.ack_count ?? 0
  // Once acknowledged, the button gives way to a line of text. A count of 1 is left out there, and
  // from 2 the number is shown.
  if (post.ack_by_me) {
    return <Text as="p" size="secondary" weight="500">✓ Du har bekreftet lest{count > 1 && ` · ${count} har bekreftet`}</Text>
  }
  return (
    <Row wrap gap="sm">
      <PrimaryPillButton label="Bekreft lest" aria-disabled={isBusy} onPress={() => void feed.getState().acknowledge(post)} />
      {count > 0 && <Text size="secondary" tone="muted">{count} har bekreftet</Text>}
    </Row>
  )
}

function FeedReactions({ post }: { post: FeedPost }) {
  const { feed } = useStores()
  const me = useChat(state => state.me)
  const [isOpen, setIsOpen] = useState(false)
  // A reaction whose count is 0 or missing gets no chip here. If its emoji is one of those on
  // offer, it goes back among the others below.
  const given = (post.reactions ?? []).filter(({ count = 0 }) => count > 0)
  // What is already given is left out, so an emoji is never offered twice. Given ones that aren't
  // in feedReactionEmoji still have their chip.
  const others = feedReactionEmoji.filter(emoji => !given.some(reaction => reaction.emoji === emoji))
  // The flag is the state that is wanted, not a switch: pressing a chip that is already mine sends
  // false, and choosing a new emoji sends true.
  const react = (emoji: string, on: boolean) => void feed.getState().react(post, emoji, on)
  return (
    <Row wrap gap="sm">
      {given.map(reaction => (
        <FilterChip
          key={reaction.emoji}
          size="sm"
          label={`${reaction.emoji} ${reaction.count}`}
          selected={reactedByMe(reaction, me)}
          onPress={() => react(reaction.emoji, !reactedByMe(reaction, me))}
        />
      ))}
      {!isOpen && others.length > 0 && (
        <Pressable className={styles.react} aria-label="Reager" onPress={() => setIsOpen(true)}>
          {given.length > 0 ? '+' : '☺ Reager'}
        </Pressable>
      )}
      {isOpen && others.map(emoji => (
        <Pressable
          key={emoji}
          className={styles.react}
          aria-label={`Reager med ${emoji}`}
          onPress={() => {
            // Closes at once, without waiting for the store; the new chip appears when the post
            // comes back with the reaction counted.
            setIsOpen(false)
            react(emoji, true)
          }}
        >
          {emoji}
        </Pressable>
      ))}
    </Row>
  )
}
