import { expect, test } from 'vitest'
import { createComposerStore } from '../../chat-core/chat/composer.ts'
import { createMessageActions } from '../../chat-core/chat/messageActions.ts'
import { bodies, createWire, directWith, INGRID, JONAS } from '../../chat-core/chat/testing/client.ts'
import { withWorkspace } from '../../chat-core/chat/testing/office.ts'
import { createCompanions } from '../../chat-core/companions.ts'
import { createNoticeStore } from '../../chat-core/notices/notices.ts'
import { noSecureEngine } from '../../chat-core/secure/engine.ts'
import { createChatCache } from '../../chat-core/storage/chatCache.ts'
import { sendText } from './sendText.ts'

const office = withWorkspace()

async function openDirect() {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const ref = directWith(chat, JONAS)
  await chat.getState().openConversation(ref)
  const notices = createNoticeStore()
  const composer = createComposerStore(chat)
  const messageActions = createMessageActions(chat, { composer, notices })
  const companions = createCompanions(chat, { cache: createChatCache(null), secure: noSecureEngine, messageActions, notices })
  const stores = { ...companions, chat, composer, messageActions, notices }
  const newest = () => chat.getState().thread!.messages.at(-1)!
  return { chat, composer, newest, notices, ref, send: (text: string) => sendText(stores, ref, text), wire }
}

test('an edit that fails comes back with what was typed, and waits for a field that is in use', async () => {
  const { chat, composer, newest, notices, ref, send, wire } = await openDirect()
  await chat.getState().send('Vi ses klokka åtte')
  const edited = newest()
  const edit = () => composer.getState().editing && composer.getState().editText
  async function saveWithoutNetwork(text: string) {
    composer.getState().setEditing(edited)
    composer.getState().setEditText(text)
    wire.isDown = true
    send(text)
    expect([edit(), bodies(chat).at(-1)]).toEqual([null, text])
  }
  const failure = () => expect.poll(() => notices.getState().notices.map(notice => notice.text))
    .toEqual(['Kunne ikke lagre. Prøv igjen.'])

  await saveWithoutNetwork('Vi ses klokka ni')
  await failure()
  expect([edit(), bodies(chat).at(-1)]).toEqual(['Vi ses klokka ni', 'Vi ses klokka åtte'])

  notices.getState().clear()
  await saveWithoutNetwork('Vi ses klokka ti')
  chat.getState().saveDraft(ref, 'Noe annet')
  await failure()
  expect(edit()).toBeNull()
  composer.getState().setEditing(edited)
  expect(edit()).toBe('Vi ses klokka ti')

  // Given up on purpose.
  composer.getState().setEditing(null)
  composer.getState().setEditing(edited)
  expect(edit()).toBe('Vi ses klokka åtte')
})
