// @vitest-environment happy-dom
import { createRoot, type Root } from 'react-dom/client'
import { Headers, Request, Response } from 'undici'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Message } from '../../chat-core/api/types.ts'
import { createComposerStore } from '../../chat-core/chat/composer.ts'
import { createMessageActions } from '../../chat-core/chat/messageActions.ts'
import { directWith, INGRID, JONAS } from '../../chat-core/chat/testing/client.ts'
import { withWorkspace } from '../../chat-core/chat/testing/office.ts'
import { createNoticeStore } from '../../chat-core/notices/notices.ts'
import { isSecureConversation, SECURE_EXPORT_REFUSED } from '../../chat-core/secure/conversations.ts'
import { StoresProvider, type Stores } from '../stores.tsx'
import { CreateTaskDialog } from './CreateTaskDialog.tsx'

/**
 * One workspace serves the whole file; the page root is made anew by the test and taken down after
 * it.
 */
const office = withWorkspace()
let root: Root
beforeEach(() => {
  // Those of the page's stand-in send no cookies.
  for (const [name, real] of Object.entries({ Headers, Request, Response })) vi.stubGlobal(name, real)
})
// Unmounting comes first, so that effects are cleaned up while the replaced globals are still in
// place.
afterEach(() => {
  root.unmount()
  vi.unstubAllGlobals()
})

test('what was encrypted becomes no task, whoever asks for one', async () => {
  const chat = await office.signIn(INGRID)
  const notices = createNoticeStore()
  const composer = createComposerStore(chat)
  // Only the stores that the dialog reads on this path are real, hence the cast through Partial
  // below.
  const stores = { chat, composer, notices, messageActions: createMessageActions(chat, { composer, notices }) }
  const page = document.createElement('div')
  root = createRoot(page)
  // The key is the conversation, so the second call mounts a new dialog instead of updating the
  // refused one.
  const show = (message: Partial<Message>, onClose: () => void) =>
    root.render(
      <StoresProvider stores={stores as Partial<Stores> as Stores}>
        <CreateTaskDialog
          key={message.conversation_id}
          message={{ message_seq: 1, sender_email: JONAS, body: 'Koden er 4711', ...message } as Message}
          seed={{ taskTitle: 'Fra et kort' }}
          onClose={onClose}
        />
      </StoresProvider>,
    )
  const secure = chat.getState().conversations.find(isSecureConversation)!
  const closed = vi.fn()
  show({ conversation_id: secure.conversation_id }, closed)
  // The page is also empty before React has drawn anything. Waiting for the close first makes the
  // check for empty text mean something.
  await vi.waitFor(() => expect(closed).toHaveBeenCalled())
  expect(page.textContent).toBe('')
  expect(JSON.stringify(notices.getState())).toContain(SECURE_EXPORT_REFUSED)

  // The same body in an ordinary direct conversation does appear, which shows that the refusal
  // came from the conversation and not from the text or the seed.
  show({ conversation_id: directWith(chat, JONAS) }, closed)
  await vi.waitFor(() => expect(page.textContent).toContain('Koden er 4711'))
})
