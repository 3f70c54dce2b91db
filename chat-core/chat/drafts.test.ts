/*
 * Checks what becomes of a draft when one person writes on several devices. A table pins down the
 * verdicts of `settleDraft`; the tests after it run signed-in chats against a shared workspace and
 * compare the field, the list row, the server's draft and the local cache. Slow, refused and cut
 * requests produce the awkward orders, and closing a chat and opening another on the same cache
 * plays a restart.
 */
import { expect, test } from 'vitest'
import { getConversation, putDraft, sendMessage } from '../api/teamChat.ts'
import { makeRef, parseRef } from '../api/refs.ts'
import { createChatCache } from '../storage/chatCache.ts'
import type { ChatStore } from './chatStore.ts'
import { settleDraft } from './drafts.ts'
import { createMoving, runMoveCommand } from './moving.ts'
import { findRow } from './rows.ts'
import { createWire, directWith, INGRID, JONAS, memoryDatabase, sessionOf } from './testing/client.ts'
import { fastClock } from './testing/clock.ts'
import { eventually, withWorkspace } from './testing/office.ts'

const office = withWorkspace()
const PAGE = 'En halv side om budsjettet'

// In these rows 'follow' stands where the server has the field's text, or a longer version of a
// field nobody changed. 'save' stands where the server is still at the base, or the field begins
// with the server's text. 'keep' stands where either step would lose something: base PAGE, field
// '' and server 'Ok' is a 'keep', because the field was emptied here while the server got a new
// text.
test.each([
  // What was last stored or shown here, the field, the server.
  ['', '', PAGE, 'follow'],
  [PAGE, PAGE, `${PAGE} og mer`, 'follow'],
  [PAGE, PAGE, PAGE, 'follow'],
  [PAGE, `${PAGE} og mer`, `${PAGE} og mer`, 'follow'],
  [PAGE, PAGE, 'Ok', 'keep'],
  [PAGE, PAGE, '', 'keep'],
  [PAGE, `${PAGE} og mer`, PAGE, 'save'],
  [PAGE, 'Ny tekst', PAGE, 'save'],
  [PAGE, '', PAGE, 'save'],
  ['', 'Ok', '', 'save'],
  ['Om', `${PAGE} og mer`, PAGE, 'save'],
  ['', 'Ok', PAGE, 'keep'],
  [PAGE, `${PAGE} og mer`, `${PAGE} eller`, 'keep'],
  [PAGE, '', 'Ok', 'keep'],
])('base "%s", field "%s", server "%s": %s', (base, field, server, verdict) => {
  expect(settleDraft({ base, field, server })).toBe(verdict)
})

/**
 * A missing text reads as '' here, while `listed` gives undefined for a row without a draft. That
 * is why an emptied conversation is expected as `['', undefined]`.
 */
const field = (chat: ChatStore, ref: string) => chat.getState().drafts.getState().texts[ref as `${string}:${string}`] ?? ''
const listed = (chat: ChatStore, ref: string) => findRow(chat.getState().conversations, ref as `${string}:${string}`)?.draft?.text
/** Long enough for a save. */
const pause = () => new Promise(done => setTimeout(done, 100))

/** A PC with the conversation open, and a phone that writes over whatever stands on the server. */
async function setUp(cache = createChatCache(memoryDatabase())) {
  const wire = createWire(office.workspace, INGRID)
  // Each call signs in anew on the same cache, so a second one sees what the first left on the
  // device.
  const open = () => office.signIn(INGRID, { cache, clock: fastClock(20), fetch: wire.fetch })
  const pc = await open()
  const ref = directWith(pc, JONAS)
  const { client } = pc.getState()
  // The phone goes straight to the API, so the PC's store learns of its writes by a refresh or an
  // event. It holds on to the client and still works after `pc` has closed.
  const phone = {
    write: (text: string) => putDraft(client, ref, text),
    send: (body: string) => sendMessage(client, ref, { body, clientToken: `phone ${body}` }),
    reads: async () => (await getConversation(client, ref)).conversation?.draft?.text ?? '',
  }
  return { cache, open, pc, phone, ref, wire }
}

