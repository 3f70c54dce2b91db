/*
 * Runs chat stores against a test workspace and checks what becomes of rows, companies and drafts
 * when answers come late, fail or contradict what is on the screen. Most tests sign somebody in
 * through `office`, bend the answers with `faults` or a wrapped `fetch`, call a refresh and
 * compare the state. A plain `expect` after an awaited call demands that the state is right by
 * then; `eventually` is for what the store does on its own afterwards.
 */
import { expect, test } from 'vitest'
import { memorySessionStorage } from '../api/accounts.ts'
import type { Conversation } from '../api/types.ts'
import { getConversation, patchConversation } from '../api/teamChat.ts'
import { systemClock } from '../clock.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { noSecureEngine, withoutKeys, type SecureEngine } from '../secure/engine.ts'
import { createChatCache } from '../storage/chatCache.ts'
import { createChatStore, type ChatStore } from './chatStore.ts'
import { findRow } from './rows.ts'
import { createWire, directWith, INGRID, JONAS, memoryDatabase, sessionOf } from './testing/client.ts'
import { fastClock } from './testing/clock.ts'
import { eventually, withWorkspace } from './testing/office.ts'

const office = withWorkspace()
/**
 * Sorted, so that comparing two lists says nothing about the order of the rows.
 */
const refs = (chat: ChatStore) => chat.getState().conversations.map(row => row.conversation_id).sort()
/**
 * The part before the colon: 'fjordfrakt:moved' gives 'fjordfrakt'. It can also be 'direct', which
 * is no company.
 */
const companyOf = (ref: string) => ref.split(':')[0]!
const SILJE = 'silje.moen@solbakken.example'
/**
 * Method and path in the form in which the wire notes its calls, for counting the saves of drafts.
 */
const DRAFT = 'PUT /api/team-chat/conversations'

test('a company that fails keeps its rows, one that is closed to me loses them', async () => {
  const wire = createWire(office.workspace, INGRID)
  // The wrapped `fetch` reads this at each request, so the same signed-in store meets first no
  // refusal, then a 500, then a 403.
  let refused: { company: string; status: number } | null = null
  const ingrid = await office.signIn(INGRID, {
    fetch: async (url, init) =>
      refused && url.includes(`/conversations?company=${refused.company}`)
        ? Response.json({ error: 'Nei' }, { status: refused.status })
        : wire.fetch(url, init),
  })
  const all = refs(ingrid)
  expect(new Set(all.map(companyOf))).toEqual(new Set(['direct', 'solbakken', 'fjordfrakt']))
  refused = { company: 'solbakken', status: 500 }
  await ingrid.getState().refreshConversations()
  // A 500 says nothing about who belongs to the company, so its rows must stay. The 403 below
  // does, and takes away the rows of that company alone.
  expect(refs(ingrid)).toEqual(all)
  refused = { company: 'solbakken', status: 403 }
  await ingrid.getState().refreshConversations()
  expect(refs(ingrid)).toEqual(all.filter(ref => companyOf(ref) !== 'solbakken'))
})

test('whoever is let in nowhere for a while is not told that they are out of their conversations', async () => {
  const notices = createNoticeStore()
  const ingrid = await office.signIn(INGRID, { notices })
  const all = refs(ingrid)
  const ref = directWith(ingrid, JONAS)
  await ingrid.getState().openConversation(ref)
  // The 403 is set for '/api/' as a whole, not for one company as in the test above. The same
  // status must then leave the rows, the open conversation and the notices as they were.
  office.workspace.faults.add({ path: '/api/', status: 403, body: {} })
  await ingrid.getState().refreshConversations()
  expect([refs(ingrid), ingrid.getState().activeId, notices.getState().notices]).toEqual([all, ref, []])
})

