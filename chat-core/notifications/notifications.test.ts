/*
 * Covers what a person is told of, on which client, and what follows when they act on a
 * notification. The preference tests are plain tables over pure functions. The others sign in to a
 * shared test workspace, build the data of a notification from the newest message of a
 * conversation, and pass it to the action handler as if it came from outside the page. Results are
 * read back from the chat store, the feed requests or the recorded posts, so they show what
 * happened and not just what was answered.
 */
import { expect, test } from 'vitest'
import { accountId } from '../../common/account.ts'
import { ENVIRONMENTS } from '../../common/settings.ts'
import { buildConversationLink } from '../api/refs.ts'
import type { ConversationRef } from '../api/types.ts'
import type { ChatStore } from '../chat/chatStore.ts'
import { createWire, directWith, INGRID, JONAS, sessionOf } from '../chat/testing/client.ts'
import { withWorkspace } from '../chat/testing/office.ts'
import { createFeed } from '../feed/feed.ts'
import { createFeedOpenRequestStore } from '../feed/requests.ts'
import { noSecureEngine } from '../secure/engine.ts'
import { openDevice } from '../secure/testing/device.ts'
import { createNotificationActions, notificationAccountIndex } from './actions.ts'
import {
  effectiveNotificationPrefs,
  notificationPrefsOf,
  shouldDeliverHere,
  type NotificationPrefs,
  type NotificationType,
} from './preferences.ts'

const office = withWorkspace()
/**
 * A fixed moment, so that mutes can be set exactly on it and one millisecond after it.
 */
const NOW = 1_000_000
const LATER = NOW + 1

// Choices are merged from the defaults over everything and the type to the conversation, and the
// last one set holds. So a conversation that is on wins over its type that is off. What is off or
// muted for everything is checked apart from that and can't be overruled, not even by a mention. A
// mute until `NOW` is over, since only a later time counts as muted.
test.each<[string, NotificationPrefs, NotificationType, boolean]>([
  ['nothing chosen', {}, 'direct', true],
  ['everything off, a type on', { enabled: false, types: { direct: { enabled: true } } }, 'direct', false],
  ['a type off', { types: { direct: { enabled: false } } }, 'direct', false],
  ['a conversation on in a type that is off',
    { types: { direct: { enabled: false } }, conversations: { 'direct:a': { enabled: true } } }, 'direct', true],
  ['everything muted for good', { muteUntil: -1 }, 'mentions', false],
  ['everything muted until later', { muteUntil: LATER }, 'direct', false],
  ['a mute that is over', { muteUntil: NOW }, 'direct', true],
  ['a muted type', { types: { direct: { muteUntil: LATER } } }, 'direct', false],
  ['a muted conversation that mentions me', { conversations: { 'direct:a': { muteUntil: -1 } } }, 'mentions', true],
  ['the same without mentions', { mentions: false, conversations: { 'direct:a': { muteUntil: -1 } } }, 'mentions', false],
])('%s', (_, prefs, type, enabled) =>
  expect(effectiveNotificationPrefs(prefs, type, 'direct:a', NOW).enabled).toBe(enabled))

test('mail is silent until somebody asks for it', () => {
  const mail = (stored: unknown) =>
    effectiveNotificationPrefs(notificationPrefsOf({ chatNotifications: stored }), 'mail').enabled
  // With nothing stored, mail gets an explicit off, although the defaults are on. It follows the
  // general choice if there is one, and a choice for mail itself replaces both.
  expect([mail(undefined), mail({ enabled: true }), mail({ types: { mail: { enabled: true } } })])
    .toEqual([false, true, true])
})

// The client's own switch comes first: with desktop off, being active here doesn't help. In
// `active` mode this client delivers when it is in use here, or when no other kind of client is
// listed.
test.each<[NotificationPrefs['delivery'], string[], boolean, boolean]>([
  [undefined, ['mobile'], false, true],
  [{ clients: { desktop: false } }, [], true, false],
  [{ mode: 'active' }, ['desktop'], false, true],
  [{ mode: 'active' }, ['mobile'], false, false],
  [{ mode: 'active' }, ['mobile'], true, true],
])('with %j and %j in use, active here %s: %s', (delivery, active, isActiveHere, delivers) =>
  expect(shouldDeliverHere({ delivery }, 'desktop', active, isActiveHere)).toBe(delivers))

