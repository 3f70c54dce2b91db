import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createWorkspace, type Workspace } from '../../workspace-server/workspace.ts'
import type { MailThread } from '../api/mail.ts'
import { createWire, INGRID, JONAS, memoryDatabase, sessionOf, signIn } from '../chat/testing/client.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { chatNamespace, createChatCache } from '../storage/chatCache.ts'
import { draftOf, senderOf } from './drafts.ts'
import { createMailStore } from './mailStore.ts'
import type { MailStore } from './state.ts'

let workspace: Workspace
beforeEach(() => {
  workspace = createWorkspace()
})
afterEach(() => workspace.close())

async function openMail({ database = memoryDatabase(), me = INGRID } = {}) {
  const wire = createWire(workspace, me)
  const cache = createChatCache(database)
  const chat = await signIn(workspace, me, { fetch: wire.fetch, cache })
  const notices = createNoticeStore()
  const mail = createMailStore(chat, { cache, notices })
  return { chat, mail, notices, wire, cache }
}

const subjects = (mail: MailStore) => mail.getState().threads.map(thread => thread.subject)
const unread = (mail: MailStore) => mail.getState().status?.unread_count
const unreadByMailbox = (mail: MailStore) => mail.getState().accounts.map(account => account.unread_count)
const findThread = (mail: MailStore, subject: string): MailThread =>
  mail.getState().threads.find(thread => thread.subject?.includes(subject))!
const [MILL, HOTEL] = ['Leveringen av rugmel kommer torsdag', 'Re: Rundstykker til 40 gjester?']

/** Sends what stands in the composer. */
const press = (mail: MailStore) => mail.getState().send(draftOf(mail.getState().writing!)).then(() => true, () => false)

async function sentBy(mail: MailStore, text: string) {
  await mail.getState().setFolder('sent')
  await mail.getState().refresh()
  return mail.getState().threads.filter(thread => thread.snippet?.startsWith(text)).length
}

test('the inbox of last time shows at once, and a search leaves it alone', async () => {
  const database = memoryDatabase()
  const first = await openMail({ database })
  await first.mail.getState().refresh()
  expect(subjects(first.mail)).toEqual([MILL, HOTEL])
  await first.mail.getState().search('rugmel')
  expect(subjects(first.mail)).toEqual([MILL])

  const { chat, mail, wire } = await openMail({ database })
  wire.isDown = true
  await mail.getState().refreshIfStale()
  expect([subjects(mail), mail.getState().fromCache, mail.getState().error]).toEqual([[MILL, HOTEL], true, null])
  await mail.getState().search('rugmel')
  expect(subjects(mail)).toEqual([])

  await chat.getState().signOut()
  expect([mail.getState().status, await database.get(`inbox:${sessionOf(INGRID).baseUrl}|${INGRID}||inbox`)]).toEqual([null, null])
})

test('archiving and taking it back at once reach the server in their order', async () => {
  const { mail } = await openMail()
  await mail.getState().refresh()
  const before = unread(mail)
  workspace.faults.add({ path: '/messages/actions', delay: 50, times: 1 })
  const mailboxes = unreadByMailbox(mail)
  const [archived, refreshed] = [mail.getState().act(mail.getState().threads, 'archive'), mail.getState().refresh()]
  expect([subjects(mail), unread(mail), unreadByMailbox(mail)]).toEqual([[], 0, mailboxes.map(() => 0)])
  const { message, undo } = mail.getState().notice!
  expect(message).toBe('2 samtaler arkivert')
  await undo!()
  await Promise.all([archived, refreshed])
  expect([subjects(mail), unread(mail), unreadByMailbox(mail)]).toEqual([[MILL, HOTEL], before, mailboxes])
  await mail.getState().refresh()
  expect([subjects(mail), unread(mail)]).toEqual([[MILL, HOTEL], before])
})

test('an answer from before a change brings nothing back, and rows return only to their own list', async () => {
  const { mail } = await openMail()
  await mail.getState().refresh()
  workspace.faults.add({ path: '/inbox/status', delay: 50, times: 1 })
  const refreshed = mail.getState().refresh()
  await new Promise(done => setTimeout(done, 10))
  await mail.getState().act([findThread(mail, 'rugmel')], 'archive')
  await refreshed
  expect(subjects(mail)).toEqual([HOTEL])
  const { undo } = mail.getState().notice!
  await mail.getState().setFolder('sent')
  await undo!()
  expect(subjects(mail)).toEqual([HOTEL])
  await mail.getState().setFolder('inbox')
  expect(subjects(mail)).toEqual([MILL, HOTEL])

  await mail.getState().act([findThread(mail, 'rugmel')], 'trash')
  const restore = mail.getState().notice!.undo!
  await mail.getState().setFolder('trash')
  expect(subjects(mail)).toContain(MILL)
  await restore()
  expect(subjects(mail)).not.toContain(MILL)
})

