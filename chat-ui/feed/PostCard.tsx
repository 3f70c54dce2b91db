/*
 * Draws one post of the list as a card, with a button below that opens its thread. The memo
 * compares the post by identity and the company name by value, so a card is skipped while both
 * stay the same, even when the list redraws.
 */
import { memo } from 'react'
import type { FeedPost } from '../../chat-core/api/feed.ts'
import { placeOf } from '../../chat-core/feed/posts.ts'
import { classes, Pressable } from '../kit/index.ts'
import { renderProbe } from '../renderProbe.ts'
import { useStores } from '../stores.tsx'
import styles from './feed.module.css'
import { PostContent } from './PostContent.tsx'

/** A post in the list. Its own changes are all that draws it again. */
export const PostCard = memo(function PostCard({ post, companyName }: {
  post: FeedPost
  /** Where posts of several companies stand together. */
  companyName: string
}) {
  renderProbe('PostCard')
  const { feed } = useStores()
  // A missing count is taken as 0. Then 0 gives the invitation to write, 1 gives "1 kommentar" and
  // 3 gives "3 kommentarer".
  const count = post.comment_count ?? 0
  const comments = count === 1 ? '1 kommentar' : `${count} kommentarer`
  return (
    <article className={classes(styles.card, styles.listed, post.pinned && styles.pinned)}>
      {companyName && <div className={styles.company}>{companyName}</div>}
      <PostContent post={post} />
      <Pressable
        className={styles.comments}
        aria-label={count > 0 ? `Vis ${comments}` : undefined}
        onPress={() => feed.getState().openPost(placeOf(post))}
      >
        {count > 0 ? comments : 'Skriv en kommentar'}
      </Pressable>
    </article>
  )
})
