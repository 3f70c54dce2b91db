import { expect, test, vi } from 'vitest'
import { ASSISTANT_EMAIL } from '../../common/settings.ts'
import { makeRef, parseRef } from '../api/refs.ts'
import { putDraft } from '../api/teamChat.ts'
import type { ConversationRef, Message } from '../api/types.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { createChatCache } from '../storage/chatCache.ts'
import type { ChatStore } from './chatStore.ts'
import { createComposerStore } from './composer.ts'
import { createConversationActions } from './conversationActions.ts'
import { handlingLabel } from './handling.ts'
import { createMessageActions } from './messageActions.ts'
import { canMoveConversation, createMoving, fetchMovePreview, runMoveCommand } from './moving.ts'
import { createReactions, hasReacted, withFeedback, withReactionToggled } from './reactions.ts'
import { findRow } from './rows.ts'
import { createSavedMessages } from './savedMessages.ts'
import { unsentPlace } from './unsent.ts'
import { bodies, createWire, directWith, INGRID, JONAS, memoryDatabase } from './testing/client.ts'
import { eventually, withWorkspace } from './testing/office.ts'

/** She works in both companies. */
const MARTE = 'marte.lien@solbakken.example'
const office = withWorkspace()
const down = () => office.workspace.faults.add({ path: '/api', status: 503, body: { error: 'Nede for vedlikehold' } })
const refOf = (chat: ChatStore, kind: string, company = 'solbakken') =>
  chat.getState().conversations.find(row => row.kind === kind && row.company_slug === company && !row.mode)!.conversation_id
const rowOf = (chat: ChatStore, ref: ConversationRef) => findRow(chat.getState().conversations, ref)
const newest = (chat: ChatStore) => chat.getState().thread!.messages.at(-1)!

test('a reaction shows at once, and goes when it couldn\'t be sent', async () => {
  const chat = await office.signIn(INGRID)
  const ref = directWith(chat, JONAS)
  office.write(JONAS, ref, 'Kaka er klar')
  await chat.getState().openConversation(ref)
  const { toggleReaction } = createReactions(chat)
  const seq = newest(chat).message_seq
  const toggled = toggleReaction(seq, '🎂')
  expect(hasReacted(newest(chat), '🎂', INGRID)).toBe(true)
  await toggled
  expect(newest(chat).reactions).toMatchObject([{ emoji: '🎂', count: 1 }])

  down()
  await toggleReaction(seq, '🎂')
  expect(hasReacted(newest(chat), '🎂', INGRID)).toBe(true)
  office.workspace.faults.clear()
  await toggleReaction(seq, '🎂')
  expect(newest(chat).reactions ?? []).toEqual([])
})

const message = (more: Partial<Message>): Message =>
  ({ message_seq: 1, conversation_id: 'a:1', sender_email: JONAS, body: '', created_at: '', ...more })

test('reactions are counted however their members are told', () => {
  const both = message({ reactions: [{ emoji: '👍', count: 2, reacted_by: [JONAS, INGRID] }] })
  expect(withReactionToggled(both, '👍', INGRID, false).reactions).toMatchObject([{ count: 1, members: [JONAS] }])
  expect(withReactionToggled(both, '👍', INGRID, true)).toBe(both)
  const rated = withFeedback(message({ feedback: [{ member_email: 'Ingrid@x.no', score: 1 }] }), 'ingrid@x.no', -1, ' Feil ')
  expect(rated.feedback).toEqual([{ member_email: 'ingrid@x.no', score: -1, comment: 'Feil' }])
})

test('only the assistant is rated', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  await chat.getState().openConversation(directWith(chat, JONAS))
  const { rateAssistantReply } = createReactions(chat)
  const { message_seq: seq } = newest(chat)
  await rateAssistantReply(seq, 1)
  expect(wire.count('/feedback')).toBe(0)
  chat.setState(({ thread }) => ({
    thread: { ...thread!, messages: thread!.messages.map(one => ({ ...one, sender_email: ASSISTANT_EMAIL })) },
  }))
  const rated = rateAssistantReply(seq, -1, 'Feil dag')
  expect(newest(chat).feedback).toMatchObject([{ member_email: INGRID, score: -1, comment: 'Feil dag' }])
  await rated
  expect(wire.count('PUT')).toBe(1)
})