test('a long draft in the field outlives what the same person sends or writes elsewhere', async () => {
  const { cache, open, pc, phone, ref } = await setUp()
  const { openConversation, refreshConversations, saveDraft, closeConversation } = pc.getState()
  await openConversation(ref)
  saveDraft(ref, PAGE)
  await eventually(async () => expect(await phone.reads()).toBe(PAGE))
  // The server having the text doesn't mean the PC has heard so; the pause lets its save finish
  // before the phone interferes.
  await pause()

  // The server's draft is emptied and an unrelated message sent. 'Ok' is not what PAGE was going
  // to be, so PAGE must stay and go back into the cache as a text that exists here alone.
  await phone.write('')
  await phone.send('Ok')
  await eventually(async () => {
    await refreshConversations()
    expect(await cache.loadDrafts(sessionOf(INGRID))).toMatchObject([{ body: PAGE }])
  })
  await phone.write('Vi sees')
  await refreshConversations()
  expect(field(pc, ref)).toBe(PAGE)
  closeConversation()
  await openConversation(ref)
  await pause()
  // Both texts survive side by side: the field keeps PAGE, the server keeps 'Vi sees', and the PC
  // counts one draft of its own.
  expect([field(pc, ref), await phone.reads(), pc.getState().countOwnDrafts()]).toEqual([PAGE, 'Vi sees', 1])
  pc.getState().close()

  const restarted = await open()
  await restarted.getState().openConversation(ref)
  await pause()
  // After the restart the list row shows the local text as well, although the server's differs.
  expect([field(restarted, ref), listed(restarted, ref), await phone.reads()]).toEqual([PAGE, PAGE, 'Vi sees'])
  // Sent: the other one shows again.
  restarted.getState().saveDraft(ref, '')
  await restarted.getState().send(PAGE)
  restarted.getState().closeConversation()
  await restarted.getState().openConversation(ref)
  await eventually(() => expect([field(restarted, ref), listed(restarted, ref)]).toEqual(['Vi sees', 'Vi sees']))
  await eventually(async () => expect(await cache.loadDrafts(sessionOf(INGRID))).toEqual([]))
})

test('a few letters in an empty field delete nothing that another device holds', async () => {
  const { open, pc, phone, ref, wire } = await setUp()
  const { openConversation, refreshConversations, saveDraft } = pc.getState()
  await openConversation(ref)
  await pause()
  await phone.write(PAGE)
  await refreshConversations()
  expect(field(pc, ref)).toBe('')
  // Counting starts afresh, so the PUT of the phone doesn't weigh in the check for zero below.
  wire.calls.length = 0
  saveDraft(ref, 'Ok')
  // Left at once, and with a server that can't be asked.
  wire.refuse(parseRef(ref).id)
  pc.getState().closeConversation()
  await pause()
  expect(wire.count('PUT')).toBe(0)
  wire.refuse('nothing')
  await refreshConversations()
  await pause()
  // Once the server answers, this is base '', field 'Ok', server PAGE from the table: 'keep'. Each
  // side retains its own text.
  expect([field(pc, ref), listed(pc, ref), await phone.reads()]).toEqual(['Ok', 'Ok', PAGE])
  pc.getState().close()
  const restarted = await open()
  await pause()
  expect([field(restarted, ref), await phone.reads()]).toEqual(['Ok', PAGE])
  await restarted.getState().openConversation(ref)
  // Emptying the field removes the local 'Ok' and nothing else; PAGE was never this device's to
  // delete.
  restarted.getState().saveDraft(ref, '')
  await pause()
  expect([field(restarted, ref), await phone.reads()]).toEqual(['', PAGE])
})

