import type { PostDraft, Writing } from './state.ts'

/** What a restart can bring back of it: nothing is on its way then, and chosen files can't be written down. */
export function toKeep({ comments, post }: Writing): Writing | null {
  const begun = post && isBegun(post) ? post : null
  if (!begun && Object.keys(comments).length === 0) return null
  return {
    post: begun && {
      ...begun,
      files: [],
      lost: begun.lost && { ...begun.lost, work: { ...begun.lost.work, files: [] } },
      publishing: false,
      error: begun.files.length > 0 ? 'Legg ved filene på nytt. De fulgte ikke med da appen startet.' : null,
    },
    comments: Object.fromEntries(
      Object.entries(comments).map(([key, draft]) => [key, { ...draft, sending: false, error: null }]),
    ),
  }
}

const isBegun = ({ files, options, tags, text, typedTag }: PostDraft) =>
  files.length > 0 || tags.length > 0 || [text, typedTag, ...options].some(written => written.trim())
