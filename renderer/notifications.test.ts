import { afterEach, expect, test, vi } from 'vitest'
import { accountId } from '../common/account.ts'
import { buildConversationLink } from '../chat-core/api/refs.ts'
import { createWire, directWith, INGRID, JONAS, sessionOf } from '../chat-core/chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat-core/chat/testing/office.ts'
import type { ConversationRef } from '../chat-core/api/types.ts'
import { createFeed } from '../chat-core/feed/feed.ts'
import { createFeedOpenRequestStore } from '../chat-core/feed/requests.ts'
import { createNoticeStore } from '../chat-core/notices/notices.ts'
import { createNotificationActions } from '../chat-core/notifications/actions.ts'
import { noSecureEngine } from '../chat-core/secure/engine.ts'
import { loadUnreadMail, NotificationDiff, notificationOfMail, type UnreadNotification } from '../chat-core/notifications/unread.ts'
import type { NotificationPrefs } from '../chat-core/notifications/preferences.ts'
import type { NotificationPayload } from '../common/records.ts'
import { createActionRunner, payloadOf, watchNotifications } from './notifications.ts'

const office = withWorkspace()
const stops: (() => void)[] = []
afterEach(() => stops.splice(0).forEach(stop => stop()))

test('news is told once, taken away when it was read elsewhere, and not told after signing out', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const ref = directWith(chat, JONAS)
  office.write(JONAS, ref, 'Fra før')
  const told: NotificationPayload[] = []
  const gone: string[] = []
  const heard: (string | undefined)[] = []
  const badges: number[] = []
  const problems: string[] = []
  const screen = { isActive: false, conversation: null as ConversationRef | null }
  let onTold = async () => {}
  stops.push(
    watchNotifications({
      chat,
      desktop: {
        async notify(payload) {
          told.push(payload)
          await onTold()
          return true
        },
        async dismissNotification(id) {
          gone.push(id)
          return true
        },
        async setBadge(count) {
          badges.push(count)
          return true
        },
      },
      playSound: sound => void heard.push(sound),
      onFocus: () => () => {},
      isWindowActive: () => screen.isActive,
      visibleConversation: () => screen.conversation,
      onError: text => void problems.push(text),
    }),
  )
  const lookUntil = (check: () => void) =>
    eventually(() => {
      // A round is skipped while another one runs.
      chat.setState(({ conversations }) => ({ conversations: [...conversations] }))
      check()
    })
  const look = () => {
    const before = badges.length
    return lookUntil(() => expect(badges.length).toBeGreaterThan(before + 1))
  }
  await look()
  expect(told).toEqual([])

  office.write(JONAS, ref, 'Har du tid?')
  await look()
  expect(told).toMatchObject([{ title: 'Jonas Berg', body: 'Har du tid?', data: { conversation_id: ref } }])
  expect(heard).toEqual([told[0]!.sound])
  const unread = badges.at(-1)!

  wire.isDown = true
  await look()
  await look()
  expect([badges.at(-1), problems.length]).toEqual([unread, 1])
  wire.isDown = false
  // A login that has run out is renewed before anybody needs to hear of it.
  office.workspace.faults.add({ path: '/api/', status: 401, times: 3 })
  await look()
  expect(problems).toHaveLength(1)

  Object.assign(screen, { isActive: true, conversation: ref })
  office.write(JONAS, ref, 'Du ser dette')
  await look()
  expect(told).toHaveLength(1)

  await chat.getState().openConversation(ref)
  await chat.getState().markRead(chat.getState().thread!.lastMessageSeq)
  await look()
  expect(gone).toContain(told[0]!.id)

  Object.assign(screen, { isActive: false, conversation: null })
  const signedOut = new Promise<void>(resolve => {
    onTold = () => chat.getState().signOut().finally(resolve)
  })
  office.write(JONAS, ref, 'Lønna di')
  office.write(JONAS, ref, 'går opp')
  await lookUntil(() => expect(told.length).toBeGreaterThan(1))
  await signedOut
  await new Promise(setImmediate)
  expect(told).toHaveLength(2)
})

test('unread mail is told of like messages', async () => {
  const chat = await office.signIn(INGRID)
  expect((await loadUnreadMail(chat.getState().client)).map(mail => mail.notification_id).toSorted()).toEqual([
    'mail:primary:t1',
    'mail:primary:t2',
  ])
})