test('a draft from elsewhere comes into no field in which somebody writes since its conversation opened', async () => {
  const { pc, phone, ref, wire } = await setUp()
  const { openConversation, saveDraft, send } = pc.getState()
  await phone.write(PAGE)
  // The answer to the opening is held back until `answer()` is called. Meanwhile 'Ok' is written,
  // sent and cleared, so the field is empty again but no longer untouched.
  const answer = await wire.hold(parseRef(ref).id, () => openConversation(ref))
  saveDraft(ref, 'Ok')
  const sent = send('Ok')
  saveDraft(ref, '')
  await answer()
  await sent
  await pause()
  // An empty field alone is no sign that PAGE may come in. It arrives with the next opening, when
  // nobody has written since.
  expect([field(pc, ref), await phone.reads()]).toEqual(['', PAGE])
  pc.getState().closeConversation()
  await openConversation(ref)
  expect(field(pc, ref)).toBe(PAGE)
})

// The news that a text was sent reaches the PC in three orders: the emptied draft before the
// message, the message with the draft still standing, or a message that was there before the
// conversation opened.
test.each(['row', 'message', 'opening'])('what is sent elsewhere leaves the field when the %s comes first', async first => {
  const { cache, pc, phone, ref } = await setUp()
  const { openConversation, refreshConversations, saveDraft } = pc.getState()
  // Here the draft on the server outlasts its own message, so opening first brings 'Jeg kommer'
  // into the field and it has to leave again.
  if (first === 'opening') {
    await phone.write('Jeg kommer')
    await phone.send('Jeg kommer klokken ti')
  }
  await openConversation(ref)
  await eventually(() => expect(pc.getState().connected).toBe(true))
  if (first !== 'opening') saveDraft(ref, 'Jeg kommer')
  await eventually(async () => expect([field(pc, ref), await phone.reads()]).toEqual(['Jeg kommer', 'Jeg kommer']))
  await pause()
  if (first !== 'message') {
    await phone.write('')
    await refreshConversations()
    // An emptied draft on the server is not enough to clear the field, for the phone may merely
    // have deleted it. The message settles it.
    expect(field(pc, ref)).toBe('Jeg kommer')
  }
  // The message begins with the field's text, 'Jeg kommer', and goes on with 'klokken ti'. That
  // counts as the draft having been sent, unlike 'Ok' against PAGE in the first test.
  if (first !== 'opening') await phone.send('Jeg kommer klokken ti')
  await eventually(() => expect([field(pc, ref), listed(pc, ref)]).toEqual(['', undefined]))
  await eventually(async () => expect(await phone.reads()).toBe(''))
  await eventually(async () => expect(await cache.loadDrafts(sessionOf(INGRID))).toEqual([]))
})

test('both texts outlive two devices that save at once, also when one save arrives long after the other', async () => {
  // Two devices of the same person, each with its own cache, so `ref` from one fits the other.
  const [late, early] = await Promise.all([1, 2].map(() => setUp()))
  const { ref } = late!
  // Holds up the first PUT by 300 ms, and `times: 1` spares the next. Waiting for the late
  // device's PUT before the early one saves makes sure the delay hits the right request.
  office.workspace.faults.add({ path: '/draft', method: 'PUT', delay: 300, times: 1 })
  late!.pc.getState().saveDraft(ref, 'Sent lagret')
  await eventually(() => expect(late!.wire.count('PUT')).toBe(1))
  early!.pc.getState().saveDraft(ref, 'Tidlig lagret')
  // The server gets 'Tidlig lagret' first and then has it replaced by the delayed 'Sent lagret'.
  // The early device must notice that its text was overwritten and keep it.
  await eventually(async () => expect(await late!.phone.reads()).toBe('Tidlig lagret'))
  await eventually(async () => expect(await late!.phone.reads()).toBe('Sent lagret'))
  for (const [{ open, pc }, text] of [[late!, 'Sent lagret'], [early!, 'Tidlig lagret']] as const) {
    pc.getState().close()
    const restarted = await open()
    await restarted.getState().openConversation(ref)
    await pause()
    expect(field(restarted, ref)).toBe(text)
  }
})