test('at first the company of the newest conversation is open, unless the person chooses one meanwhile', async () => {
  const ingrid = await office.signIn(INGRID)
  const bakery = ingrid.getState().conversations.find(({ title }) => title === 'Produksjon')!
  // Makes this conversation the newest one, which is why its company is the one expected when
  // nobody chooses.
  office.write(JONAS, bakery.conversation_id, 'Hei')
  const { fetch } = createWire(office.workspace, INGRID)
  const openAfter = async (onList: (chat: ChatStore) => Promise<void>) => {
    const chat: ChatStore = createChatStore({
      fetch: async (url, init) => {
        // Runs before the company's list is answered. A choice made here therefore falls between
        // the start of the sign-in and the first rows, and the default that follows from those
        // rows must not override it.
        if (url.includes('/conversations?company=')) await onList(chat)
        return fetch(url, init)
      },
    })
    await chat.getState().attach(memorySessionStorage())
    await chat.getState().adoptSession(sessionOf(INGRID))
    chat.getState().close()
    return chat.getState().company
  }
  expect(await openAfter(async () => undefined)).toBe('solbakken')
  expect(await openAfter(chat => chat.getState().selectCompany('fjordfrakt'))).toBe('fjordfrakt')
})

test('whoever signs in while the companies can not be had gets them soon', async () => {
  // Two requests fail and the test calls no refresh of its own, so the store itself has to ask
  // again.
  office.workspace.faults.add({ path: '/api/companies', status: 503, times: 2 })
  const ingrid = await office.signIn(INGRID, { clock: fastClock(500) })
  await eventually(() => expect(new Set(refs(ingrid).map(companyOf))).toEqual(new Set(['direct', 'solbakken', 'fjordfrakt'])))
  await eventually(() => expect(ingrid.getState().company).toBe('solbakken'))
})

test('whoever is let into a company while the app runs has it soon, and keeps its rows until the server has told the companies', async () => {
  const { core, faults } = office.workspace
  const wire = createWire(office.workspace, SILJE)
  const silje = await office.signIn(SILJE, { fetch: wire.fetch })
  const state = silje.getState
  const companies = () => state().companies.map(({ slug }) => slug)
  expect(companies()).toEqual(['solbakken'])
  // Kept for `toBe`, which demands the very same array: an equal copy would fail.
  const known = state().companies
  await state().renewCompanies()
  // Nothing is drawn again for whoever only looks in.
  expect(state().companies).toBe(known)
  // A server that has forgotten all companies for a moment takes nobody's conversations away.
  const listed = refs(silje)
  faults.add({ path: '/api/companies', status: 200, body: { companies: [] }, times: 1 })
  await state().renewCompanies()
  // The empty answer was good for one request. Listing the conversations after it shows that the
  // rows also outlive the next refresh, not just the answer itself.
  await state().refreshConversations()
  expect([companies(), state().company, refs(silje)]).toEqual([['solbakken'], 'solbakken', listed])
  core.db.run("INSERT INTO employees (email, company) VALUES (?, 'fjordfrakt')", SILJE)
  // She hears of its conversations first, and nobody can say yet what company that is.
  faults.add({ path: '/api/companies', status: 503 })
  const { id } = core.conversations.create(INGRID, { company: 'fjordfrakt', kind: 'group', members: [SILJE], title: 'Ruter' })
  const ref = `fjordfrakt:${id}` as const
  await state().refreshInbox()
  await state().refreshConversations()
  // The row is there although its company is still unknown, and the failing request for the
  // companies doesn't show up as an error.
  expect([refs(silje).includes(ref), companies(), state().error]).toEqual([true, ['solbakken'], null])
  const before = wire.count('/api/companies')
  await state().refreshInbox()
  // An inbox that names an unknown company leads to one more request for the companies, even
  // though earlier ones failed.
  await eventually(() => expect(wire.count('/api/companies')).toBe(before + 1))

  faults.clear()
  await state().refreshInbox()
  await eventually(() => expect(companies()).toEqual(['fjordfrakt', 'solbakken']))
  // Now that the company is known, the row must carry its title and the company's name as well.
  await eventually(() => expect(findRow(state().conversations, ref)).toMatchObject({ title: 'Ruter', company_name: 'Fjordfrakt Transport' }))
  // A company that is gained while the app runs doesn't take the place of the selected one.
  expect(state().company).toBe('solbakken')

  core.db.run("DELETE FROM employees WHERE email = ? AND company = 'fjordfrakt'", SILJE)
  await state().renewCompanies()
  // A list that still names one company but lacks the other is believed at once, unlike the empty
  // one above, and the rows of the missing company go with it.
  expect([refs(silje).includes(ref), companies()]).toEqual([false, ['solbakken']])
  // The inbox goes on naming it.
  await state().refreshInbox()
  expect(refs(silje)).not.toContain(ref)
  core.db.run("INSERT INTO employees (email, company) VALUES (?, 'fjordfrakt')", SILJE)
  await state().renewCompanies()
  expect(refs(silje)).toContain(ref)

  // She is now in no company at all, so the true answer is empty, just like the false one earlier.
  // The difference is that it stays so: after asking for the companies and the conversations, only
  // direct rows may be left.
  core.db.run('DELETE FROM employees WHERE email = ?', SILJE)
  await state().renewCompanies()
  await state().refreshConversations()
  expect(refs(silje).filter(one => companyOf(one) !== 'direct')).toEqual([])
})

