import { commentDraft, openFeedPost } from '../../chat-core/feed/thread.ts'
import { ComposerInput } from '../composer/ComposerInput.tsx'
import { FeedScreen } from '../feed/FeedScreen.tsx'
import { useFeed, useStores } from '../stores.tsx'

/** The section of the company news. */
export const NewsScreen = () => <FeedScreen commentField={<CommentField />} />

/** Holds a comment, an answer, or what is being changed. */
function CommentField() {
  const { feed } = useStores()
  const { edit, replyTo, sending, text } = useFeed(commentDraft)
  const postText = useFeed(state => (edit && !edit.comment ? (openFeedPost(state)?.body ?? '') : ''))
  const { cancelReply, sendComment, writeComment } = feed.getState()
  const strip = edit
    ? {
        sender: '',
        title: edit.comment ? 'Endrer kommentaren din' : 'Endrer innlegget ditt',
        body: edit.comment ? (edit.comment.body ?? '') : postText,
      }
    : replyTo && { sender: replyTo.author_name || replyTo.author_email || '', body: replyTo.body ?? '' }
  return (
    <ComposerInput
      value={edit?.text ?? text}
      onChangeValue={writeComment}
      onSend={() => {
        // The text stands until it has arrived.
        void sendComment()
        return false
      }}
      placeholder={replyTo && !edit ? 'Skriv et svar' : 'Skriv en kommentar'}
      disabled={sending}
      replyTo={strip ?? undefined}
      onCancelReply={sending ? undefined : cancelReply}
      focusOn={edit ? `edit ${edit.comment?.comment_id}` : `new ${replyTo?.comment_id}`}
    />
  )
}