test('what is taken back is as it was before', async () => {
  const { mail } = await openMail()
  const { act, refresh, setFolder } = mail.getState()
  await refresh()
  const counts = () => mail.getState().threads.map(thread => [thread.subject, thread.unread_count ?? 0])
  await act([findThread(mail, 'Rundstykker')], 'read')
  await act([findThread(mail, 'rugmel')], 'unread')
  const [before, sum] = [counts(), unread(mail)]
  for (const action of ['read', 'unread'] as const) {
    await act(mail.getState().threads, action)
    await mail.getState().notice!.undo!()
    expect([counts(), unread(mail)]).toEqual([before, sum])
    await refresh()
    expect([counts(), unread(mail)]).toEqual([before, sum])
  }

  await act([findThread(mail, 'rugmel')], 'archive')
  await setFolder('archived')
  const archived = subjects(mail)
  await act([findThread(mail, 'rugmel')], 'trash')
  await mail.getState().notice!.undo!()
  await refresh()
  expect(subjects(mail)).toEqual(archived)
  await setFolder('inbox')
  expect(subjects(mail)).not.toContain(MILL)
})

test('what was archived stays away while the server is slow, and what was taken back is there', async () => {
  const { mail, wire } = await openMail()
  await mail.getState().refresh()
  /** What shows before the server has answered. */
  async function shownAtOnce(ask: () => Promise<void>) {
    const answer = await wire.hold('/inbox/status', ask)
    const shown = subjects(mail)
    await answer()
    return shown
  }
  await mail.getState().act([findThread(mail, 'rugmel')], 'archive')
  await mail.getState().setFolder('sent')
  expect(await shownAtOnce(() => mail.getState().setFolder('inbox'))).toEqual([HOTEL])
  await mail.getState().act(mail.getState().threads, 'archive')
  const { undo } = mail.getState().notice!
  expect(await shownAtOnce(() => mail.getState().refresh())).toEqual([])
  await mail.getState().setFolder('sent')
  await undo!()
  expect(await shownAtOnce(() => mail.getState().setFolder('inbox'))).toEqual([HOTEL])
})

test('when the chosen mailbox is gone, the mail of all of them shows', async () => {
  const { mail } = await openMail()
  await mail.getState().selectAccount('borte')
  expect([mail.getState().account, subjects(mail)]).toEqual(['', [MILL, HOTEL]])
})

test('a failed change gives way to what the server says, and the person hears of it', async () => {
  const { mail } = await openMail()
  await mail.getState().refresh()
  workspace.faults.add({ path: '/messages/actions', status: 500, times: 1 })
  await mail.getState().act([findThread(mail, 'rugmel')], 'trash')
  expect(subjects(mail)).toEqual([MILL, HOTEL])
  expect(mail.getState().notice).toEqual({ message: expect.stringMatching(/^Fikk ikke bekreftet/) })
})

test('opening a thread marks it read, and a late answer opens nothing', async () => {
  const { mail } = await openMail()
  await mail.getState().refresh()
  const before = unread(mail)!
  workspace.faults.add({ path: '/threads/t1/messages', delay: 50, times: 1 })
  const late = mail.getState().open(findThread(mail, 'rugmel'))
  const opened = mail.getState().open(findThread(mail, 'Rundstykker'))
  await Promise.all([late, opened])
  expect(mail.getState()).toMatchObject({ activeThread: { thread_id: 't2' }, loadingThread: false })
  expect([mail.getState().messages.length, unread(mail)]).toEqual([10, before - 1])
  await mail.getState().refresh()
  expect(findThread(mail, 'Rundstykker').unread_count).toBe(0)
})

test('an answer shows in its thread, though that was opened once more while the answer was on its way', async () => {
  const { mail, wire } = await openMail()
  await mail.getState().refresh()
  const thread = findThread(mail, 'rugmel')
  await mail.getState().open(thread)
  mail.getState().startReply(mail.getState().messages.at(-1)!, false)
  mail.getState().write({ body: 'Torsdag passer' })
  const arrive = await wire.hold('/threads/t1/messages', () => mail.getState().open(thread))
  workspace.faults.add({ path: '/threads/t1/messages', delay: 30 })
  expect(await press(mail)).toBe(true)
  await arrive()
  await vi.waitFor(() => expect(mail.getState().loadingThread).toBe(false))
  expect(mail.getState().messages.at(-1)!.body_text).toMatch(/^Torsdag passer/)
})

