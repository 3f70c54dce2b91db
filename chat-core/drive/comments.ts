import { createStore, type StoreApi } from 'zustand/vanilla'
import { deleteComment, editComment, listComments, postComment, type CommentPage } from '../api/drive.ts'
import type { ApiClient } from '../api/client.ts'
import { driveErrorText, isAbsentError } from '../api/driveErrors.ts'
import type { DriveComment } from '../api/driveRecords.ts'
import { onAccountChange, sameAccount } from '../chat/accountChange.ts'
import { failureTeller } from '../chat/failureTeller.ts'
import type { ChatStore } from '../chat/state.ts'
import { systemClock, type Clock } from '../clock.ts'
import type { NoticeStore } from '../notices/notices.ts'
import { createRemoval, createSendOnce, newIn, orAgain } from '../sendOnce.ts'
import { driveFileName } from './files.ts'
import { append } from './listActions.ts'
import { findDriveFile, patchDriveFile, type DriveLists } from './records.ts'
import { setSupport, type DriveSupportStore } from './support.ts'

type CommentFields = {
  /** The document that the comments are about. */
  fileId: string | null
  /** Oldest first. */
  comments: readonly DriveComment[]
  /** Where the newer ones begin; null when all are here. */
  cursor: string | null
  loading: boolean
  loaded: boolean
  error: string | null
  posting: boolean
}

/** Where it is said what became of a comment. */
export const commentsPlace = (fileId: string) => `comments ${fileId}`

/** Actions answer false when they failed or had nothing to do. */
export type DriveCommentsState = CommentFields & {
  /** What was written about each document and isn't posted yet. */
  drafts: Readonly<Record<string, string>>
  /** Changed texts that couldn't be saved, by comment. They stand in its editor, whichever document was open by then. */
  unsaved: Readonly<Record<string, string>>
  /** What is written on there stays, too. */
  writeOn(commentId: string, text: string): void
  /** The person gives up what they wanted to change in a comment. */
  giveUpEdit(commentId: string): void
  write(fileId: string, text: string): void
  load(fileId: string): Promise<void>
  loadMore(): Promise<void>
  post(text: string): Promise<boolean>
  edit(commentId: string, text: string): Promise<boolean>
  remove(commentId: string): Promise<boolean>
  /** Finds out whether a server without comments has learnt them. */
  reprobe(fileId: string): Promise<void>
}
export type DriveCommentsStore = StoreApi<DriveCommentsState>

const REPROBE_MS = 30_000

const nothing: CommentFields = {
  fileId: null,
  comments: [],
  cursor: null,
  loading: false,
  loaded: false,
  error: null,
  posting: false,
}

type CommentsWorld = DriveLists & { driveSupport: DriveSupportStore; notices: NoticeStore; clock?: Clock }