test('a row whose company isn\'t mine goes once the server has said so, and asks no more than once a minute', async () => {
  // The store's clock reads this variable, so time stands still until the test moves it.
  let now = Date.now()
  const wire = createWire(office.workspace, JONAS)
  const jonas = await office.signIn(JONAS, {
    clock: { ...systemClock, now: () => now },
    async fetch(url, init) {
      const answer = await wire.fetch(url, init)
      if (!url.includes('/inbox')) return answer
      const inbox = await answer.json()
      // Each inbox answer gets one extra row from a company that the server's list of companies
      // doesn't have.
      return Response.json({ ...inbox, conversations: [...inbox.conversations, { conversation_id: 'x', company_slug: 'ukjent' }] })
    },
  })
  const asked = () => wire.count('/api/companies')
  await eventually(() => expect(refs(jonas)).not.toContain('ukjent:x'))
  const before = asked()
  // These polls come at the same `now` as the first question about the companies. The unknown row
  // is in each of them, yet none may lead to another request.
  for (let poll = 0; poll < 3; poll++) await jonas.getState().refreshInbox()
  expect(asked()).toBe(before)
  expect(refs(jonas)).not.toContain('ukjent:x')
  // Exactly 60 000 ms after the last question is late enough for the next one.
  now += 60_000
  await jonas.getState().refreshInbox()
  // Both values are checked in one go: the count has gone up by one, and the row has not come back
  // with it.
  await eventually(() => expect([asked(), refs(jonas).includes('ukjent:x')]).toEqual([before + 1, false]))
})

test.each([503, 403])('conversations have their names soon after a first list that failed with %i', async status => {
  office.workspace.faults.add({ path: '/conversations', query: 'include_archived', status, times: 3 })
  const ingrid = await office.signIn(INGRID)
  // `every` answers true for an empty list, so the length has to be checked first.
  const hasNames = () => ingrid.getState().conversations.length > 0 && ingrid.getState().conversations.every(row => !row.partial)
  expect(hasNames()).toBe(false)
  // Only the inbox is asked for here. The names must come from lists that the store fetches again
  // because rows are still partial.
  await ingrid.getState().refreshInbox()
  await eventually(() => expect(hasNames()).toBe(true))
  expect(ingrid.getState().error).toBeNull()

  // One that failed in an outage is asked for as soon as that is over.
  const { conversation_id: ref } = ingrid.getState().conversations.find(row => row.kind === 'group')!
  office.workspace.faults.add({ path: '/team-chat/', cut: true })
  await ingrid.getState().refreshConversations()
  office.workspace.faults.clear()
  // Goes straight to the API with the store's client, so the store doesn't learn the title from an
  // action of its own.
  await patchConversation(ingrid.getState().client, ref, { title: 'Nytt navn' })
  await ingrid.getState().refreshInbox()
  await eventually(() => expect(ingrid.getState().conversations.find(row => row.conversation_id === ref)!.title).toBe('Nytt navn'))
})