const account = sessionOf(INGRID)
const message: UnreadNotification = {
  notification_id: 7,
  title: 'Jonas',
  body_preview: 'Hei',
  deep_link_path: '/meldinger?client=solbakken&doc=solbakken:1&msg=3',
}
const rows = [{ conversation_id: '1', company_slug: 'solbakken', kind: 'channel' as const }]

test.each<[string, UnreadNotification, NotificationPrefs, ConversationRef | null, object | null]>([
  ['a message', message, {}, null, { id: `${accountId(account)}:7`, title: 'Jonas', data: { message_seq: 3 } }],
  ['a message with markup', { ...message, body_preview: 'Husk **melet**' }, {}, null, { body: 'Husk melet' }],
  ['a message of a silent type', message, { types: { channel: { enabled: false } } }, null, null],
  ['a message of the conversation on the screen', message, {}, 'solbakken:1', null],
  ['a message without preview', message, { preview: false }, null, { title: 'Zelto Chat', body: 'Du har et nytt varsel' }],
  ['a page', { notification_id: 'x', deep_link: '/faktura/1' }, {}, null,
    { title: 'Zelto Chat', body: '', data: { url: `${account.baseUrl}/faktura/1`, conversation_id: undefined } }],
  ['a broken link', { notification_id: 'x', deep_link: 'https://' }, {}, null, { data: { url: `${account.baseUrl}/meldinger` } }],
  ['mail', notificationOfMail({ thread_id: 'a b', from_email: 'post@x.no', subject: '2*3*4' }), { types: { mail: { enabled: true } } },
    null, { title: 'post@x.no', body: '2*3*4', data: { url: `${account.baseUrl}/inbox?thread=a%20b&account=primary` } }],
])('%s is shown as the person wants it', (_what, notification, prefs, onScreen, expected) => {
  const payload = payloadOf(notification, { account, prefs, rows, onScreen })
  if (expected === null) expect(payload).toBeNull()
  else expect(payload).toMatchObject(expected)
})

test('what could not be read is neither new nor gone when it comes back', () => {
  const diff = new NotificationDiff()
  const [mail, other] = [{ id: 'mail:1', stamp: 'a' }, { id: '2', stamp: 'a' }]
  expect(diff.round('a', [mail, other])).toEqual({ fresh: [], stale: [], primed: false })
  expect(diff.round('a', [], id => id.startsWith('mail:'))).toEqual({ fresh: [], stale: ['2'], primed: true })
  expect(diff.round('a', [mail, { id: '2', stamp: 'b' }]).fresh).toEqual(['2'])
  diff.forget([])
  expect(diff.round('a', [mail, other]).fresh).toEqual([])
})

test('a reply that comes before the accounts are known is sent once they are', async () => {
  const chat = await office.signIn(INGRID)
  const { status } = chat.getState()
  chat.setState({ status: 'starting' })
  const handleNotificationAction = vi.fn(async () => ({}))
  const notices = createNoticeStore()
  const act = createActionRunner({ chat, actions: { handleNotificationAction }, openUrl() {}, notices })
  const done = act({ id: '1', data: {}, action: 'reply', text: 'Hei' })
  expect(handleNotificationAction).not.toHaveBeenCalled()
  chat.setState({ status })
  await done
  expect(handleNotificationAction).toHaveBeenCalledWith({}, 'reply', 'Hei', '1')
})

test('an answer that can\'t be sent is given back, and one that has arrived isn\'t', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const ref = directWith(chat, JONAS)
  await chat.getState().adoptSession(sessionOf(JONAS))
  const notices = createNoticeStore()
  const feed = createFeed(createFeedOpenRequestStore(chat))
  const actions = createNotificationActions(chat, { secure: noSecureEngine, feed })
  const act = createActionRunner({ chat, actions, openUrl() {}, notices })
  const { baseUrl } = account
  const data = { server_url: baseUrl, account_email: INGRID, url: buildConversationLink(baseUrl, ref, 1) }
  const answer = (id: string, text: string) => act({ id, data, action: 'reply', text })

  wire.isDown = true
  await answer('1', 'Om fem minutter')
  await answer('2', 'Bare begynn')
  wire.isDown = false
  office.workspace.faults.add({ path: '/read', method: 'POST', status: 503 })
  await answer('3', 'Jeg er her')
  expect(notices.getState().notices.map(notice => notice.unsent)).toEqual(['Om fem minutter', 'Bare begynn'])
})
