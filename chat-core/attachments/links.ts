import { accountId } from '../../common/account.ts'
import { resolveAttachmentLink } from '../api/teamChat.ts'
import type { ConversationRef, Message, MessageAttachment } from '../api/types.ts'
import type { ChatStore } from '../chat/state.ts'
import { systemClock, type Clock } from '../clock.ts'
import { runWithConcurrency } from '../flights.ts'
import type { MediaPrefsStore } from './mediaPrefs.ts'
import { createSignedLinks } from './signedLinks.ts'

type LinkOptions = {
  /** Ask for the server's address even when this device still has the file that it sent. */
  remote?: boolean
}

/**
 * Addresses under which attachments can be drawn, played and saved. The server signs them for a quarter of an hour, so
 * ask again at every press instead of keeping one.
 */
export type AttachmentLinks = {
  /** Rejects with a text for the person. */
  resolveAttachmentUrl(ref: ConversationRef, seq: number, index: number, options?: LinkOptions): Promise<string>
  /** What can be used without waiting, or null. */
  cachedAttachmentUrl(ref: ConversationRef, seq: number, index: number, options?: LinkOptions): string | null
  /** Takes over the local address of a file that was just sent, and releases it when its time has come. */
  rememberLocalAttachmentUrl(ref: ConversationRef, seq: number, index: number, url: string): void
  /** Call this when an address didn't work, then resolve again. */
  forgetAttachmentUrl(ref: ConversationRef, seq: number, index: number, url: string): void
  /** Hands the addresses of the newest images of the open thread to `warm`, until the answer is called. */
  installImagePrefetch(warm: (url: string) => void): () => void
}

const MOST_LOCAL = 60
const PREFETCHED = 24
const WARMED = 6

export function createAttachmentLinks(
  chat: ChatStore,
  { mediaPrefs, clock = systemClock }: { mediaPrefs: MediaPrefsStore; clock?: Clock },
): AttachmentLinks {
  const remoteLinks = createSignedLinks(chat, clock)
  const localLinks = new Map<string, string>()

  /** Names the account too, so that no account is served another's link. */
  function keyOf(ref: ConversationRef, seq: number, index: number): string | null {
    const { session } = chat.getState()
    return session && `${accountId(session)}|${ref}/${seq}/${index}`
  }

  const cachedAttachmentUrl: AttachmentLinks['cachedAttachmentUrl'] = (ref, seq, index, { remote = false } = {}) => {
    const key = keyOf(ref, seq, index)
    if (!key) return null
    return (remote ? undefined : localLinks.get(key)) ?? remoteLinks.cached(key)
  }

  const resolveAttachmentUrl: AttachmentLinks['resolveAttachmentUrl'] = async (ref, seq, index, options) => {
    const key = keyOf(ref, seq, index)
    if (!key) throw new Error('Logg inn for å åpne vedlegget')
    return cachedAttachmentUrl(ref, seq, index, options)
      ?? remoteLinks.resolve(key, client => resolveAttachmentLink(client, ref, seq, index))
  }

  async function prefetchThreadImages(ref: ConversationRef, messages: readonly Message[], warm: (url: string) => void) {
    if (!mediaPrefs.getState().autoImages) return
    const images = newestImages(messages)
    await runWithConcurrency(images, async ({ seq, index, isWarm }) => {
      try {
        if (cachedAttachmentUrl(ref, seq, index)) return
        const url = await resolveAttachmentUrl(ref, seq, index)
        if (isWarm) warm(url)
      } catch {
        // The image asks again when it is drawn.
      }
    }, { concurrency: 3 })
  }

  return {
    resolveAttachmentUrl,
    cachedAttachmentUrl,

    rememberLocalAttachmentUrl(ref, seq, index, url) {
      const key = keyOf(ref, seq, index)
      if (!key) return release(url)
      const before = localLinks.get(key)
      if (before && before !== url) release(before)
      localLinks.delete(key)
      localLinks.set(key, url)
      for (const [oldest, oldUrl] of localLinks) {
        if (localLinks.size <= MOST_LOCAL) break
        localLinks.delete(oldest)
        release(oldUrl)
      }
    },

    forgetAttachmentUrl(ref, seq, index, url) {
      const key = keyOf(ref, seq, index)
      if (!key) return
      remoteLinks.forget(key, url)
      if (localLinks.get(key) !== url) return
      localLinks.delete(key)
      release(url)
    },

    installImagePrefetch(warm) {
      const prefetch = () => {
        const { thread } = chat.getState()
        if (thread?.messages.length) void prefetchThreadImages(thread.conversationId, thread.messages, warm)
      }
      prefetch()
      return chat.subscribe((state, before) => {
        if (state.thread?.messages !== before.thread?.messages) prefetch()
      })
    },
  }
}

/** Gives the memory behind an object address back. */
export function release(url: string | undefined): void {
  if (url?.startsWith('blob:')) URL.revokeObjectURL(url)
}

/** A document of the company's files that was shared here; it isn't stored with the message. */
export const isDriveAttachment = ({ kind, content_type }: Pick<MessageAttachment, 'kind' | 'content_type'>) =>
  kind === 'drive' || content_type === 'application/x-zelto-drive'

export const isImageAttachment = (attachment: Pick<MessageAttachment, 'kind' | 'content_type'>) =>
  !isDriveAttachment(attachment) && (attachment.content_type ?? '').startsWith('image/')

function newestImages(messages: readonly Message[]): { seq: number; index: number; isWarm: boolean }[] {
  const images: { seq: number; index: number; isWarm: boolean }[] = []
  for (let place = messages.length - 1; place >= 0 && images.length < PREFETCHED; place -= 1) {
    const { message_seq: seq, attachments = [], deleted } = messages[place]!
    if (deleted) continue
    for (const attachment of attachments.filter(isImageAttachment)) {
      images.push({ seq, index: attachment.index, isWarm: images.length < WARMED })
    }
  }
  return images.slice(0, PREFETCHED)
}