test('an answer without its list changes nothing, an empty one is believed, and one bad row is skipped', async () => {
  const ingrid = await office.signIn(INGRID)
  const { refreshCompanies, refreshConversations, refreshInbox } = ingrid.getState()
  // The three parts of the state that these answers could damage, taken together for one
  // comparison.
  const seen = () => {
    const { companies, conversations, unreadTotal } = ingrid.getState()
    return { companies, conversations, unreadTotal }
  }
  const before = seen()
  const { faults } = office.workspace
  // An object without the list, a bare array, a string, and lists of the wrong type.
  for (const body of [{}, [], 'OK', { companies: null, conversations: {} }]) {
    // One refresh asks for the conversations of each company separately, so a fault that worked
    // once would let good answers through beside the bad one.
    for (const path of ['/companies', '/conversations', '/inbox']) faults.add({ path, status: 200, body, times: 3 })
    await refreshCompanies()
    await refreshConversations()
    await refreshInbox()
    expect(seen()).toEqual(before)
    // Without this, faults left over from one body would answer requests of the next round.
    faults.clear()
  }

  const [kept, ...others] = before.conversations.filter(row => companyOf(row.conversation_id) === 'solbakken')
  // The server lists bare ids and the store puts the company in front: 'solbakken:7' is sent as
  // '7' and has to come out as 'solbakken:7' again.
  const row = { ...kept, conversation_id: kept!.conversation_id.split(':')[1] }
  faults.add({ path: '/conversations', query: 'company=solbakken', status: 200, body: { conversations: [null, {}, row] } })
  faults.add({ path: '/companies', status: 200, body: { companies: [null, ...before.companies] } })
  await refreshCompanies()
  await refreshConversations()
  // Guards the check below: if the company had just one row to begin with, nothing would show that
  // the others were dropped.
  expect(others.length).toBeGreaterThan(0)
  expect(ingrid.getState().companies).toEqual(before.companies)
  expect(refs(ingrid).filter(ref => companyOf(ref) === 'solbakken')).toEqual([kept!.conversation_id])
  faults.clear()
  // A real list with nothing in it, unlike the `{}` above, so all rows of the company go.
  faults.add({ path: '/conversations', query: 'company=solbakken', status: 200, body: { conversations: [] } })
  await refreshConversations()
  expect(refs(ingrid).map(companyOf)).not.toContain('solbakken')
})

test('a guest reads the name of the conversation before opening it', async () => {
  const jonas = await office.signIn(JONAS)
  // The conversation isn't opened anywhere in this test, so its title has to come with the lists.
  await eventually(() => expect(jonas.getState().conversations.filter(row => row.guest))
    .toEqual([expect.objectContaining({ title: 'Levering til bakeriet', my_role: 'guest' })]))
})

test('what happens while a list is on its way is newer than the list', async () => {
  const ingrid = await office.signIn(INGRID)
  const ref = directWith(ingrid, JONAS)
  const old = findRow(ingrid.getState().conversations, ref)!
  // The delay holds the answers back while `setState` runs right after the refresh has begun. The
  // change thus falls between question and answer. `more` sets other fields of the state in the
  // same step.
  const listWhile = async (change: (rows: Conversation[]) => Conversation[], more = {}) => {
    office.workspace.faults.add({ path: '/team-chat/conversations', delay: 20, times: 3 })
    const listing = ingrid.getState().refreshConversations()
    ingrid.setState(state => ({ conversations: change(state.conversations), ...more }))
    await listing
  }
  // Finds the row by identity, which works as long as no refresh has replaced the object since
  // `old` was read.
  await listWhile(rows => rows.map(row => (row === old ? { ...row, unread_count: 0, last_read_seq: 99 } : row)))
  expect(findRow(ingrid.getState().conversations, ref)).toMatchObject({ unread_count: 0, last_read_seq: 99 })
  // Left, and created, in the meantime.
  await listWhile(rows => [...rows.filter(row => row.conversation_id !== ref), { conversation_id: 'direct:new' }])
  expect([findRow(ingrid.getState().conversations, ref), refs(ingrid).includes('direct:new')]).toEqual([undefined, true])
  // Moved to another company: the whole answer is from before.
  const moved: Conversation[] = [{ conversation_id: 'fjordfrakt:moved' }]
  // With another `conversationRevision` the late answer must be dropped as a whole, not merged;
  // `toBe` checks that even the array is the same.
  await listWhile(() => moved, { conversationRevision: 1 })
  expect(ingrid.getState().conversations).toBe(moved)
})