test('a private answer after one to all goes to one person', async () => {
  const { mail } = await openMail()
  await mail.getState().refresh()
  await mail.getState().open(findThread(mail, 'Rundstykker'))
  const last = mail.getState().messages.at(-1)!
  mail.getState().startReply(last, true)
  expect(mail.getState().writing).toMatchObject({ to: ['frokost@fjellstua.example'], cc: ['gunnar@fjellstua.example'] })
  mail.getState().write({ body: 'Takk til alle' })
  mail.getState().startReply(last, false)
  expect(mail.getState()).toMatchObject({ writing: { body: 'Takk til alle' }, discarding: { next: {} } })
  mail.getState().discard()
  expect(mail.getState()).toMatchObject({ writing: { to: ['frokost@fjellstua.example'], cc: [], body: '' }, discarding: null })
})

test('a half-written mail waits for its account, and goes when that signs out', async () => {
  const { chat, mail } = await openMail()
  await mail.getState().refresh()
  mail.getState().enter()
  mail.getState().startCompose({ to: ['ola@x.no'] })
  mail.getState().leave()
  mail.getState().enter()
  expect(mail.getState().compose).toBeNull()

  mail.getState().startCompose({ to: ['ola@x.no'] })
  mail.getState().write({ body: 'Lang tekst' })
  await chat.getState().adoptSession(sessionOf(JONAS))
  mail.getState().enter()
  expect(mail.getState().compose).toBeNull()
  await chat.getState().switchAccount(0)
  mail.getState().enter()
  expect(mail.getState().writing).toMatchObject({ to: ['ola@x.no'], body: 'Lang tekst' })
  await chat.getState().signOut()
  await chat.getState().adoptSession(sessionOf(INGRID))
  mail.getState().enter()
  expect(mail.getState().compose).toBeNull()
})

/** The next mail arrives, but nobody hears of it, and nobody can look whether it did. */
function loseTheNextAnswer() {
  workspace.faults.add({ path: '/messages/send', cut: true, times: 1 })
  // Sent mail is read once before.
  workspace.faults.add({ path: '/inbox/threads', delay: 1, times: 1 })
  workspace.faults.add({ path: '/inbox/threads', status: 503, times: 1 })
}
const NOT_SENT = 'E-posten ble ikke sendt. Prøv igjen.'
const MAYBE_SENT = expect.stringMatching(/^Vi vet ikke om e-posten er sendt/)

test('a mail whose answer was lost is sent once, also when the app ended meanwhile', async () => {
  const database = memoryDatabase()
  const { chat, mail, wire } = await openMail({ database })
  mail.getState().startCompose({ to: [JONAS], body: 'Bare én gang' })
  workspace.faults.add({ path: '/messages/send', cut: true, times: 1 })
  expect([await press(mail), mail.getState().compose, mail.getState().notice?.message]).toEqual([true, null, 'Sendt'])

  await mail.getState().refresh()
  mail.getState().startCompose({ to: [JONAS], body: 'Og denne' })
  loseTheNextAnswer()
  expect([await press(mail), mail.getState().sendError]).toEqual([false, MAYBE_SENT])
  expect(mail.getState()).toMatchObject({ sending: false, writing: { body: 'Og denne' } })
  expect(await press(mail)).toBe(true)
  expect([await sentBy(mail, 'Bare én gang'), await sentBy(mail, 'Og denne')]).toEqual([1, 1])

  mail.getState().startCompose({ to: [JONAS], body: 'Før jeg gikk' })
  // It arrives, and the app ends before it hears of that.
  await wire.hold('/messages/send', () => press(mail))
  const kept = `chat:${chatNamespace(sessionOf(INGRID))}:half-written:mail`
  await vi.waitFor(async () => expect(await database.get(kept)).toContain('"before"'))
  chat.getState().close()
  const again = await openMail({ database })
  again.mail.getState().enter()
  await vi.waitFor(() => expect(again.mail.getState().writing?.body).toBe('Før jeg gikk'))
  expect([await press(again.mail), await sentBy(again.mail, 'Før jeg gikk')]).toEqual([true, 1])
})