test('a text outlives what another device saves just after it, also when a list came during its own save', async () => {
  const { open, pc, phone, ref, wire } = await setUp()
  office.workspace.faults.add({ path: '/draft', method: 'PUT', delay: 300, times: 1 })
  pc.getState().saveDraft(ref, PAGE)
  await eventually(() => expect(wire.count('PUT')).toBe(1))
  // This list arrives while the save is still delayed, so it can't show PAGE yet. It must not
  // confuse the PC about what it has stored itself.
  await pc.getState().refreshConversations()
  await eventually(async () => expect(await phone.reads()).toBe(PAGE))
  await pause()
  // The short text replaces PAGE on the server. Had the PC dropped its copy for good after saving,
  // the restart would have nothing but 'Ok' to show.
  await phone.write('Ok')
  await pc.getState().refreshConversations()
  pc.getState().close()
  const restarted = await open()
  await restarted.getState().openConversation(ref)
  expect(field(restarted, ref)).toBe(PAGE)
})

test('what is sent while it is being saved is no draft afterwards, also when nobody hears of the save', async () => {
  const { pc, phone, ref, wire } = await setUp()
  const { openConversation, refreshConversations, saveDraft, send } = pc.getState()
  await openConversation(ref)
  // The save is slow and its answer is cut off, so the PC can't tell whether the server took it.
  office.workspace.faults.add({ path: '/draft', method: 'PUT', delay: 200, cut: true, times: 1 })
  saveDraft(ref, 'Jeg kommer')
  await eventually(() => expect(wire.count('PUT')).toBe(1))
  // Not awaited on purpose: sending and clearing have to overlap with the save that is under way.
  void send('Jeg kommer')
  saveDraft(ref, '')
  // It has no draft yet.
  await refreshConversations()
  // The refresh found no draft, yet the first PUT may still land after it. A second PUT is needed
  // to clear what that one leaves behind.
  await eventually(() => expect(wire.count('PUT')).toBe(2))
  await eventually(async () => expect(await phone.reads()).toBe(''))
})

test('a sent text is no draft again when a save that seemed lost arrives after all', async () => {
  const { pc, phone, ref, wire } = await setUp()
  const { saveDraft, send, openConversation } = pc.getState()
  await openConversation(ref)
  saveDraft(ref, 'Jeg')
  await eventually(async () => expect(await phone.reads()).toBe('Jeg'))
  // To the PC this save has failed, which doesn't prove that its text will never reach the server.
  office.workspace.faults.add({ path: '/draft', method: 'PUT', status: 503, times: 1 })
  saveDraft(ref, 'Jeg kommer')
  await eventually(() => expect(wire.count('PUT')).toBe(2))
  void send('Jeg kommer')
  saveDraft(ref, '')
  await eventually(async () => expect(await phone.reads()).toBe(''))
  // Plays the lost save arriving late, with the very text that was sent. It has to be recognised
  // and cleared once more.
  await phone.write('Jeg kommer')
  await eventually(async () => expect(await phone.reads()).toBe(''))
})

test('a save that is slower than sending leaves no draft, also when another device has written meanwhile', async () => {
  const { pc, phone, ref, wire } = await setUp()
  const { openConversation, refreshConversations, saveDraft, send } = pc.getState()
  await openConversation(ref)
  office.workspace.faults.add({ path: '/draft', method: 'PUT', delay: 400, times: 1 })
  saveDraft(ref, 'Jeg kommer')
  await eventually(() => expect(wire.count('PUT')).toBe(1))
  void send('Jeg kommer')
  saveDraft(ref, '')
  // This lands while the first PUT is held for 400 ms. The server goes from 'Vi sees' to the late
  // 'Jeg kommer', which has been sent already, and must end at ''.
  await phone.write('Vi sees')
  await refreshConversations()
  await eventually(async () => expect(await phone.reads()).toBe(''))
})

test('what was begun while another message left, and is sent elsewhere, leaves the field', async () => {
  const { pc, phone, ref } = await setUp()
  const { openConversation, refreshConversations, saveDraft, send } = pc.getState()
  await openConversation(ref)
  const sent = send('Hei')
  // Written while 'Hei' is on its way. The end of that sending must neither clear this text nor
  // keep it from being saved.
  saveDraft(ref, 'Jeg kommer')
  await sent
  await refreshConversations()
  await eventually(async () => expect(await phone.reads()).toBe('Jeg kommer'))
  await pause()
  // The same text now leaves from the phone, so the field has to let go of it even though it was
  // begun during another sending.
  await phone.send('Jeg kommer')
  await refreshConversations()
  await eventually(() => expect(field(pc, ref)).toBe(''))
})