test('an answer that the inbox tells of is never shown as mine', async () => {
  const ingrid = await office.signIn(INGRID)
  const jonas = await office.signIn(JONAS)
  const ref = directWith(ingrid, JONAS)
  const lastBy = () => findRow(ingrid.getState().conversations, ref)!.last_message_by
  await ingrid.getState().openConversation(ref)
  await ingrid.getState().send('Er du der?')
  // From another device, and the open conversation knows who that was.
  office.write(INGRID, ref, 'Hallo?')
  // The inbox row can only name the right sender once the open thread has this message, so the
  // test waits for it first.
  await expect.poll(() => ingrid.getState().thread?.messages.at(-1)?.body).toBe('Hallo?')
  await ingrid.getState().refreshInbox()
  expect(lastBy()).toBe(INGRID)
  ingrid.getState().closeConversation()
  // With the conversation closed and realtime stopped, the answer from Jonas can reach this store
  // only through the refreshes below.
  ingrid.getState().stopRealtime()
  await jonas.getState().openConversation(directWith(jonas, INGRID))
  await jonas.getState().send('Ja!')
  await ingrid.getState().refreshInbox()
  // After the inbox alone it is enough that the row doesn't claim the message for Ingrid. The list
  // of conversations then has to say that it was Jonas.
  expect(lastBy()).not.toBe(INGRID)
  await ingrid.getState().refreshConversations()
  expect(lastBy()).toBe(JONAS)
})

test('while the server wants peace the polls stay away', async () => {
  let now = Date.now()
  const wire = createWire(office.workspace, INGRID)
  const ingrid = await office.signIn(INGRID, { clock: { ...systemClock, now: () => now }, fetch: wire.fetch })
  // `retry-after` counts seconds, while the clock counts milliseconds: '300' here is the 300 000
  // added to `now` below.
  const limit = (seconds: string) => ({ path: '/inbox', status: 429, headers: { 'retry-after': seconds }, times: 1 })
  office.workspace.faults.add(limit('300'))
  await ingrid.getState().refreshInbox()
  const { calls } = wire
  // `calls` is the wire's own growing array, so its length is noted now and compared later.
  const before = calls.length
  const { refreshConversations, refreshInbox, refreshConversationRow } = ingrid.getState()
  // Only the inbox was refused, but the lists and the single row have to keep quiet as well.
  await Promise.all([refreshConversations(), refreshInbox(), refreshConversationRow(directWith(ingrid, JONAS))])
  expect(calls).toHaveLength(before)
  now += 300_000
  await refreshInbox()
  expect(calls.length).toBeGreaterThan(before)
})

test('flags show at once, and a refusal takes them back', async () => {
  const wire = createWire(office.workspace, INGRID)
  const ingrid = await office.signIn(INGRID, { fetch: wire.fetch })
  const ref = directWith(ingrid, JONAS)
  const row = () => findRow(ingrid.getState().conversations, ref)!
  // Not awaited, so that the next line sees the state before the server can have answered.
  const pinning = ingrid.getState().setFlags(ref, { pinned: true })
  expect(row().pinned).toBe(true)
  await pinning
  wire.isDown = true
  await expect(ingrid.getState().setFlags(ref, { pinned: false })).rejects.toThrow()
  // Back to the value from before the refused call, which is true because the first call went
  // through.
  expect(row().pinned).toBe(true)
})