/** What people say about one document. */
export function createDriveCommentsStore(
  chat: ChatStore,
  { driveSupport, notices, clock = systemClock, ...lists }: CommentsWorld,
): DriveCommentsStore {
  let probedAt = -Infinity
  /** Documents with a comment on its way. Whoever comes back to one must not post it again. */
  let underway = new Set<string>()
  const postOnce = createSendOnce<{ fileId: string; body: string; me: string }, readonly string[], DriveComment>()
  const takeAway = createRemoval(isAbsentError)

  const store = createStore<DriveCommentsState>()((set, get) => {
    /** Answers a test for after a wait: are the comments still those of the same document? */
    function sameFile(): () => boolean {
      const { fileId } = get()
      const isSameAccount = sameAccount(chat.getState)
      return () => isSameAccount() && get().fileId === fileId
    }

    function count(fileId: string, step: 1 | -1): void {
      const file = findDriveFile(lists, fileId)
      if (file) patchDriveFile(lists, { ...file, comment_count: Math.max(0, (file.comment_count ?? 0) + step) })
    }

    function nameOf(fileId: string): string {
      const file = findDriveFile(lists, fileId)
      return file ? driveFileName(file) : 'Filer'
    }

    /** What fails is said at the document, and told to whoever has left it. */
    function failing(fileId: string): (error: unknown, what: string) => void {
      const isWanted = sameFile()
      const about = nameOf(fileId)
      const tellFailure = failureTeller(chat, notices, commentsPlace(fileId))
      return (error, what) => {
        if (isWanted()) set({ error: driveErrorText(error, what) })
        tellFailure(about, what)
      }
    }

    const withoutEdit = (id: string) => {
      const { [id]: _saved, ...unsaved } = get().unsaved
      return { unsaved }
    }

    return {
      ...nothing,
      drafts: {},
      unsaved: {},
      writeOn: (id, text) => set(({ unsaved }) => (id in unsaved ? { unsaved: { ...unsaved, [id]: text } } : {})),
      giveUpEdit: id => set(withoutEdit(id)),

      write(fileId, text) {
        set(({ drafts: { [fileId]: _old, ...others } }) => ({ drafts: text ? { ...others, [fileId]: text } : others }))
      },

      async load(fileId) {
        set({ ...nothing, fileId, loading: true, posting: underway.has(fileId) })
        const isWanted = sameFile()
        const settled = { loading: false, loaded: true }
        try {
          const page = await listComments(chat.getState().client, fileId)
          if (!isWanted()) return
          setSupport(driveSupport, 'comments', true)
          set(({ comments }) => ({ ...settled, comments: append(page.comments, comments, commentId), cursor: page.next_cursor }))
        } catch (error) {
          if (!isWanted()) return
          if (isAbsentError(error)) {
            setSupport(driveSupport, 'comments', false)
            set(settled)
          } else set({ ...settled, error: driveErrorText(error, 'Kunne ikke hente kommentarene.') })
        }
      },

      async loadMore() {
        const { fileId, cursor, loading } = get()
        if (!fileId || !cursor || loading) return
        const isWanted = sameFile()
        set({ loading: true })
        try {
          const page = await listComments(chat.getState().client, fileId, { cursor })
          if (!isWanted()) return
          set(({ comments }) =>
            ({ loading: false, comments: append(comments, page.comments, commentId), cursor: page.next_cursor }))
        } catch (error) {
          if (isWanted()) set({ loading: false, error: driveErrorText(error, 'Kunne ikke hente flere kommentarer.') })
        }
      },

      async post(text) {
        const { comments, cursor, fileId, loaded, posting } = get()
        const body = text.trim()
        if (!fileId || !body || posting) return false
        const isSameAccount = sameAccount(chat.getState)
        const isWanted = sameFile()
        const posts = underway.add(fileId)
        const failed = failing(fileId)
        set({ posting: true, error: null })
        const settle = () => {
          posts.delete(fileId)
          if (isWanted()) set({ posting: false })
        }
        try {
          const { client } = chat.getState()
          const comment = await postOnce({
            work: { fileId, body, me: client.me },
            note: async () => (loaded && !cursor ? comments : await allComments(client, fileId)).map(commentId),
            send: () => postComment(client, fileId, body),
            find: async ({ before }) =>
              newIn(await allComments(client, fileId), before, commentId).find(one => one.mine && one.body === body),
          })
          settle()
          if (isSameAccount()) {
            count(fileId, 1)
            // Whatever was written meanwhile stays.
            if (get().drafts[fileId] === text) get().write(fileId, '')
          }
          if (isWanted()) set(({ comments }) => ({ comments: append(comments, [comment], commentId) }))
          return true
        } catch (error) {
          settle()
          failed(error, 'Kunne ikke legge inn kommentaren.')
          return false
        }
      },

      async edit(id, text) {
        const { fileId } = get()
        const body = text.trim()
        if (!fileId || !body) return false
        const isSameAccount = sameAccount(chat.getState)
        const isWanted = sameFile()
        const failed = failing(fileId)
        try {
          const { client } = chat.getState()
          const changed = await orAgain(() => editComment(client, fileId, id, body))
          if (isSameAccount()) set(withoutEdit(id))
          if (isWanted()) set(({ comments }) => ({ comments: comments.map(one => (one.comment_id === id ? changed : one)) }))
          return true
        } catch (error) {
          if (isSameAccount()) set({ unsaved: { ...get().unsaved, [id]: text } })
          failed(error, 'Kunne ikke endre kommentaren.')
          return false
        }
      },

      async remove(id) {
        const { fileId, comments } = get()
        const place = comments.findIndex(comment => comment.comment_id === id)
        if (!fileId) return false
        const isSameAccount = sameAccount(chat.getState)
        const isWanted = sameFile()
        const failed = failing(fileId)
        set({ comments: comments.filter(comment => comment.comment_id !== id) })
        try {
          const { client } = chat.getState()
          await takeAway(id, () => deleteComment(client, fileId, id))
          if (isSameAccount()) count(fileId, -1)
          return true
        } catch (error) {
          failed(error, 'Kunne ikke slette kommentaren.')
          if (!isWanted()) return false
          const returned = comments[place]
          // What has come or gone meanwhile stays so.
          const before = new Set(comments.slice(0, place).map(commentId))
          set(({ comments: now }) => {
            const at = now.findLastIndex(comment => before.has(comment.comment_id)) + 1
            return { comments: returned ? [...now.slice(0, at), returned, ...now.slice(at)] : now }
          })
          return false
        }
      },

      async reprobe(fileId) {
        if (driveSupport.getState().comments !== false || clock.now() - probedAt < REPROBE_MS) return
        probedAt = clock.now()
        const isSameAccount = sameAccount(chat.getState)
        const answer = await listComments(chat.getState().client, fileId, { limit: 1 }).catch(() => null)
        if (answer && isSameAccount()) setSupport(driveSupport, 'comments', true)
      },
    }
  })
  onAccountChange(chat, () => {
    probedAt = -Infinity
    underway = new Set()
    store.setState({ ...nothing, drafts: {}, unsaved: {} })
  })
  return store
}

async function allComments(client: ApiClient, fileId: string): Promise<DriveComment[]> {
  const comments: DriveComment[] = []
  let cursor: string | null = null
  do {
    const page: CommentPage = await listComments(client, fileId, { cursor })
    comments.push(...page.comments)
    cursor = page.next_cursor
  } while (cursor)
  return comments
}

const commentId = (comment: DriveComment) => comment.comment_id
