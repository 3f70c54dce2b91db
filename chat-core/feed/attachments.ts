import { accountId } from '../../common/account.ts'
import { feedAttachmentUrl, type FeedAttachment } from '../api/feed.ts'
import { createSignedLinks } from '../attachments/signedLinks.ts'
import type { ChatStore } from '../chat/state.ts'
import type { Clock } from '../clock.ts'

/** A picture or file of a post. */
export type FeedFile = FeedAttachment & { company: string }

/** Addresses under which the files of posts can be drawn and opened. Ask again at every press. */
export type FeedAttachments = {
  cached(file: FeedFile): string | null
  resolve(file: FeedFile): Promise<string>
  forget(file: FeedFile, url: string): void
}

export function createFeedAttachments(chat: ChatStore, clock?: Clock): FeedAttachments {
  const links = createSignedLinks(chat, clock)
  const keyOf = ({ company, attachment_id: id }: FeedFile) => {
    const { session } = chat.getState()
    return `${session && accountId(session)}|${company}/${id}`
  }
  return {
    cached: file => links.cached(keyOf(file)),
    resolve: file =>
      links.resolve(keyOf(file), client => feedAttachmentUrl(client, file.company, file.attachment_id)),
    forget: (file, url) => links.forget(keyOf(file), url),
  }
}

export const isImageAttachment = ({ content_type: type }: FeedAttachment) => (type ?? '').startsWith('image/')

/** What a picture shows, in words. Who left the description empty meant it. */
export const altText = ({ alt, name }: FeedAttachment) => alt ?? name ?? ''

/** What kind of file a name tells of. */
export function extensionBadge(name: string): string {
  return /.\.([^.]{2,4})$/.exec(name)?.[1]!.toUpperCase() ?? 'FIL'
}