test('a server whose rows say nothing of drafts gets them all the same', async () => {
  const { cache, pc, phone, ref, wire } = await setUp()
  const silent = await office.signIn(INGRID, {
    cache,
    clock: fastClock(20),
    async fetch(url, init) {
      // Takes `draft` out of answers whose path ends with this conversation's id; other answers
      // pass unchanged. The chat then can't read from them what the server holds.
      const answer = await wire.fetch(url, init)
      if (!new URL(url).pathname.endsWith(parseRef(ref).id)) return answer
      const { conversation: { draft: _, ...conversation } } = await answer.json() as { conversation: { draft: unknown } }
      return Response.json({ conversation })
    },
  })
  // Closed so that the saves seen below come from the silent chat.
  pc.getState().close()
  // The second text continues the first, the third replaces it. Neither may get stuck for want of
  // knowing the server's draft, and after each save no draft counts as this device's own.
  for (const text of ['Hei', 'Hei du', 'Hallo']) {
    silent.getState().saveDraft(ref, text)
    await eventually(async () => expect(await phone.reads()).toBe(text))
    await eventually(() => expect(silent.getState().countOwnDrafts()).toBe(0))
  }
})

test('what the server has lies here no longer, also when timers end a moment early', async () => {
  const cache = createChatCache(memoryDatabase())
  const clock = fastClock()
  // Timers fire after 90 percent of the time asked for, 900 ms instead of 1000. Code that compares
  // the clock with its deadline when a timer fires may find that it isn't due yet, and must still
  // finish.
  const early = { ...clock, setTimeout: (run: () => void, ms: number) => clock.setTimeout(run, ms * 0.9) }
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { cache, clock: early, fetch: wire.fetch })
  chat.getState().saveDraft(directWith(chat, JONAS), 'Hei')
  await eventually(() => expect(wire.count('PUT')).toBe(1))
  // Once saved, the text needs no local copy, so the cache has to end up empty.
  await eventually(async () => expect(await cache.loadDrafts(sessionOf(INGRID))).toEqual([]))
})

test('the same word twice is two messages', async () => {
  const { pc, phone, ref } = await setUp()
  const { openConversation, refreshConversations, saveDraft, send } = pc.getState()
  await openConversation(ref)
  saveDraft(ref, 'Ja')
  await eventually(async () => expect(await phone.reads()).toBe('Ja'))
  await pause()
  const sent = send('Ja')
  // Clearing and writing 'Ja' again before the first is sent makes a new draft with the same
  // words. Comparing texts alone would take it for the one that left.
  saveDraft(ref, '')
  saveDraft(ref, 'Ja')
  await sent
  // Several rounds, since a wrong clearing might come with a later refresh and not with the first.
  for (const _answer of [1, 2, 3]) {
    await refreshConversations()
    await pause()
  }
  expect([field(pc, ref), await phone.reads()]).toEqual(['Ja', 'Ja'])
})

test('who was offline for a while saves by themselves, and writes over nobody', async () => {
  const { pc, phone, ref, wire } = await setUp()
  const { openConversation, refreshConversations, saveDraft } = pc.getState()
  await openConversation(ref)
  // The save fails while the connection is down. Nothing calls `saveDraft` again before the check,
  // so the refresh has to be enough to get the text stored.
  wire.isDown = true
  saveDraft(ref, 'Skrevet på toget')
  await pause()
  wire.isDown = false
  await refreshConversations()
  await eventually(async () => expect(await phone.reads()).toBe('Skrevet på toget'))

  // The server has it, and nobody here knows.
  office.workspace.faults.add({ path: '/draft', cut: true, times: 1 })
  saveDraft(ref, 'Skrevet på toget og bussen')
  await pause()
  // The server holds the text about the bus, while the last one confirmed here is the shorter one.
  // Judged by those alone, the new text would meet a stranger's draft and be held back; the PC has
  // to recognise its own unconfirmed save and write over it.
  saveDraft(ref, 'Skrevet på båten')
  await eventually(async () => expect(await phone.reads()).toBe('Skrevet på båten'))
})