test('a mail that never left is not taken for an earlier one with the same words', async () => {
  const { mail } = await openMail()
  const write = () => mail.getState().startCompose({ to: [JONAS], body: 'Ring meg' })
  write()
  expect(await press(mail)).toBe(true)
  write()
  workspace.faults.add({ path: '/messages/send', status: 500, times: 2 })
  // Without a note of what was there before, nobody can tell.
  workspace.faults.add({ path: '/inbox/threads', status: 503, times: 1 })
  for (const told of [expect.stringMatching(/ Se i «Sendt» /), MAYBE_SENT]) {
    const pressed = press(mail)
    // It couldn't go along any more, and would be gone with the composer.
    mail.getState().write({ body: 'Ring meg før ti' })
    expect([await pressed, mail.getState().writing?.body, mail.getState().sendError]).toEqual([false, 'Ring meg', told])
  }
  expect(await sentBy(mail, 'Ring meg')).toBe(1)
  expect([await press(mail), await sentBy(mail, 'Ring meg')]).toEqual([true, 2])
})

test.each([[1, [true]], [2, [false, true]]])('a line that breaks %i times doubles no mail', async (times, pressed) => {
  const { mail } = await openMail()
  mail.getState().startCompose({ to: [JONAS], body: 'Fra toget' })
  workspace.faults.add({ path: '/inbox/threads', cut: true, times })
  workspace.faults.add({ path: '/messages/send', cut: true, times: 1 })
  for (const isSent of pressed) {
    expect([await press(mail), mail.getState().sendError]).toEqual([isSent, isSent ? null : NOT_SENT])
  }
  expect(await sentBy(mail, 'Fra toget')).toBe(1)
})

test('a slow mail server gets its time, and a dead line gives the text back at once', async () => {
  const { chat, mail, wire } = await openMail()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    mail.getState().startCompose({ to: [JONAS], body: 'Sakte' })
    workspace.faults.add({ path: '/messages/send', delay: 110_000, times: 1 })
    const pressed = press(mail)
    await vi.advanceTimersByTimeAsync(100_000)
    expect(mail.getState()).toMatchObject({ sending: true, sendError: null })
    await vi.advanceTimersByTimeAsync(10_000)
    expect([await pressed, wire.count('/messages/send')]).toEqual([true, 1])

    // The line goes while the server is busy. The mail may have arrived, so the next press looks.
    mail.getState().startCompose({ to: [JONAS], body: 'I tunnelen' })
    const answer = await wire.hold('/messages/send', () => press(mail))
    wire.isDown = true
    chat.setState({ offline: true })
    await vi.waitFor(() => expect(mail.getState()).toMatchObject({ sending: false, sendError: MAYBE_SENT }))
    await answer()
    wire.calls.length = 0
    expect([await press(mail), wire.count('/messages/send')]).toEqual([false, 0])
    // What the app believes of the line may be old.
    wire.isDown = false
    expect([await press(mail), wire.count('/messages/send')]).toEqual([true, 0])
  } finally {
    vi.useRealTimers()
  }
  expect([await sentBy(mail, 'Sakte'), await sentBy(mail, 'I tunnelen')]).toEqual([1, 1])
})

test('a mail that fails behind the next one names whom it was for, and comes back when there is room', async () => {
  const { mail, notices } = await openMail()
  const told = () => notices.getState().notices.map(({ text }) => text)
  const begin = (to: string, body: string) => {
    mail.getState().startCompose({ to: [to] })
    mail.getState().write({ body })
  }
  mail.getState().enter()
  begin('ola@x.no', 'Til Ola')
  workspace.faults.add({ path: '/messages/send', status: 400, delay: 30, times: 1 })
  const first = press(mail)
  // Nothing is thrown away, so nobody is asked.
  begin('kari@x.no', 'Til Kari')
  expect(mail.getState()).toMatchObject({ discarding: null, writing: { body: 'Til Kari' } })
  expect(await first).toBe(false)
  expect([mail.getState().writing?.body, mail.getState().sendError, told()]).toEqual(['Til Kari', null, [`ola@x.no: ${NOT_SENT}`]])
  expect(await press(mail)).toBe(true)
  expect(mail.getState()).toMatchObject({ writing: { body: 'Til Ola' }, sendError: NOT_SENT, notice: { message: 'Sendt' } })
  expect(told()).toEqual([])

  // Closed on its way out, with nothing else open: its own words say enough.
  workspace.faults.add({ path: '/messages/send', status: 400, delay: 30, times: 1 })
  const second = press(mail)
  mail.getState().askToClose()
  expect(mail.getState()).toMatchObject({ compose: null, discarding: null })
  await second
  expect([mail.getState().writing?.body, mail.getState().sendError, told()]).toEqual(['Til Ola', NOT_SENT, []])
})

