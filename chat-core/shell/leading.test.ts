/*
 * Each row plays one scene: Ingrid opens her direct conversation with Jonas, a lead is prepared,
 * she may do one thing, and then the lead is called. The row's wording chooses that one thing, so
 * labels and conditions have to change together. The result is either the made conversation on the
 * screen or a notice.
 */
import { expect, test } from 'vitest'
import { createComposerStore } from '../chat/composer.ts'
import { directWith, INGRID, JONAS } from '../chat/testing/client.ts'
import { withWorkspace } from '../chat/testing/office.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { leadUnlessGone } from './leading.ts'
import { createShellStore } from './shell.ts'

const office = withWorkspace()

test.each([
  ['waits', true],
  ['has opened another conversation', false],
  ['has opened another section', false],
  ['writes', false],
  ['edits a message', false],
  ['searches', false],
])('somebody who %s is led to what was made: %s', async (what, isLed) => {
  const chat = await office.signIn(INGRID)
  const composer = createComposerStore(chat)
  const stores = { chat, composer, notices: createNoticeStore(), shell: createShellStore(chat) }
  const open = directWith(chat, JONAS)
  const [other, made] = chat.getState().conversations.filter(row => row.kind === 'group').map(row => row.conversation_id)
  await chat.getState().openConversation(open)
  // The place is remembered here: after the first opening, which would itself count as going on,
  // and before the action.
  const lead = leadUnlessGone(stores)
  if (what.includes('conversation')) await chat.getState().openConversation(other!)
  if (what.includes('section')) stores.shell.getState().setTab('calendar')
  if (what === 'writes') chat.getState().saveDraft(open, 'Hei')
  if (what.includes('edits')) composer.getState().setEditing(chat.getState().thread!.messages[0]!)
  if (what === 'searches') stores.shell.getState().setQuery('Hei')
  // Read before the lead runs, so that whoever went on must still be where they went.
  const place = [chat.getState().activeId, stores.shell.getState().tab]
  await lead(made!, 'Det er laget.')
  expect([chat.getState().activeId, stores.shell.getState().tab]).toEqual(isLed ? [made, 'chats'] : place)
  expect(stores.notices.getState().notices.map(({ text }) => text)).toEqual(isLed ? [] : ['Det er laget.'])
})