/** The notification of the newest message of a conversation. */
function notificationOf(chat: ChatStore, ref: ConversationRef, me = INGRID) {
  const seq = chat.getState().conversations.find(row => row.conversation_id === ref)!.last_message_seq!
  // The slash at the end and the upper-case address make sure that accounts are matched through
  // `accountId` and not letter by letter.
  return {
    server_url: `${ENVIRONMENTS.stage}/`,
    account_email: me.toUpperCase(),
    url: buildConversationLink(ENVIRONMENTS.stage, ref, seq),
    notification_id: `n:${seq}`,
  }
}

test('a notification is answered, marked read and opened, also in another account', async () => {
  const chat = await office.signIn(INGRID)
  const ref = directWith(chat, JONAS)
  office.write(JONAS, ref, 'Rekker du møtet?')
  await chat.getState().refreshConversations()
  const data = notificationOf(chat, ref)
  // The data has no `message_seq`, so the handler takes the number from the link as well.
  const seq = Number(new URL(data.url).searchParams.get('msg'))
  const feedRequests = createFeedOpenRequestStore(chat)
  const feed = createFeed(feedRequests)
  const { handleNotificationAction: act } = createNotificationActions(chat, { secure: noSecureEngine, feed })
  const newest = async () => {
    await chat.getState().refreshConversations()
    const row = chat.getState().conversations.find(one => one.conversation_id === ref)!
    return [row.last_message_preview, row.unread_count]
  }
  // A blank answer ends before anything is sent or marked read, so the message stays unread.
  expect(await act(data, 'reply', '  ', '1')).toEqual({})
  expect(await newest()).toEqual(['Rekker du møtet?', expect.toSatisfy((count: number) => count > 0)])
  expect(await act(data, 'reply', ' Ja! ', '1')).toEqual({ ref })
  // The same id gives the same client token, `notification:1`, by which the server knows the
  // answer again.
  await act(data, 'reply', ' Ja! ', '1')
  // Answering also marks the conversation read up to the answered message.
  expect(await newest()).toEqual(['Ja!', 0])

  expect(await act(data, 'open', '', '1')).toEqual({ ref })
  const { messages } = chat.getState().thread!
  // The number right after the answered message shows that the repeated answer added no second
  // one.
  expect(messages.slice(-1)).toMatchObject([{ body: 'Ja!', reply_to_seq: seq, message_seq: seq + 1 }])

  const page = `${ENVIRONMENTS.stage}/faktura/7`
  // A relative address is resolved against the account's server, and a page there is handed back
  // for the caller to show.
  expect(await act({ ...data, url: '/faktura/7' }, 'open', '', '1')).toEqual({ url: page })
  // An address in another environment is dropped without an error: the caller gets nothing to
  // open.
  expect(await act({ ...data, url: 'https://example.com/x' }, 'open', '', '1')).toEqual({})
  expect(await act({ ...data, url: '/s/zuriruruz?client=solbakken&doc=p1' }, 'open', '', '1')).toEqual({})
  // The feed took the link before and left a request for its post, which is why no url was
  // answered.
  expect(feedRequests.getState().pending).toEqual({ company: 'solbakken', wall: '', postId: 'p1' })
  await expect(act({ ...data, company_slug: 'solbakken' }, 'ack', '', '1')).rejects.toThrow('Varselet mangler innlegget.')
  // Any action but `open`, `reply` and `ack` means marking read, and that needs a link to a
  // conversation.
  await expect(act({ ...data, url: page }, 'read', '', '1')).rejects.toThrow('Varselet mangler en gyldig melding.')
  await expect(act({ ...data, account_email: 'borte@x.no' }, 'open', '', '1'))
    .rejects.toThrow('Logg inn på kontoen varselet tilhører.')
  expect(notificationAccountIndex({ server_url: 7 }, [sessionOf(INGRID)])).toBe(-1)
})

test('an answer that is written while the network is away leaves once it is back', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const ref = directWith(chat, JONAS)
  const data = notificationOf(chat, ref)
  const feed = createFeed(createFeedOpenRequestStore(chat))
  const { handleNotificationAction: act } = createNotificationActions(chat, { secure: noSecureEngine, feed })
  wire.isDown = true
  // The failure may pass and the account is the open one, so the answer goes to the outbox and
  // counts as dealt with.
  expect(await act(data, 'reply', 'Jeg er på toget', '1')).toEqual({ ref })
  wire.isDown = false
  await chat.getState().flushOutbox()
  await chat.getState().openConversation(ref)
  const { reply_to_seq: seq, body } = chat.getState().thread!.messages.at(-1)!
  // The queued answer still points to the message it replies to.
  expect([body, seq]).toEqual(['Jeg er på toget', Number(new URL(data.url).searchParams.get('msg'))])
})