test('a draft belongs to who writes it: no old answer of the server takes its place', async () => {
  const wire = createWire(office.workspace, INGRID)
  const ingrid = await office.signIn(INGRID, { clock: fastClock(20), fetch: wire.fetch })
  const ref = directWith(ingrid, JONAS)
  const draftOf = () => findRow(ingrid.getState().conversations, ref)!.draft?.text
  const field = () => ingrid.getState().drafts.getState().texts[ref] ?? ''
  await ingrid.getState().openConversation(ref)
  expect(field()).toBe('')

  const { conversations } = ingrid.getState()
  ingrid.getState().saveDraft(ref, 'Hei du ')
  // Typing must leave the array of rows untouched, or whatever draws the list would do so at each
  // key. The draft enters the row later.
  expect(ingrid.getState().conversations).toBe(conversations)
  ingrid.getState().closeConversation()
  await ingrid.getState().refreshConversations()
  // The row shows the trimmed text, while the field keeps its trailing space. Taking the field's
  // text from the row would eat the space that somebody has just typed.
  expect([draftOf(), field()]).toEqual(['Hei du', 'Hei du '])
  await eventually(() => expect(wire.count(DRAFT)).toBe(1))
  await ingrid.getState().openConversation(ref)
  expect(field()).toBe('Hei du ')

  // Sent: the field is emptied, and the list may not bring the text back.
  ingrid.getState().saveDraft(ref, '')
  // The server may still have 'Hei du' at this moment. The emptied field has to win over that
  // answer, and again after the second save below.
  await ingrid.getState().refreshConversations()
  expect(draftOf()).toBeUndefined()
  await eventually(() => expect(wire.count(DRAFT)).toBe(2))
  await ingrid.getState().refreshConversations()
  expect(draftOf()).toBeUndefined()
})

test('an answer from one device leaves alone what another one writes, and what was sent comes back nowhere', async () => {
  // The same person on two devices: two separate stores for one account.
  const [one, two] = await Promise.all([0, 1].map(() => office.signIn(INGRID, { clock: fastClock(20) })))
  const ref = directWith(one!, JONAS)
  const rowOf = (chat: ChatStore) => findRow(chat.getState().conversations, ref)?.draft?.text
  const field = (chat: ChatStore) => chat.getState().drafts.getState().texts[ref] ?? ''
  /** As the field does: it is emptied when its text is sent. */
  const send = async (chat: ChatStore, text: string) => {
    chat.getState().saveDraft(ref, '')
    await chat.getState().send(text)
  }
  await two!.getState().openConversation(ref)
  one!.getState().saveDraft(ref, 'Om budsjettet: vi må')
  await eventually(async () => {
    await two!.getState().refreshConversations()
    expect(rowOf(two!)).toBe('Om budsjettet: vi må')
  })
  // The second device opened the conversation before the first one wrote, so its field was empty
  // all along. Emptying it again for 'Ja' must not delete the draft of the first device.
  await send(two!, 'Ja')
  await one!.getState().openConversation(ref)
  await one!.getState().refreshConversations()
  expect([rowOf(one!), field(one!)]).toEqual(['Om budsjettet: vi må', 'Om budsjettet: vi må'])

  // Written with a pause, and sent while the save is on its way.
  one!.getState().closeConversation()
  // Holds the save back for 100 ms. The test sends after 60 ms, while that save is still out, and
  // then waits 200 ms so that it can land. The late save must not bring 'Ferdig' back as a draft.
  office.workspace.faults.add({ path: '/draft', delay: 100, times: 1 })
  one!.getState().saveDraft(ref, 'Ferdig')
  await new Promise(done => setTimeout(done, 60))
  await one!.getState().openConversation(ref)
  await send(one!, 'Ferdig')
  two!.getState().closeConversation()
  await new Promise(done => setTimeout(done, 200))
  await two!.getState().openConversation(ref)
  await eventually(() => expect([rowOf(two!), field(two!)]).toEqual([undefined, '']))
})