test('a mail that was changed after a lost answer waits for another press', async () => {
  const { mail } = await openMail()
  mail.getState().startCompose({ to: [JONAS], body: 'Møte kl. 10' })
  loseTheNextAnswer()
  expect(await press(mail)).toBe(false)
  mail.getState().write({ body: 'Møte kl. 14' })
  expect([await press(mail), mail.getState().writing?.body, mail.getState().sendError])
    .toEqual([false, 'Møte kl. 14', expect.stringMatching(/^E-posten er alt sendt/)])
  expect([await sentBy(mail, 'Møte kl. 10'), await sentBy(mail, 'Møte kl. 14')]).toEqual([1, 0])
  expect([await press(mail), await sentBy(mail, 'Møte kl. 14')]).toEqual([true, 1])
})

test.each([['', 'primary'], ['borte', 'primary'], ['bakeriet', 'bakeriet']])(
  'a mail that was started with the mailbox "%s" leaves from the one that "Fra" shows',
  async (connectionId, sender) => {
    const { mail } = await openMail()
    mail.getState().startCompose({ to: [JONAS], body: 'Hei', connectionId })
    await mail.getState().refresh()
    expect(senderOf(mail.getState().accounts, connectionId)?.connection_id).toBe(sender)
    expect([await press(mail), await sentBy(mail, 'Hei')]).toEqual([true, 1])
    expect(mail.getState().threads[0]!.connection_id).toBe(sender)
  },
)

test('an answer from another mailbox is found again when nobody heard that it went out', async () => {
  const { mail, wire } = await openMail()
  await mail.getState().refresh()
  await mail.getState().open(findThread(mail, 'rugmel'))
  const { accounts, messages } = mail.getState()
  mail.getState().startReply(messages.at(-1)!, false)
  const { connectionId } = mail.getState().writing!
  const other = accounts.find(one => one.connection_id !== connectionId)!
  mail.getState().write({ body: 'Fra den andre', connectionId: other.connection_id })
  workspace.faults.add({ path: '/messages/send', cut: true, times: 1 })
  expect([await press(mail), wire.count('/messages/send')]).toEqual([true, 1])
})

test('a mail that fails behind a closed composer is told of and still there', async () => {
  const { mail, notices } = await openMail()
  const leave = mail.getState().enter()
  mail.getState().startCompose({ to: [JONAS], body: 'Viktig' })
  workspace.faults.add({ path: '/messages/send', status: 400, delay: 30, times: 1 })
  const pressed = press(mail)
  mail.getState().closeCompose()
  mail.getState().startCompose({ to: ['kari@x.no'] })
  mail.getState().write({ body: 'Noe annet' })
  expect(await pressed).toBe(false)
  expect(notices.getState().notices).toMatchObject([{ text: `${JONAS}: ${NOT_SENT}` }])
  expect(mail.getState()).toMatchObject({ writing: { body: 'Noe annet' }, sendError: null, sending: false })
  mail.getState().closeCompose()
  expect(mail.getState().writing?.body).toBe('Viktig')

  // Whoever has left the section is told, until they are back at the mail.
  workspace.faults.add({ path: '/messages/send', status: 400, times: 1 })
  leave()
  expect(await press(mail)).toBe(false)
  expect(notices.getState().notices).toHaveLength(1)
  mail.getState().enter()
  expect([mail.getState().sendError, notices.getState().notices]).toEqual([NOT_SENT, []])
})

test('another account hears whose mail failed, not whom it was for, and nobody does after a sign-out', async () => {
  const { chat, mail, notices, wire } = await openMail()
  const told = () => notices.getState().notices.map(({ text }) => text)
  const failBehind = async (leave: () => Promise<void>) => {
    mail.getState().startCompose({ to: ['kari@x.no'], body: 'Viktig' })
    workspace.faults.add({ path: '/messages/send', status: 400, times: 1 })
    const answer = await wire.hold('/messages/send', () => press(mail))
    await leave()
    await answer()
  }
  await failBehind(() => chat.getState().adoptSession(sessionOf(JONAS)))
  expect(told()).toEqual([`Fra ${INGRID}: ${NOT_SENT}`])
  await chat.getState().switchAccount(0)
  mail.getState().enter()
  expect([mail.getState().writing?.body, mail.getState().sendError, told()]).toEqual(['Viktig', NOT_SENT, []])
  mail.getState().closeCompose()
  await failBehind(() => chat.getState().signOut())
  expect(told()).toEqual([])
})