test('a new title shows at once, and the old one again when it was refused', async () => {
  const chat = await office.signIn(INGRID)
  const ref = refOf(chat, 'group')
  const { updateConversation } = createConversationActions(chat)
  await updateConversation(ref, { title: ' Julebakst ', topic: '  ' })
  expect(rowOf(chat, ref)).toMatchObject({ title: 'Julebakst', display_title: 'Julebakst' })
  expect(rowOf(chat, ref)!.topic || null).toBeNull()

  down()
  const update = updateConversation(ref, { title: 'Påskebakst' })
  expect(rowOf(chat, ref)!.display_title).toBe('Påskebakst')
  await expect(update).rejects.toThrow('Nede for vedlikehold')
  expect(rowOf(chat, ref)!.display_title).toBe('Julebakst')
})

test('a group whose answer got lost is found, and not made twice', async () => {
  const chat = await office.signIn(INGRID)
  const { createGroup } = createConversationActions(chat)
  office.workspace.faults.add({ path: '/conversations', method: 'POST', cut: true, times: 1 })
  const group = { company: 'solbakken', kind: 'group', title: 'Julebord ', topic: '', members: [JONAS] } as const
  expect(rowOf(chat, await createGroup(group))).toMatchObject({ title: 'Julebord' })

  // Nobody can look either; whoever presses again gets the one that is there, also after making another group.
  const summer = { ...group, title: 'Sommerfest' }
  office.workspace.faults.add({ path: '/conversations', method: 'POST', cut: true, times: 1 })
  office.workspace.faults.add({ path: '/conversations', method: 'GET', status: 503 })
  for (const _press of [1, 2]) await expect(createGroup(summer)).rejects.toThrow()
  office.workspace.faults.clear()
  await createGroup({ ...group, title: 'Vinterfest' })
  const ref = await createGroup(summer)
  expect(chat.getState().conversations.filter(row => row.title === 'Sommerfest').map(row => row.conversation_id)).toEqual([ref])

  down()
  await expect(createGroup({ ...group, title: 'Påskebord' })).rejects.toThrow('Nede for vedlikehold')
})

test('a conversation that was left is gone; one that couldn\'t be left comes back closed', async () => {
  const chat = await office.signIn(INGRID)
  const ref = refOf(chat, 'group')
  await chat.getState().openConversation(ref)
  const { leaveConversation, addMembers, removeMember } = createConversationActions(chat)
  const isIn = (email: string) =>
    rowOf(chat, ref)!.participants!.some(member => member.member_email === email && !member.left_at)
  const piotr = 'piotr.nowak@solbakken.example'
  await addMembers(ref, [piotr])
  expect(isIn(piotr)).toBe(true)
  await removeMember(ref, piotr)
  expect(isIn(piotr)).toBe(false)

  down()
  chat.getState().saveDraft(ref, 'Halvferdig')
  await expect(leaveConversation(ref)).rejects.toThrow('Nede for vedlikehold')
  expect([rowOf(chat, ref)?.conversation_id, chat.getState().activeId]).toEqual([ref, null])
  expect(chat.getState().countOwnDrafts()).toBe(1)
  office.workspace.faults.clear()
  await leaveConversation(ref)
  expect(chat.getState().countOwnDrafts()).toBe(0)
  await chat.getState().refreshConversations()
  expect(rowOf(chat, ref)).toBeUndefined()
})

test('a conversation that was left counts as left though no answer came, but one that the server can\'t find doesn\'t', async () => {
  const chat = await office.signIn(INGRID)
  const { leaveConversation } = createConversationActions(chat)
  const ref = refOf(chat, 'group')
  const leaving = { path: '/members/me', method: 'DELETE' }
  for (const code of ['not_found', 'conversation_moved']) {
    office.workspace.faults.add({ ...leaving, status: 404, body: { code }, times: 1 })
    await expect(leaveConversation(ref)).rejects.toThrow()
  }
  office.workspace.faults.add({ ...leaving, cut: true, times: 2 })
  await expect(leaveConversation(ref)).rejects.toThrow()
  office.workspace.faults.add({ ...leaving, status: 404, body: { code: 'conversation_moved' }, times: 1 })
  await expect(leaveConversation(ref)).rejects.toThrow()
  await leaveConversation(ref)
  await chat.getState().refreshConversations()
  expect(rowOf(chat, ref)).toBeUndefined()
})