test('what was written on or sent from another device is no draft here any more, unless it was touched', async () => {
  const wire = createWire(office.workspace, INGRID)
  // Only the second device gets the counted wire, so the calls checked below are its own.
  const [one, two] = await Promise.all([{}, { fetch: wire.fetch }].map(world =>
    office.signIn(INGRID, { clock: fastClock(20), ...world })))
  const ref = directWith(one!, JONAS)
  const field = () => two!.getState().drafts.getState().texts[ref]
  // Returns once the server itself has the text, which it is asked for directly. It keeps drafts
  // trimmed, and a missing draft counts as an empty one.
  const write = async (chat: ChatStore, text: string) => {
    chat.getState().saveDraft(ref, text)
    await eventually(async () => {
      const { conversation } = await getConversation(chat.getState().client, ref)
      expect(conversation?.draft?.text ?? '').toBe(text.trim())
    })
  }
  await write(one!, 'Jeg kommer')
  await two!.getState().openConversation(ref)
  await eventually(() => expect(field()).toBe('Jeg kommer'))
  await write(one!, 'Jeg kommer klokken ti')
  await two!.getState().refreshConversations()
  // Nobody has typed on the second device, so its field follows the newer text even while the
  // conversation is open.
  expect(field()).toBe('Jeg kommer klokken ti')
  // After the message is sent the test calls no refresh on this device, so news of it has to
  // arrive over the live connection.
  await eventually(() => expect(two!.getState().connected).toBe(true))
  await one!.getState().openConversation(ref)
  await write(one!, '')
  // Empties the array in place, so that only calls made after the message was sent are looked at.
  wire.calls.length = 0
  await one!.getState().send('Jeg kommer klokken ti')
  await eventually(() => expect(field()).toBe(''))
  // Only this conversation is asked for, not the lists of all companies.
  expect(wire.calls).not.toContain('GET /api/team-chat/conversations')

  await write(one!, 'Jeg')
  await two!.getState().refreshConversations()
  // The conversation is open here with an emptied field, and a refresh has to leave it so although
  // the server now has 'Jeg'.
  expect(field()).toBe('')
  two!.getState().saveDraft(ref, 'Vi kommer ')
  await two!.getState().refreshConversations()
  // A text typed here outranks the server's 'Jeg', down to its trailing space.
  expect(field()).toBe('Vi kommer ')
})

test('a draft of a secure conversation stays here, and none reaches another account', async () => {
  const wire = createWire(office.workspace, INGRID)
  const ingrid = await office.signIn(INGRID, { clock: fastClock(), fetch: wire.fetch })
  const secret = ingrid.getState().conversations.find(row => row.mode === 'secure')!.conversation_id
  ingrid.getState().saveDraft(secret, 'Lønn')
  await eventually(() => expect(findRow(ingrid.getState().conversations, secret)!.draft).toEqual({ text: 'Lønn' }))
  await ingrid.getState().refreshConversations()
  expect(findRow(ingrid.getState().conversations, secret)!.draft).toEqual({ text: 'Lønn' })

  // The account changes right after this, before the save has gone out. The count at the end
  // covers the whole test: neither the secure draft nor this one may have been sent.
  ingrid.getState().saveDraft(directWith(ingrid, JONAS), 'Ikke for Jonas')
  await ingrid.getState().adoptSession({ ...ingrid.getState().session!, me: JONAS })
  await new Promise(resolve => setTimeout(resolve, 20))
  expect(wire.count(DRAFT)).toBe(0)
})

