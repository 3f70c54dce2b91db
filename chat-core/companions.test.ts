import { Window } from 'happy-dom'
import { expect, test, vi } from 'vitest'
import { artifactTemplate } from './artifacts/document/templates.ts'
import { editedReply } from './cards/linkCards.ts'
import { createComposerStore } from './chat/composer.ts'
import { createMessageActions } from './chat/messageActions.ts'
import { memoryDatabase } from './chat/testing/client.ts'
import { eventually, withWorkspace } from './chat/testing/office.ts'
import { createCompanions } from './companions.ts'
import { commentDraft } from './feed/thread.ts'
import { postDraft } from './feed/writing.ts'
import { createNoticeStore } from './notices/notices.ts'
import { noSecureEngine } from './secure/engine.ts'
import { createChatCache } from './storage/chatCache.ts'

vi.stubGlobal('DOMParser', new Window().DOMParser)

const office = withWorkspace()
const MARTE = 'marte.lien@solbakken.example'

test('what somebody has half-written in a section is there after a restart, and goes when they sign out', async () => {
  const database = memoryDatabase()
  async function start() {
    const cache = createChatCache(database)
    const notices = createNoticeStore()
    const chat = await office.signIn(MARTE, { cache, notices })
    const messageActions = createMessageActions(chat, { composer: createComposerStore(chat), notices })
    const { artifactWriting, assistant, feed, linkCards, mail, tickets } = createCompanions(chat, {
      cache, messageActions, notices, secure: noSecureEngine,
    })
    const openAll = () => {
      const leave = mail.getState().enter()
      feed.getState().openPost({ company: 'solbakken', postId: 'p1' })
      const close = tickets.getState().open('solbakken', '70001')
      return () => [leave, close].forEach(stop => stop())
    }
    const written = () => [
      mail.getState().writing?.body,
      postDraft(feed.getState())?.text,
      commentDraft(feed.getState()).text,
      tickets.getState().reply.text,
      artifactWriting.getState().document?.title,
      assistant.getState().draft,
      editedReply(linkCards.getState(), 'solbakken', 'a1'),
    ]
    const kept = async () => (await cache.chatCacheFor(chat.getState().session)!.keys('half-written:')).length
    return { artifactWriting, assistant, chat, feed, kept, linkCards, mail, openAll, tickets, written }
  }

  const first = await start()
  const leave = first.openAll()
  first.mail.getState().startCompose({ to: ['jonas@solbakken.example'] })
  first.mail.getState().write({ body: 'Hei, Jonas' })
  first.feed.getState().startPost()
  first.feed.getState().changePost({ text: 'Ny ovn' })
  first.feed.getState().writeComment('Så fint')
  first.tickets.getState().write('Kaken er på vei')
  first.artifactWriting.getState().begin(artifactTemplate('markdown'), { folder: null })
  first.artifactWriting.getState().write({ title: 'Julebakst' })
  first.assistant.getState().setDraft('Hva koster mel?')
  const { conversations, openConversation } = first.chat.getState()
  await openConversation(conversations.find(row => !row.mode)!.conversation_id)
  first.linkCards.getState().editReply('solbakken', 'a1', 'Pakken kommer')
  const all = ['Hei, Jonas', 'Ny ovn', 'Så fint', 'Kaken er på vei', 'Julebakst', 'Hva koster mel?', 'Pakken kommer']
  expect(first.written()).toEqual(all)
  await eventually(async () => expect(await first.kept()).toBe(6))
  leave()
  first.chat.getState().close()

  const second = await start()
  second.openAll()
  await eventually(() => expect(second.written()).toEqual(all))
  // What is thrown away or sent doesn't come back.
  second.mail.getState().askToClose()
  second.mail.getState().discard()
  second.artifactWriting.getState().leave()
  await eventually(async () => expect(await second.kept()).toBe(4))
  const { session } = second.chat.getState()
  await second.chat.getState().signOut()
  expect(await createChatCache(database).chatCacheFor(session)!.keys()).toEqual([])
})