test.each(['here', 'elsewhere'])('both drafts go along when their group is moved %s', async where => {
  const { cache, pc } = await setUp()
  const ref = pc.getState().conversations.find(row => row.kind === 'group')!.conversation_id
  const { client, openConversation, refreshConversations, saveDraft, closeConversation } = pc.getState()
  await openConversation(ref)
  await pause()
  // Puts PAGE on the server behind the PC's back, so that 'Ok' in the field becomes a second draft
  // beside it.
  await putDraft(client, ref, PAGE)
  saveDraft(ref, 'Ok')
  await pause()
  closeConversation()
  // A move keeps the id and changes the company, so the ref changes and whatever is filed under
  // the old one has to follow.
  const moved = makeRef('fjordfrakt', parseRef(ref).id)
  if (where === 'here') {
    const { moveConversation } = createMoving(pc, { cache, hasUploads: () => false })
    expect(await moveConversation(ref, 'fjordfrakt', 'a', () => false)).toBe(moved)
  } else {
    // Runs the command past the PC's store, which finds out about the move from the refresh.
    await runMoveCommand(client, ref, 'fjordfrakt', 'a')
    await refreshConversations()
  }
  await eventually(() => expect(field(pc, moved)).toBe('Ok'))
  await pause()
  expect((await getConversation(client, moved)).conversation?.draft?.text).toBe(PAGE)
  // The local draft is stored under the new ref and no longer under the old one, while PAGE stays
  // the server's.
  expect(await cache.loadDrafts(sessionOf(INGRID))).toMatchObject([{ conversationId: moved, body: 'Ok' }])
})

test('what was written in a group that somebody has moved joins what was begun at its new place', async () => {
  const { open, pc, wire } = await setUp()
  const ref = pc.getState().conversations.find(row => row.kind === 'group')!.conversation_id
  const moved = makeRef('fjordfrakt', parseRef(ref).id)
  await pc.getState().openConversation(ref)
  await pause()
  await runMoveCommand(pc.getState().client, ref, 'fjordfrakt', 'a')
  // With the connection down, PAGE can't be saved and stays here under the old ref, although the
  // group has already moved.
  wire.isDown = true
  pc.getState().saveDraft(ref, PAGE)
  await pause()
  pc.getState().saveDraft(moved, 'Ok')
  wire.isDown = false
  await pc.getState().refreshConversations()
  // Neither text may win over the other: the older place comes first, then a line break, then what
  // was begun at the new one.
  await eventually(() => expect(field(pc, moved)).toBe(`${PAGE}\nOk`))
  pc.getState().close()
  const restarted = await open()
  await eventually(() => expect(field(restarted, moved)).toBe(`${PAGE}\nOk`))
})

test('what has been sent at the new place of a moved group does not come along once more', async () => {
  const { pc } = await setUp()
  const ref = pc.getState().conversations.find(row => row.kind === 'group')!.conversation_id
  const moved = makeRef('fjordfrakt', parseRef(ref).id)
  const { client, openConversation, refreshConversations, saveDraft, send } = pc.getState()
  const stored = async (place: typeof ref) => (await getConversation(client, place)).conversation?.draft?.text
  saveDraft(ref, 'Jeg kommer')
  await eventually(async () => expect(await stored(ref)).toBe('Jeg kommer'))
  await runMoveCommand(client, ref, 'fjordfrakt', 'a')
  await openConversation(moved)
  // The draft stored before the move is shown at the new place, so the device now knows the same
  // text under two refs.
  expect(field(pc, moved)).toBe('Jeg kommer')
  const sent = send('Jeg kommer')
  saveDraft(moved, '')
  await sent
  // Gives the text left under the old ref two chances to come back after it was sent. The field
  // must stay empty and the server without a draft.
  for (const _answer of [1, 2]) {
    await refreshConversations()
    await pause()
  }
  await eventually(async () => expect([field(pc, moved), await stored(moved)]).toEqual(['', undefined]))
})
