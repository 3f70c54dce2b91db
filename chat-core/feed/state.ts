import type { StoreApi } from 'zustand/vanilla'
import type { FeedComment, FeedPost, FeedPostInput, FeedTag } from '../api/feed.ts'
import type { PickedFile } from '../api/types.ts'
import type { ChatStore } from '../chat/state.ts'
import type { NoticeStore } from '../notices/notices.ts'
import type { LostTry } from '../sendOnce.ts'
import type { FeedCursors } from './companies.ts'
import type { PostPlace } from './posts.ts'
import type { FeedOpenRequestStore } from './requests.ts'
import type { CompanyNewsSelectionStore } from './selection.ts'
import type { FeedUnreadStore } from './unread.ts'

/** The open post with its comments. */
export type FeedThread = PostPlace & {
  comments: readonly FeedComment[]
  loading: boolean
  error: string | null
  /** The comment that the person has just sent: they want to see it. */
  sent: string | null
}

/** Topics, and the one that is being typed. */
export type WrittenTags = { tags: readonly string[]; typedTag: string }

export type DraftFile = PickedFile & { id: number; alt: string }

/** `Work` as it was sent, and the ids of what stood there before. */
export type LostPost = LostTry<FeedPostInput & { company: string; body: string }, readonly string[]>
export type LostComment = LostTry<{ text: string; parent: string }, readonly string[]>

export type PostDraft = WrittenTags & {
  company: string
  text: string
  files: readonly DraftFile[]
  /** Of the poll; none without one. */
  options: readonly string[]
  publishing: boolean
  error: string | null
  /** An earlier try that may have arrived. */
  lost: LostPost | null
}

/** What its author can change. Comments have no topics. */
export type Edited = { text: string; tags: readonly string[] }

/** What is being written below a post. */
export type CommentDraft = {
  text: string
  /** The text answers this comment. */
  replyTo: FeedComment | null
  /** Stands in the field in place of the text, which comes back afterwards. Without a comment it is the post. `begun`: as it was. */
  edit: (WrittenTags & Edited & { comment: FeedComment | null; begun?: Edited }) | null
  sending: boolean
  error: string | null
  lost: LostComment | null
}

/** What somebody has begun to write, `comments` by `placeKey`. */
export type Writing = { post: PostDraft | null; comments: Readonly<Record<string, CommentDraft>> }

export type FeedFields = {
  /** Of the followed companies, as far as they were fetched. */
  posts: readonly FeedPost[]
  loading: boolean
  error: string | null
  /** The last load failed, for some companies at least. */
  isIncomplete: boolean
  /** Where the next pages begin. */
  cursors: FeedCursors | null
  /** Keys of the topics to which the list is narrowed. */
  tags: readonly string[]
  /** The topics of the followed companies. */
  vocabulary: readonly FeedTag[]
  /** A reaction, vote or confirmation is on its way; one at a time. */
  busy: boolean
  thread: FeedThread | null
  /** The `accountId` of the open account. */
  account: string
  /** By account: nothing of it is lost while another one is open, or another section. */
  writing: Readonly<Record<string, Writing>>
}

export type FeedListActions = {
  /** The feed is on the screen from now until the answer is called. It starts over, and keeps what is open. */
  show(): () => void
  refresh(): Promise<void>
  loadMore(): Promise<void>
  /** Does the last load again. */
  retry(): Promise<void>
  toggleTag(tag: string): Promise<void>
  showAllTags(): Promise<void>
  react(post: FeedPost, emoji: string, on: boolean): Promise<void>
  vote(post: FeedPost, optionId: string): Promise<void>
  acknowledge(post: FeedPost): Promise<void>
  /** Shows what was asked for from outside, if that can be shown now. */
  openRequested(): Promise<void>
}

export type FeedThreadActions = {
  openPost(place: PostPlace): void
  closePost(): void
  loadComments(): Promise<void>
  /** Of what is in the field: the text, or that of an edit. */
  writeComment(text: string): void
  reply(comment: FeedComment): void
  /** Without a comment it is the post. */
  edit(comment: FeedComment | null): void
  changeEditTags(tags: Partial<WrittenTags>): void
  /** Goes back to a new comment. */
  cancelReply(): void
  sendComment(): Promise<void>
  deletePost(): Promise<void>
  deleteComment(commentId: string): Promise<void>
}

export type FeedWritingActions = {
  startPost(): void
  cancelPost(): void
  changePost(change: Partial<Pick<PostDraft, 'company' | 'text' | 'files' | 'options' | 'tags' | 'typedTag'>>): void
  /** Adds the file that somebody is choosing. */
  attach(choosing: Promise<PickedFile | undefined>): Promise<void>
  publish(): Promise<void>
}

export type FeedState = FeedFields & FeedListActions & FeedThreadActions & FeedWritingActions
export type FeedStore = StoreApi<FeedState>

/** What the parts of the store share. */
export type FeedCore = {
  chat: ChatStore
  get: () => FeedState
  set: (change: Partial<FeedFields>) => void
  feedRequests: FeedOpenRequestStore
  feedUnread: FeedUnreadStore
  newsSelection: CompanyNewsSelectionStore
  notices: NoticeStore
}