test('a notification takes nobody away from what they open while its account still loads', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const ref = directWith(chat, JONAS)
  const other = chat.getState().conversations.find(row => row.kind === 'channel')!.conversation_id
  const data = notificationOf(chat, ref)
  // Another account is now the open one, so opening the notification has to switch back first.
  await chat.getState().adoptSession(sessionOf(JONAS))
  const feed = createFeed(createFeedOpenRequestStore(chat))
  const { handleNotificationAction: act } = createNotificationActions(chat, { secure: noSecureEngine, feed })
  let opened: Promise<unknown> | null = null
  // The promise is kept and not awaited, because the person has to choose something else before it
  // ends.
  const letGo = await wire.hold('/api/companies', async () => void (opened = act(data, 'open', '', '1')))
  // The account has already changed while its companies still load; this is the gap in which the
  // person can act.
  expect(chat.getState().me).toBe(INGRID)
  await chat.getState().openConversation(other)
  await letGo()
  await opened
  // Opening must notice the newer choice once loading ends, and leave it alone.
  expect(chat.getState().activeId).toBe(other)
})

test('an answer to a secure conversation leaves encrypted or not at all', async () => {
  const device = await openDevice(office.workspace, INGRID)
  await openDevice(office.workspace, JONAS)
  const { engine } = device.store.getState()
  const posted: string[] = []
  const wire = createWire(office.workspace, INGRID)
  let lies = false
  const chat = await office.signIn(INGRID, {
    secure: engine,
    fetch: async (url, init) => {
      // Bodies are recorded before they go out, so even a post that fails would be counted.
      if (init.method === 'POST' && url.includes('/messages')) posted.push(String(init.body))
      const answer = await wire.fetch(url, init)
      // When `lies` is set, answers no longer say that a conversation is secure. The old response
      // serves as the init, which keeps its status and headers.
      return lies ? new Response((await answer.text()).replaceAll('"mode":"secure"', '"mode":null'), answer) : answer
    },
  })
  await chat.getState().startDirect(JONAS, undefined, { secure: true })
  const ref = chat.getState().activeId!
  await chat.getState().send('Lønna di er klar')
  chat.getState().closeConversation()
  await chat.getState().refreshConversations()
  const data = notificationOf(chat, ref)

  const feed = createFeed(createFeedOpenRequestStore(chat))
  const withoutKeys = createNotificationActions(chat, { secure: noSecureEngine, feed })
  await expect(withoutKeys.handleNotificationAction(data, 'reply', 'Takk skal du ha', '1'))
    .rejects.toMatchObject({ message: '' })
  // Only the first message was posted: without keys the answer is neither sent in the clear nor
  // left for the outbox.
  expect(posted).toHaveLength(1)

  const { handleNotificationAction } = createNotificationActions(chat, { secure: engine, feed })
  await handleNotificationAction(data, 'reply', 'Takk skal du ha', '1')
  expect(posted).toHaveLength(2)
  expect(posted.join()).not.toMatch(/Takk|Lønna/)
  await chat.getState().openConversation(ref)
  // Both texts can be read here, so what was posted was encrypted and not lost.
  expect(chat.getState().thread!.messages.map(message => message.body)).toEqual(['Lønna di er klar', 'Takk skal du ha'])

  // While another account is open, its own saved keys know of the conversation, whatever the server says.
  lies = true
  await chat.getState().adoptSession(sessionOf(JONAS))
  const jonas = { accountId: accountId(sessionOf(JONAS)), deviceName: 'Mac', platform: 'macos' }
  // The engine now belongs to Jonas, so it can't answer for Ingrid's conversation; the refusal has
  // to come from what her account has saved.
  await device.store.getState().attach(device.storage, jonas)
  await expect(handleNotificationAction(data, 'reply', 'Takk igjen', '2')).rejects.toMatchObject({ message: '' })
  expect(posted).toHaveLength(2)
})
