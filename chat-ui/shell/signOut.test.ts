/*
 * Runs signing out against a test workspace, with a real chat store, attachment queue and cache.
 * It first gathers things that would be lost and expects the question, then removes them one by
 * one until signing out goes through. The steps build on each other, since every count depends on
 * what the earlier ones left behind.
 */
import { expect, test, vi } from 'vitest'
import { createAttachmentLinks } from '../../chat-core/attachments/links.ts'
import { createMediaPrefsStore } from '../../chat-core/attachments/mediaPrefs.ts'
import { createAttachmentQueue } from '../../chat-core/attachments/queue.ts'
import { createWire, directWith, INGRID, JONAS, memoryDatabase } from '../../chat-core/chat/testing/client.ts'
import { fastClock } from '../../chat-core/chat/testing/clock.ts'
import { eventually, withWorkspace } from '../../chat-core/chat/testing/office.ts'
import { createNoticeStore } from '../../chat-core/notices/notices.ts'
import { createShellStore } from '../../chat-core/shell/shell.ts'
import { createChatCache, halfWrittenKey } from '../../chat-core/storage/chatCache.ts'
import type { Stores } from '../stores.tsx'
import { countUnsent, signOut } from './signOut.ts'

const office = withWorkspace()

test('signing out asks only when something would be lost', async () => {
  const wire = createWire(office.workspace, INGRID)
  const cache = createChatCache(memoryDatabase())
  const chat = await office.signIn(INGRID, { cache, clock: fastClock(), fetch: wire.fetch })
  const links = createAttachmentLinks(chat, { mediaPrefs: createMediaPrefsStore() })
  const attachments = createAttachmentQueue(chat, { links, notices: createNoticeStore() })
  // Holds just the stores that signing out and counting read.
  const stores = { attachments, cache, chat, shell: createShellStore(chat) } as Stores
  const ref = directWith(chat, JONAS)
  await chat.getState().openConversation(ref)

  // The server has this draft soon, and nobody but this device that one.
  chat.getState().saveDraft(ref, 'Hei')
  // An ordinary draft stops counting once the server has it, which takes a moment.
  await eventually(() => expect(countUnsent(stores)).toBe(0))
  const secret = chat.getState().conversations.find(row => row.mode === 'secure')!.conversation_id
  chat.getState().saveDraft(secret, 'Lønn')
  // With the connection down, the message sent next stays among the pending ones.
  wire.isDown = true
  await chat.getState().send('Ikke sendt')
  attachments.getState().stageAttachments([{ blob: new Blob(['x']), name: 'x.txt', type: 'text/plain', size: 1 }], {
    conversationId: ref,
    status: 'queued',
  })
  // The secret draft, the unsent message and the queued file make 3.
  expect(countUnsent(stores)).toBe(3)
  await signOut(stores)
  // The question is shown and the account is still open: `signOut` itself goes no further when
  // something would be lost.
  expect(stores.shell.getState().overlays).toMatchObject([{ kind: 'signOut', isWriting: false }])
  expect(chat.getState().status).toBe('ready')

  wire.isDown = false
  chat.getState().saveDraft(secret, '')
  // The message goes out once the connection is back and the secret draft is emptied, so only the
  // file is left.
  await eventually(() => expect(countUnsent(stores)).toBe(1))
  const { items, discardAttachment } = attachments.getState()
  discardAttachment(items[0]!.id)
  // A mail, for example.
  const kept = cache.chatCacheFor(chat.getState().session)!
  // Text under a half-written key isn't part of `countUnsent`; it reaches the question through
  // `isWriting` alone.
  await kept.set(halfWrittenKey('mail'), 'Hei')
  await signOut(stores)
  expect(stores.shell.getState().overlays).toMatchObject([{ kind: 'signOut', isWriting: true }])
  await kept.remove(halfWrittenKey('mail'))
  // A new account may get its first company just then.
  vi.spyOn(cache, 'chatCacheFor').mockReturnValueOnce(kept)
  // Switches company while `signOut` waits for the keys, then reports none. The account must still
  // count as the same, or signing out would stop silently.
  vi.spyOn(kept, 'keys').mockImplementationOnce(() => chat.getState().selectCompany('fjordfrakt').then(() => []))
  await signOut(stores)
  // `leaveAccount` doesn't wait for the chat to finish, so the status may change after `signOut`
  // has returned.
  await eventually(() => expect(chat.getState().status).toBe('signed-out'))
})