test('whoever is taken out of the open group is told so, once the server is sure, and keeps their words', async () => {
  const notices = createNoticeStore()
  const [ingrid, jonas] = await Promise.all([office.signIn(INGRID), office.signIn(JONAS, { notices })])
  const ref = refOf(ingrid, 'group')
  await jonas.getState().openConversation(ref)
  jonas.getState().saveDraft(ref, 'Jeg tar med kake')
  office.workspace.faults.add({ path: `/conversations/${parseRef(ref).id}`, method: 'GET', status: 503 })
  await createConversationActions(ingrid).removeMember(ref, JONAS)
  await jonas.getState().send('Jeg kommer i kveld')
  await jonas.getState().refreshConversations()
  await new Promise(done => setTimeout(done, 50))
  expect([rowOf(jonas, ref), jonas.getState().activeId]).toEqual([undefined, ref])
  office.workspace.faults.clear()
  await jonas.getState().refreshConversations()
  await eventually(() => expect(jonas.getState()).toMatchObject({ activeId: null, thread: null, error: null }))
  const unsent = 'Jeg kommer i kveld\nJeg tar med kake'
  const text = `Du er ikke lenger med i «${rowOf(ingrid, ref)!.display_title}».`
  expect(notices.getState().notices).toMatchObject([{ text, unsent }])
  // Whoever comes after them on this machine doesn't.
  await jonas.getState().signOut()
  expect(notices.getState().notices).toEqual([])
})

test('what somebody wrote in a group that they are taken out of is kept for them, also when it isn\'t open', async () => {
  const notices = createNoticeStore()
  const [ingrid, jonas] = await Promise.all([office.signIn(INGRID), office.signIn(JONAS, { notices })])
  const { createGroup, removeMember } = createConversationActions(ingrid)
  const make = (title: string) => createGroup({ company: 'solbakken', kind: 'group', title, topic: '', members: [JONAS] })
  const refused = await make('Julebord')
  const begun = await make('Dugnad')
  const silent = await make('Lunsj')
  const archived = await make('Bursdag')
  const { faults } = office.workspace
  const { refreshConversations, saveDraft, sendTo, setFlags } = jonas.getState()
  await refreshConversations()
  faults.add({ path: '/messages', method: 'POST', status: 403, times: 1 })
  await sendTo(refused, 'Jeg kommer i kveld', 'a')
  // Written on another device.
  await putDraft(jonas.getState().client, begun, 'Jeg tar med')
  saveDraft(archived, 'Gratulerer')
  await setFlags(archived, { archived: true })

  // Lists that lack conversations, or fail, say nothing about who is in them.
  for (const status of [200, 500]) {
    faults.add({ path: '/conversations', query: 'company=solbakken&include', status, body: { conversations: [] }, times: 1 })
    await refreshConversations()
  }
  await refreshConversations()
  const shown = vi.fn()
  notices.subscribe((now, before) => now.notices.length > before.notices.length && shown())
  faults.add({ path: `/conversations/${parseRef(refused).id}`, method: 'GET', status: 503, times: 1 })
  for (const ref of [refused, begun, silent]) await removeMember(ref, JONAS)
  for (const _list of [1, 2]) await refreshConversations()
  await eventually(() => expect(notices.getState().notices).toHaveLength(2))
  await refreshConversations()
  expect(shown).toHaveBeenCalledTimes(2)
  expect(notices.getState().notices.toSorted((a, b) => a.text.localeCompare(b.text))).toMatchObject([
    { text: 'Du er ikke lenger med i «Dugnad».', unsent: 'Jeg tar med' },
    { text: 'Du er ikke lenger med i «Julebord».', unsent: 'Jeg kommer i kveld' },
  ])
  // Whoever lets them in again lets them try again.
  expect(jonas.getState().pending).toMatchObject([{ conversationId: refused, failed: true }])
  expect(rowOf(jonas, archived)).toMatchObject({ archived: true })
})

test('whoever was taken out of a group while the app was closed gets their words at its start', async () => {
  const cache = createChatCache(memoryDatabase())
  const [ingrid, before] = await Promise.all([office.signIn(INGRID), office.signIn(JONAS, { cache })])
  const ref = refOf(ingrid, 'group')
  office.workspace.faults.add({ path: '/messages', method: 'POST', status: 403, times: 1 })
  office.workspace.faults.add({ path: '/draft', status: 503 })
  await before.getState().sendTo(ref, 'Jeg kommer i kveld', 'a')
  before.getState().saveDraft(ref, 'Jeg tar med')
  const { session } = before.getState()
  await eventually(async () => {
    expect(await cache.loadOutbox(session)).toMatchObject([{ failed: true }])
    expect(await cache.loadDrafts(session)).toHaveLength(1)
  })
  before.getState().close()
  await createConversationActions(ingrid).removeMember(ref, JONAS)
  const notices = createNoticeStore()
  await office.signIn(JONAS, { cache, notices })
  await eventually(() => expect(notices.getState().notices).toMatchObject([{ unsent: 'Jeg kommer i kveld\nJeg tar med' }]))
})

