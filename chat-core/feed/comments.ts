import type { FeedComment } from '../api/feed.ts'
import { compareTexts } from '../values.ts'

export type CommentEntry = { comment: FeedComment; replies: FeedComment[] }

/**
 * One level of answers. An answer to an answer, and one whose comment is gone, is an entry of its own; what is an entry
 * is nobody's answer.
 */
export function threadFeedComments(comments: readonly FeedComment[]): CommentEntry[] {
  const tops = new Set(comments.filter(({ parent_comment_id: parent }) => !parent).map(comment => comment.comment_id))
  const isReply = ({ parent_comment_id: parent }: FeedComment) => !!parent && tops.has(parent)
  const replies = comments.filter(isReply)
  return comments
    .filter(comment => !isReply(comment))
    .sort((a, b) => compareTexts(a.created_at, b.created_at))
    .map(comment => ({
      comment,
      replies: replies.filter(({ parent_comment_id: parent }) => parent === comment.comment_id),
    }))
}
