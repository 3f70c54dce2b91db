/*
 * Shows the open feed post with its comments and lets authors change or delete what they wrote.
 * The parts read the feed store through their own selectors, so little more than `me` and the
 * delete callback is handed down. Changing and replying call store actions at once. Deleting goes
 * by way of `deletion`: a button sets it, the dialog appears, and only its confirmation reaches
 * the store. Comments are loaded when the thread mounts, and `Failure` offers the same load again.
 */
import { useEffect, useMemo, useRef, useState, type ReactNode } from 'react'
import type { FeedComment, FeedPost } from '../../chat-core/api/feed.ts'
import { threadFeedComments } from '../../chat-core/feed/comments.ts'
import { isSamePerson, newsPlaces, placeOf, postDateText } from '../../chat-core/feed/posts.ts'
import { commentDraft, openFeedPost } from '../../chat-core/feed/thread.ts'
import {
  BackHeader, classes, Column, ConfirmDialog, ErrorLine, Middle, Row, ScrollArea, Spinner, Text, TextButton, useKeys,
} from '../kit/index.ts'
import { MarkdownView } from '../markdown/MarkdownView.tsx'
import { useChat, useFeed, useStores } from '../stores.tsx'
import { useToldHere } from '../useToldHere.ts'
import styles from './feed.module.css'
import { PostContent } from './PostContent.tsx'
import { TagEditor } from './TagEditor.tsx'

/** What is about to be deleted: the post, or a comment by its id. */
type Deletion = { comment: string | null }

/** The open post in full with its comments. The field to write in comes from outside. */
export function PostThread({ hasCompany, children }: {
  /** Posts of several companies stand together, so this one says where it belongs. */
  hasCompany: boolean
  /**
   * Rendered in the footer outside the scroll area, so it doesn't scroll away with the comments.
   */
  children: ReactNode
}) {
  const { feed } = useStores()
  const me = useChat(state => state.me)
  const companies = useChat(state => state.companies)
  const post = useFeed(openFeedPost)
  // There are two levels of nothing here: null means no dialog, while an object whose `comment` is
  // null means the post itself.
  const [deletion, setDeletion] = useState<Deletion | null>(null)
  // Read without subscribing, since only the actions are needed; what is rendered comes from the
  // selectors.
  const { closePost, deleteComment, deletePost, edit, loadComments } = feed.getState()
  // `void` drops the promise, because an effect may return nothing but a cleanup function. The
  // effect depends on the function and not on the post.
  useEffect(() => void loadComments(), [loadComments])
  useKeys({ Escape: closePost })
  // Has to stay below all the hooks, as React needs the same hooks in the same order whether or
  // not a post is open.
  if (!post) return null
  // False without `hasCompany`, and the subtitle then filters it out together with its separator.
  // A slug that isn't among the companies is shown as it is.
  const company = hasCompany && (companies.find(({ slug }) => slug === post.company_slug)?.name ?? post.company_slug)
  return (
    <>
      <BackHeader
        title={post.author_name || post.author_email || ''}
        subtitle={[company, postDateText(post.created_at)].filter(Boolean).join(' · ')}
        onBack={closePost}
      />
      <ScrollArea className={styles.scroller} label="Innlegget og kommentarene">
        <div className={styles.column}>
          <article className={classes(styles.card, post.pinned && styles.pinned)}>
            <PostContent post={post} isWhole />
            <EditedTags />
            {isSamePerson(post.author_email, me) && (
              <Row wrap gap="sm">
                <OwnAction label="Endre innlegget" onPress={() => edit(null)} />
                <OwnAction label="Slett innlegget" isDanger onPress={() => setDeletion({ comment: null })} />
              </Row>
            )}
          </article>
          <Failure post={post} />
          <Comments me={me} onDelete={comment => setDeletion({ comment })} />
        </div>
      </ScrollArea>
      <footer className={styles.foot}>{children}</footer>
      {deletion && (
        <ConfirmDialog
          title={deletion.comment ? 'Slette kommentaren?' : 'Slette innlegget?'}
          message={deletion.comment
            ? 'Den forsvinner for alle. Svar på den blir stående.'
            : 'Innlegget og kommentarene forsvinner for alle.'}
          confirmLabel="Slett"
          onConfirm={() => void (deletion.comment ? deleteComment(deletion.comment) : deletePost())}
          onClose={() => setDeletion(null)}
        />
      )}
    </>
  )
}