test('drafts that the server never got survive another account and a restart', async () => {
  let hasKeys = true
  const keyListeners: (() => void)[] = []
  const secure: SecureEngine = {
    ...noSecureEngine,
    // Looked up at each call, so changing `hasKeys` locks and unlocks the secure drafts at once.
    // `btoa` stands for the sealing and takes no characters beyond Latin-1; 'ø' is within that,
    // but an emoji in the text would throw.
    forAccount: () => (hasKeys ? { ...withoutKeys, sealUnsent: btoa, openUnsent: atob } : withoutKeys),
    // Collects the listeners so that the test can announce new keys itself. The comma expression
    // answers an unsubscribe function that does nothing.
    onKeysChanged: listener => (keyListeners.push(listener), () => {}),
  }
  const cache = createChatCache(memoryDatabase(), { secure })
  const wire = createWire(office.workspace, INGRID)
  // The first store's saves of drafts are refused throughout, so what survives here can only come
  // from this machine.
  const fetch: typeof wire.fetch = async (url, init) =>
    url.includes('/draft') ? Response.json({}, { status: 503 }) : wire.fetch(url, init)
  const first = await office.signIn(INGRID, { cache, secure, fetch })
  const open = directWith(first, JONAS)
  const secret = first.getState().conversations.find(row => row.mode === 'secure')!.conversation_id
  const texts = (chat: ChatStore) => {
    const { texts } = chat.getState().drafts.getState()
    return [texts[open], texts[secret]]
  }
  first.getState().saveDraft(open, 'Hei, jeg tenkte at')
  first.getState().saveDraft(secret, 'Om lønn')

  await first.getState().adoptSession(sessionOf(JONAS))
  // Jonas must see neither text, although both are still kept for Ingrid.
  expect(texts(first)).toEqual([undefined, undefined])
  await first.getState().switchAccount(0)
  expect(texts(first)).toEqual(['Hei, jeg tenkte at', 'Om lønn'])
  first.getState().close()

  hasKeys = false
  // This store gets no wrapped `fetch`, so its saves reach the server. It starts without keys: the
  // open draft is there at once, the secure one has to wait.
  const second = await office.signIn(INGRID, { cache, secure, clock: fastClock() })
  expect(texts(second)).toEqual(['Hei, jeg tenkte at', undefined])
  hasKeys = true
  // Stands for the keys becoming available after the start; the secure draft must then appear
  // without another sign-in.
  for (const listener of keyListeners) listener()
  expect(texts(second)).toEqual(['Hei, jeg tenkte at', 'Om lønn'])
  await eventually(async () => {
    await second.getState().refreshConversations()
    expect(findRow(second.getState().conversations, open)?.draft?.text).toBe('Hei, jeg tenkte at')
    // The open draft leaves the cache once the server has it. The secure one stays, as this
    // machine is the only place that keeps it.
    expect(await cache.loadDrafts(sessionOf(INGRID))).toMatchObject([{ conversationId: secret }])
  })
})

test('the next start knows before any answer what stands in a field, or that it was sent', async () => {
  const cache = createChatCache(memoryDatabase())
  const wire = createWire(office.workspace, INGRID)
  // Two rounds on one cache and one wire: first a text is saved, then it is emptied. `saves` is
  // the index of the round, and as the wire counts across both, 1 and then 2 saves are expected.
  for (const [saves, text] of ['Hei, jeg tenkte at', ''].entries()) {
    wire.isDown = false
    const before = await office.signIn(INGRID, { cache, clock: fastClock(), fetch: wire.fetch })
    const ref = directWith(before, JONAS)
    await before.getState().openConversation(ref)
    before.getState().saveDraft(ref, text)
    await eventually(() => expect(wire.count(DRAFT)).toBe(saves + 1))
    // Waits until no unsent draft is left. What the next start knows must therefore come from
    // something else that the cache has kept.
    await eventually(async () => expect(await cache.loadDrafts(sessionOf(INGRID))).toEqual([]))
    before.getState().close()

    // From here no answer comes, so the field can only be filled from the cache. In the second
    // round the empty text has to win over the one kept in the first.
    wire.isDown = true
    const after = await office.signIn(INGRID, { cache, fetch: wire.fetch })
    await after.getState().openConversation(ref)
    expect(after.getState().drafts.getState().texts[ref] ?? '').toBe(text)
    after.getState().close()
  }
})