test('a customer\'s conversation is taken over and given back', async () => {
  const chat = await office.signIn('marte.lien@solbakken.example')
  const ref = chat.getState().conversations.find(row => row.kind === 'portal')!.conversation_id
  const { setConversationHandling } = createConversationActions(chat)
  const label = () => handlingLabel(rowOf(chat, ref)!, chat.getState().me)
  await setConversationHandling(ref, 'release')
  expect(label()).toMatchObject({ label: 'Nuvra svarer', action: 'take_over', actionLabel: 'Ta over' })
  await setConversationHandling(ref, 'take_over')
  expect(label()).toMatchObject({ mine: true, label: 'Du svarer', actionLabel: 'Gi tilbake til Nuvra' })
  expect(handlingLabel(rowOf(chat, ref)!, JONAS)).toMatchObject({ mine: false, label: 'Marte Lien svarer' })
})

test('a group moves with its draft, once nothing waits to be sent', async () => {
  const wire = createWire(office.workspace, INGRID)
  const cache = createChatCache(memoryDatabase())
  const chat = await office.signIn(INGRID, { fetch: wire.fetch, cache })
  const ref = refOf(chat, 'group')
  let uploads = true
  const { moveConversation } = createMoving(chat, { cache, hasUploads: () => uploads })
  const unsent = 'Send eller fjern ventende meldinger før du flytter samtalen.'
  await expect(moveConversation(ref, 'fjordfrakt', 'a')).rejects.toThrow(unsent)
  uploads = false
  await chat.getState().openConversation(ref)
  wire.isDown = true
  await chat.getState().send('Venter på nettet')
  await expect(moveConversation(ref, 'fjordfrakt', 'a')).rejects.toThrow(unsent)
  wire.isDown = false
  await chat.getState().flushOutbox()
  await expect(moveConversation(ref, 'solbakken', 'a')).rejects.toThrow('Velg et annet firma.')
  expect(wire.count('/api/commands')).toBe(0)

  chat.getState().saveDraft(ref, 'Halvferdig')
  office.workspace.faults.add({
    path: '/api/commands',
    status: 200,
    body: { command: { status: 'accepted' } },
    times: 1,
  })
  await expect(moveConversation(ref, 'fjordfrakt', 'a')).rejects.toMatchObject({ code: 'chat_move_pending' })
  expect(chat.getState().drafts.getState().texts[ref]).toBe('Halvferdig')
  const drafts = wire.count('/draft')

  const [first, second] = [moveConversation(ref, 'fjordfrakt', 'a'), moveConversation(ref, 'fjordfrakt', 'b')]
  await expect(second).rejects.toThrow('En flytting pågår allerede.')
  const moved = await first
  expect(wire.count('/draft')).toBe(drafts)
  expect(moved).toMatch(/^fjordfrakt:/)
  expect(chat.getState()).toMatchObject({ activeId: moved, error: null })
  expect(bodies(chat).at(-1)).toBe('Venter på nettet')
  expect(chat.getState().drafts.getState().texts[moved!]).toBe('Halvferdig')
  expect(rowOf(chat, ref)).toBeUndefined()
  expect(await cache.loadThreadCache(chat.getState().session, ref)).toBeNull()
})

test('a group that moves late takes nobody away from what they have opened since', async () => {
  const chat = await office.signIn(INGRID)
  const { moveConversation } = createMoving(chat, { cache: createChatCache(null), hasUploads: () => false })
  const [ref, other] = [refOf(chat, 'group'), refOf(chat, 'channel')]
  const { openConversation } = chat.getState()
  await openConversation(other)
  const moved = await moveConversation(ref, 'fjordfrakt', 'a', () => false)
  expect([chat.getState().activeId, rowOf(chat, moved!) !== undefined]).toEqual([other, true])

  // One that is open goes along, without leading back to it from another section.
  await openConversation(moved!)
  const { openRequests } = chat.getState()
  const back = await moveConversation(moved!, 'solbakken', 'b', () => false)
  expect(chat.getState()).toMatchObject({ activeId: back, openRequests })
})