/** So many more unread threads than the sample has. */
function receive(count: number): void {
  for (let number = 0; number < count; number += 1) {
    workspace.core.db.run("INSERT INTO mail_threads (owner, mailbox) VALUES (?, 'bakeriet')", INGRID)
    workspace.core.db.run(
      `INSERT INTO mails SELECT NULL, (SELECT MAX(id) FROM mail_threads), letter, direction, from_name, from_email, to_addresses,
         cc_addresses, bcc_addresses, subject, body_text, body_html, '2026-01-01', read_at, attachments, words FROM mails WHERE id = 1`,
    )
  }
}

test('what is read or archived meanwhile leaves no mail out of the next page', async () => {
  receive(70)
  const { mail } = await openMail()
  const ids = () => mail.getState().threads.map(thread => thread.thread_id)
  await mail.getState().setFolder('unread')
  while (mail.getState().hasMore) await mail.getState().loadMore()
  const all = ids()

  await mail.getState().refresh()
  const listed = ids()
  for (const thread of mail.getState().threads.slice(0, 6)) await mail.getState().open(thread)
  // On another device.
  workspace.core.db.run("UPDATE mail_threads SET folder = 'archived' WHERE id IN (?, ?)", ...listed.slice(-2).map(id => id.slice(1)))
  while (mail.getState().hasMore) await mail.getState().loadMore()
  expect(ids().slice(0, 30)).toEqual(listed)
  expect(ids().toSorted()).toEqual(all.toSorted())
})

test('ids that are numbers go back as they came', async () => {
  const wire = createWire(workspace, INGRID)
  const sent: unknown[] = []
  /** Takes the letters off the local server's ids, and gives them back to it. */
  const fetch: typeof wire.fetch = async (url, init) => {
    const body = typeof init.body === 'string' ? init.body : undefined
    if (url.includes('/inbox/') && body) sent.push(JSON.parse(body))
    const answer = await wire.fetch(url, { ...init, ...(body && { body: body.replace(/(?<=[[,:])\d+(?=[\],}])/g, '"m$&"') }) })
    if (!url.includes('/inbox/')) return answer
    return Response.json(JSON.parse((await answer.text()).replace(/(_id":)"[tm](\d+)"/g, '$1$2')), { status: answer.status })
  }
  const chat = await signIn(workspace, INGRID, { fetch })
  const mail = createMailStore(chat, { cache: createChatCache(memoryDatabase()), notices: createNoticeStore() })
  await mail.getState().refresh()
  expect(subjects(mail)).toEqual([MILL, HOTEL])
  await mail.getState().open(findThread(mail, 'rugmel'))
  const [message] = mail.getState().messages
  expect(message!.email_id).toBeTypeOf('number')
  mail.getState().toggleSelect(findThread(mail, 'rugmel').thread_id)
  await mail.getState().actOnSelected('archive')
  expect(subjects(mail)).toEqual([HOTEL])
  mail.getState().startReply(message!, false)
  mail.getState().write({ body: 'Takk' })
  expect(await press(mail)).toBe(true)
  expect(sent).toEqual([
    { email_ids: [message!.email_id], read: true },
    { action: 'archive', email_ids: [message!.email_id] },
    expect.objectContaining({ reply_to_email_id: message!.email_id }),
  ])
})

test('pages follow each other, and none of them gets into another list', async () => {
  receive(40)
  const { mail } = await openMail()
  await mail.getState().refresh()
  expect([mail.getState().threads.length, mail.getState().hasMore]).toEqual([30, true])
  await mail.getState().loadMore()
  expect([mail.getState().threads.length, mail.getState().hasMore]).toEqual([42, false])
  await mail.getState().refresh()
  const more = mail.getState().loadMore()
  await mail.getState().setFolder('starred')
  await more
  expect([subjects(mail), mail.getState().loadingMore]).toEqual([[], false])
})

test('what was read in the reading pane counts once, also when it is archived from there', async () => {
  const { mail } = await openMail()
  await mail.getState().refresh()
  const before = unread(mail)!
  await mail.getState().open(findThread(mail, 'rugmel'))
  expect(unread(mail)).toBe(before - 1)
  await mail.getState().act([mail.getState().activeThread!], 'archive')
  expect(unread(mail)).toBe(before - 1)
  await mail.getState().notice!.undo!()
  expect(unread(mail)).toBe(before - 1)
})