/** While the post is being changed, its topics stand below it. */
function EditedTags() {
  const { feed } = useStores()
  const edit = useFeed(state => commentDraft(state).edit)
  const isSending = useFeed(state => commentDraft(state).sending)
  // The post's own button calls `edit(null)`, so an edit that carries a comment is about that
  // comment, which has no topics to show.
  if (!edit || edit.comment) return null
  const { tags, typedTag } = edit
  // The draft in the store owns both values, and each change goes back there, so nothing typed is
  // lost when this unmounts.
  return <TagEditor {...{ tags, typedTag }} disabled={isSending} onChange={feed.getState().changeEditTags} />
}

function Failure({ post }: { post: FeedPost }) {
  const { feed } = useStores()
  useToldHere(newsPlaces.post(placeOf(post)))
  // An error from the thread comes before one from the draft; the draft's shows only while the
  // thread's is null or undefined.
  const error = useFeed(state => state.thread?.error ?? commentDraft(state).error)
  const isLoading = useFeed(state => state.thread?.loading)
  return <ErrorLine text={error} busy={isLoading} onRetry={() => void feed.getState().loadComments()} />
}

/**
 * `me` is compared with the author's email to decide who gets the buttons. `onDelete` only asks:
 * it opens the dialog and deletes nothing yet.
 */
type CommentsProps = { me: string; onDelete: (commentId: string) => void }

function Comments({ me, onDelete }: CommentsProps) {
  const comments = useFeed(state => state.thread?.comments)
  const isLoading = useFeed(state => state.thread?.loading)
  // Reduced to a boolean, so another error text alone doesn't render the list again.
  const hasFailed = useFeed(state => !!state.thread?.error)
  // The fallback array is made inside the memo; outside it, a new one on each render would have
  // the comments threaded again every time.
  const entries = useMemo(() => threadFeedComments(comments ?? []), [comments])
  // The spinner is for an empty list only. While loading again, the comments already there stay in
  // view.
  if (isLoading && entries.length === 0) {
    return <div className={styles.end}><Spinner size={24} label="Henter kommentarer" /></div>
  }
  // After a failed load nobody knows whether there are comments, so the empty text is held back
  // and `Failure` above does the talking.
  if (entries.length === 0) return hasFailed ? null : <Middle>Ingen kommentarer ennå. Si noe fint.</Middle>
  return (
    <section className={styles.thread} aria-label="Kommentarer">
      {entries.map(({ comment, replies }) => (
        <div key={comment.comment_id}>
          <FeedCommentRow {...{ comment, me, onDelete }} canReply />
          {replies.length > 0 && (
            <div className={styles.replies}>
              {replies.map(reply => <FeedCommentRow key={reply.comment_id} comment={reply} {...{ me, onDelete }} />)}
            </div>
          )}
        </div>
      ))}
    </section>
  )
}

/**
 * Draws a comment or a reply. Only the outer list passes `canReply`, so replies have no reply
 * button and the thread stays two levels deep.
 */
function FeedCommentRow({ comment, me, canReply, onDelete }: CommentsProps & {
  comment: FeedComment
  canReply?: boolean
}) {
  const { edit, reply } = useStores().feed.getState()
  const row = useRef<HTMLDivElement>(null)
  // Each row asks only about itself, so a new `sent` renders the row that gains the mark and the
  // one that loses it, not the whole list.
  const isSent = useFeed(state => state.thread?.sent === comment.comment_id)
  useEffect(() => {
    // `nearest` scrolls no further than needed, and not at all if the row is already in view.
    // Effects run after the ref is set, hence the assertion.
    if (isSent) row.current!.scrollIntoView({ block: 'nearest' })
  }, [isSent])
  return (
    <Column ref={row} gap={2}>
      <Row wrap gap="sm">
        <Text size="secondary" weight="600">{comment.author_name || comment.author_email}</Text>
        <Text size="meta" tone="muted">{postDateText(comment.created_at)}</Text>
      </Row>
      <MarkdownView text={comment.body ?? ''} />
      <Row wrap gap="sm">
        {canReply && <OwnAction label="Svar" onPress={() => reply(comment)} />}
        {isSamePerson(comment.author_email, me) && (
          <>
            <OwnAction label="Endre" onPress={() => edit(comment)} />
            <OwnAction label="Slett" isDanger onPress={() => onDelete(comment.comment_id)} />
          </>
        )}
      </Row>
    </Column>
  )
}

/** What would put another text into the field waits until the one that is being changed there is done. */
function OwnAction({ label, isDanger, onPress }: { label: string; isDanger?: boolean; onPress: () => void }) {
  // Deleting puts no text into the field, so buttons with `isDanger` ignore this and stay usable
  // during an edit or while something is being sent.
  const isTaken = useFeed(state => commentDraft(state).edit !== null || commentDraft(state).sending)
  return (
    <TextButton className={classes(isDanger && styles.danger)} disabled={!isDanger && isTaken} onPress={onPress}>
      {label}
    </TextButton>
  )
}