test.each([JONAS, MARTE])('%s goes on writing in a group that moves meanwhile', async member => {
  const [ingrid, chat] = await Promise.all([office.signIn(INGRID), office.signIn(member)])
  const ref = refOf(ingrid, 'group')
  await chat.getState().openConversation(ref)
  const answered = newest(chat)
  chat.getState().setReplyTo(answered)
  await eventually(() => expect(chat.getState().connected).toBe(true))
  chat.getState().saveDraft(ref, 'Halvferdig')
  await runMoveCommand(ingrid.getState().client, ref, 'fjordfrakt', 'a')
  const moved = makeRef('fjordfrakt', parseRef(ref).id)
  await eventually(() => expect(chat.getState().activeId).toBe(moved))
  expect(chat.getState()).toMatchObject({ replyTo: answered, error: null })
  expect(chat.getState().drafts.getState().texts[moved]).toBe('Halvferdig')
  expect(rowOf(chat, moved)).toBeDefined()
})

test('what was written in a group that isn\'t open goes along when it moves', async () => {
  const wire = createWire(office.workspace, JONAS)
  const notices = createNoticeStore()
  const [ingrid, jonas] = await Promise.all([office.signIn(INGRID), office.signIn(JONAS, { fetch: wire.fetch, notices })])
  const ref = refOf(ingrid, 'group')
  office.workspace.faults.add({ path: '/messages', method: 'POST', status: 403, times: 1 })
  await jonas.getState().sendTo(ref, 'Jeg kommer i kveld', 'a')
  wire.isDown = true
  jonas.getState().saveDraft(ref, 'Halvferdig')
  await runMoveCommand(ingrid.getState().client, ref, 'fjordfrakt', 'a')
  wire.isDown = false
  await jonas.getState().refreshConversations()
  const moved = makeRef('fjordfrakt', parseRef(ref).id)
  await eventually(() => expect(jonas.getState().pending).toMatchObject([{ conversationId: moved, failed: true }]))
  expect(jonas.getState().drafts.getState().texts[moved]).toBe('Halvferdig')
  // The same notice goes when the moved group is opened.
  expect(notices.getState().notices).toMatchObject([{ key: unsentPlace(moved), text: 'Fredagskake: En melding ble ikke sendt.' }])
})

test('what a move means is known before it', async () => {
  const chat = await office.signIn(INGRID)
  const ref = refOf(chat, 'group')
  expect(await fetchMovePreview(chat.getState().client, ref, 'fjordfrakt')).toMatchObject({ revokes_invite: false })
  const row = rowOf(chat, ref)!
  expect([canMoveConversation(true, row), canMoveConversation(false, row)]).toEqual([true, false])
  expect(canMoveConversation(true, { ...row, mode: 'secure' })).toBe(false)
  expect(canMoveConversation(true, rowOf(chat, directWith(chat, JONAS))!)).toBe(false)
})

test('messages are kept in a group of one\'s own, as a copy when they come from a company', async () => {
  const chat = await office.signIn(INGRID)
  const notices = createNoticeStore()
  const messageActions = createMessageActions(chat, { composer: createComposerStore(chat), notices })
  const { openSavedMessages, saveMessageToSaved } = createSavedMessages(chat, { messageActions })
  const direct = rowOf(chat, directWith(chat, JONAS))!
  await chat.getState().openConversation(direct.conversation_id)
  const original = newest(chat)
  const group = rowOf(chat, refOf(chat, 'group'))!
  const files = [{ index: 0, name: 'plan.pdf' }, { index: 1, name: 'kart.png' }]
  const [forwarded, copied] = await Promise.all([
    saveMessageToSaved(original, direct),
    saveMessageToSaved(message({ body: 'Husk **gjær**', attachments: files }), group),
  ])
  expect(forwarded).toBe(copied)
  await openSavedMessages()
  expect(chat.getState().activeId).toBe(forwarded)
  expect(bodies(chat).toSorted()).toEqual([
    original.body,
    `📌 Fra «${group.display_title}» · Jonas Berg\nHusk gjær\n(vedlegg ble ikke med: 📎 plan.pdf, 📎 kart.png)`,
  ].toSorted())

  expect(await saveMessageToSaved(original, { ...direct, mode: 'secure' })).toBeNull()
  expect(notices.getState().notices).toMatchObject([{ key: 'secure-export' }])
})
