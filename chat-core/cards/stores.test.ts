/*
 * Tests the stores behind card buttons, link cards and notices together with a chat that is signed
 * in to a test workspace. A test usually opens a chat, creates a store over it, acts, and then
 * compares what stands on the card with what was told as a notice. Held calls and added faults
 * decide when an answer comes and whether it fails, so that accounts and conversations can change
 * in between. Most link card tests use the same approval, `PARCEL`, and all stores report to one
 * notice store.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { ZeltoHttpError } from '../api/client.ts'
import { createWire, directWith, INGRID, JONAS, memoryDatabase, sessionOf } from '../chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { createChatCache, halfWrittenKey } from '../storage/chatCache.ts'
import { sanitizeCard } from './card.ts'
import { createLinkCards, editedReply } from './linkCards.ts'
import { actionErrorText, createPostActions, messageScope, runKey } from './postActions.ts'
import type { PostAction } from './actions.ts'

const office = withWorkspace()
const TARIQ = 'tariq.hussain@fjordfrakt.example'
const SOFIE = 'sofie.brekke@fjordfrakt.example'
const PARCEL = ['fjordfrakt', 'pakke-48210'] as const

const notices = createNoticeStore()
const told = () => notices.getState().notices.map(({ text }) => text)
// The notice store outlives a test. Without this, a failure told in one test would still be there
// when the next expects an exact list.
beforeEach(() => notices.getState().clear())

/**
 * Signs Ingrid in and takes the card from the last message of the conversation. Its first two post
 * buttons become accept and reject, so the order of the buttons on the card matters. `keyOf`
 * builds the same key from conversation, message and action under which a test submits and then
 * looks up the run.
 */
async function openCafe() {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const ref = chat.getState().conversations.find(row => row.title === 'Kafé Måken')!.conversation_id
  await chat.getState().openConversation(ref)
  const message = chat.getState().thread!.messages.at(-1)!
  const card = sanitizeCard(message.card, chat.getState().session!.baseUrl)!
  const [accept, reject] = card.blocks.flatMap(block => (block.type === 'actions' ? block.items : []))
    .filter((action): action is PostAction => action.kind === 'post')
  const keyOf = (action: PostAction) => runKey(messageScope(ref, message.message_seq), action)
  return { chat, ref, wire, actions: createPostActions(chat, { notices }), accept: accept!, reject: reject!, keyOf }
}

test('a button calls once, however often it is pressed, and its conversation forgets it', async () => {
  const { chat, ref, actions, accept, reject, keyOf } = await openCafe()
  const key = keyOf(accept)
  const { submit } = actions.getState()
  // Another company is chosen meanwhile: the call is about the card's own.
  await chat.getState().selectCompany('fjordfrakt')
  // Both presses start before either is awaited, so the second one meets a call that is still
  // under way. The run has to be busy at once, before any answer.
  const presses = [submit(key, accept, { company: 'solbakken' }), submit(key, accept, { company: 'solbakken' })]
  expect(actions.getState().runs[key]).toEqual({ phase: 'busy' })
  await Promise.all(presses)
  // A press after the call is done must leave the receipt as it is. The chat message may arrive
  // later than the answer, which is why it is waited for.
  await submit(key, accept, { company: 'solbakken' })
  expect(actions.getState().runs[key]).toEqual({ phase: 'done', receipt: 'Forslaget er godkjent' })
  await eventually(() =>
    expect(chat.getState().thread!.messages.filter(({ body }) => body.startsWith('Godkjent'))).toHaveLength(1))

  // The proposal is already accepted, so rejecting it is refused as a conflict, and the error
  // names who decided.
  await submit(keyOf(reject), reject, { company: 'solbakken', reason: 'For dyrt' })
  expect(actions.getState().runs[keyOf(reject)]).toEqual({
    phase: 'failed', error: 'Ingrid Aune har allerede godkjent dette.', isConflict: true,
  })
  // The same refusal is no conflict for an action without `onConflict`: the flag depends on the
  // action as well as on the answer.
  await submit(keyOf(reject), { ...reject, onConflict: undefined }, { company: 'solbakken' })
  expect(actions.getState().runs[keyOf(reject)]).toMatchObject({ isConflict: false })

  // Finished runs go when the conversation is closed. A run that is still busy stays, as the test
  // after the next shows.
  chat.getState().closeConversation()
  await chat.getState().openConversation(ref)
  expect(actions.getState().runs).toEqual({})
})

// A text in `detail` wins over the status and is trimmed. A `detail` of 7 is no text, so the
// sentence for 404 is used. Status 0 asks the person to look first, since the action may have been
// done although no answer came. A blank message falls back on the general sentence.
test.each([
  [new ZeltoHttpError(403, 'Forbidden', { detail: ' Bare ledere. ', error: 'x' }), 'Bare ledere.'],
  [new ZeltoHttpError(403, 'Forbidden'), 'Du har ikke tilgang til å gjøre dette.'],
  [new ZeltoHttpError(404, 'Not Found', { detail: 7 }), 'Fant ikke det handlingen peker på.'],
  [new ZeltoHttpError(0, 'network error'), 'Fikk ikke svar. Se om det er gjort før du prøver igjen.'],
  [new Error(' '), 'Handlingen feilet. Prøv igjen.'],
])('%s is told as "%s"', (error, text) => expect(actionErrorText(error)).toBe(text))

test('a call goes on while its conversation is closed', async () => {
  const { chat, ref, wire, actions, accept, keyOf } = await openCafe()
  // The call stays held until `answer()` is called, so the conversation is closed and opened again
  // while the run is busy.
  const answer = await wire.hold('/decide', () => actions.getState().submit(keyOf(accept), accept, { company: 'solbakken' }))
  chat.getState().closeConversation()
  await chat.getState().openConversation(ref)
  expect(actions.getState().runs[keyOf(accept)]).toEqual({ phase: 'busy' })
  await answer()
  expect(actions.getState().runs[keyOf(accept)]).toMatchObject({ phase: 'done' })
})

test('whoever has left a card reads what failed there, and about whom', async () => {
  const { chat, actions, accept, keyOf } = await openCafe()
  const key = keyOf(accept)
  // Each fault is spent on one call, so it has to be added again before every submit that should
  // fail.
  const fail = (path: string) => office.workspace.faults.add({ path, method: 'POST', status: 403, body: {}, times: 1 })
  // While somebody watches the key, a failure stands only in its run. After `leave()` the same
  // failure is told as a notice as well.
  const leave = notices.getState().watch(key)
  fail('/decide')
  await actions.getState().submit(key, accept, { about: 'Kafé Måken' })
  expect([actions.getState().runs[key]?.phase, told()]).toEqual(['failed', []])
  leave()
  fail('/decide')
  // The conversation closes after the call has begun and before it fails. The notice therefore has
  // to say by itself what it is about, from `about` and the button's title.
  const submitting = actions.getState().submit(key, accept, { about: 'Kafé Måken' })
  chat.getState().closeConversation()
  await submitting
  expect(told()).toEqual([`Kafé Måken, «${accept.title}»: Du har ikke tilgang til å gjøre dette.`])
  // What is done now didn't fail.
  await actions.getState().submit(key, accept, { about: 'Kafé Måken' })
  // Success under the same key takes back the notice of the earlier failure.
  expect(told()).toEqual([])

  // One that was sent, though its answer was lost, is no failure.
  const { decide, loadApproval } = createLinkCards(chat, { notices }).getState()
  await loadApproval(...PARCEL)
  fail('/approve')
  await decide(...PARCEL, { kind: 'approve' })
  expect(told()).toEqual([expect.stringMatching(/^Forsendelsessak 48210 — .+: Gikk ikke/)])
  office.workspace.faults.add({ path: '/approve', cut: true, times: 1 })
  // The refusal above left a notice, and this second attempt must remove it even though its own
  // answer is cut off.
  await decide(...PARCEL, { kind: 'approve' })
  expect(told()).toEqual([])
})

test('a reply that may not be sent stays as it was written', async () => {
  const chat = await office.signIn(SOFIE)
  const cards = createLinkCards(chat, { notices })
  const card = () => cards.getState().approvals[PARCEL.join(':')]!
  const reply = () => editedReply(cards.getState(), ...PARCEL)
  const { decide, editReply, loadApproval } = cards.getState()
  await loadApproval(...PARCEL)
  // Sofie may write a reply but not approve it. The refusal must leave both her text and the
  // pending approval as they were.
  editReply(...PARCEL, 'Hei! Vi kommer i dag.')
  await decide(...PARCEL, { kind: 'edit' })
  expect(reply()).toBe('Hei! Vi kommer i dag.')
  expect(card()).toMatchObject({
    actionError: 'Bare en leder kan godkjenne. Spør Ingrid eller en administrator.',
    approval: { status: 'pending' },
  })
  // Moving to another conversation doesn't remove the text while the approval is still undecided.
  await chat.getState().openConversation(chat.getState().conversations[0]!.conversation_id)
  expect(reply()).toBe('Hei! Vi kommer i dag.')

  // Another account opens before the server has refused it.
  const deciding = decide(...PARCEL, { kind: 'edit' })
  const session = chat.getState().session!
  // The account changes while the decision is under way. The late refusal must not put an approval
  // into the lists of the account that is open now.
  await chat.getState().adoptSession({ ...session, me: INGRID })
  await deciding
  expect(cards.getState().approvals).toEqual({})
  expect(reply()).toBeUndefined()
  await chat.getState().adoptSession(session)
  await loadApproval(...PARCEL)
  // Back in the first account the text is there again, but the earlier refusal is not: the card
  // holds nothing but the freshly loaded approval.
  expect(card()).toEqual({ approval: expect.objectContaining({ status: 'pending' }) })
  expect(reply()).toBe('Hei! Vi kommer i dag.')
})

test('a reply that somebody is changing is there after a restart, for them alone, until the card is decided', async () => {
  const database = memoryDatabase()
  const wire = createWire(office.workspace, INGRID)
  // Each start makes a new cache, chat and card store over the same database, which is what a
  // restart amounts to. `kept` reads what is stored for Ingrid, whichever account is open.
  async function start() {
    const cache = createChatCache(database)
    const chat = await office.signIn(INGRID, { cache, fetch: wire.fetch })
    const cards = createLinkCards(chat, { cache, notices })
    const reply = (id: string) => editedReply(cards.getState(), 'fjordfrakt', id)
    const kept = async () => JSON.stringify(await cache.chatCacheFor(sessionOf(INGRID))!.get(halfWrittenKey('replies')))
    return { cards, chat, kept, reply }
  }
  const first = await start()
  const { conversations, openConversation } = first.chat.getState()
  // What is written while a secure conversation is open must not reach the database.
  await openConversation(conversations.find(row => row.mode === 'secure')!.conversation_id)
  first.cards.getState().editReply('fjordfrakt', 'pakke-48211', 'Hemmelig')
  // The secret text is continued in an ordinary conversation and must still stay out, because it
  // was begun in the secure one. The parcel's reply is first written here and may be kept.
  await openConversation(directWith(first.chat, JONAS))
  first.cards.getState().editReply('fjordfrakt', 'pakke-48211', 'Hemmelig og mer')
  first.cards.getState().editReply(...PARCEL, 'Hei! Vi kommer i dag.')
  // Waiting for the ordinary reply comes first. Otherwise the secret could be missing merely
  // because nothing had been stored yet.
  await eventually(async () => expect(await first.kept()).toContain('Vi kommer i dag.'))
  expect(await first.kept()).not.toContain('Hemmelig')
  // The secret text is only kept from storage; in memory it is still whole.
  expect(first.reply('pakke-48211')).toBe('Hemmelig og mer')
  first.chat.getState().close()

  const { cards, chat, kept, reply } = await start()
  await eventually(() => expect(reply('pakke-48210')).toBe('Hei! Vi kommer i dag.'))
  await cards.getState().loadApproval(...PARCEL)
  // Another account opens before the answer is here.
  const answer = await wire.hold('/approve', () => cards.getState().decide(...PARCEL, { kind: 'edit' }))
  // Jonas must not see Ingrid's text. When her approval is answered, it must still be removed from
  // her storage, although his account is the open one.
  await chat.getState().adoptSession(sessionOf(JONAS))
  expect(reply('pakke-48210')).toBeUndefined()
  await answer()
  await eventually(async () => expect(await kept()).toBe('null'))
  // Back with Ingrid, the decided reply must not return from memory either.
  await chat.getState().switchAccount(0)
  expect(reply('pakke-48210')).toBeUndefined()

  cards.getState().editReply('fjordfrakt', 'pakke-48211', 'Hei igjen!')
  // Signing out forgets a half-written reply for good: the same person signing in again doesn't
  // find it.
  await chat.getState().signOut()
  await chat.getState().adoptSession(sessionOf(INGRID))
  expect(reply('pakke-48211')).toBeUndefined()
})

test('a customer gets only a reply that somebody has read', async () => {
  const chat = await office.signIn(INGRID)
  const cards = createLinkCards(chat, { notices })
  const { decide, editReply, loadApproval } = cards.getState()
  const card = () => cards.getState().approvals[PARCEL.join(':')]!
  const { db } = office.workspace.core
  // Changes the draft in the database behind the card's back, as if it had been rewritten after
  // the card was loaded.
  const write = (reply_text: string) => db.run(`UPDATE approvals SET payload = ? WHERE id = ?`, JSON.stringify({ reply_text }), PARCEL[1])
  const decided = () => db.get<{ status: string; reply_text: string | null }>('SELECT * FROM approvals WHERE id = ?', PARCEL[1])!
  let late = 0
  // The real `now` is taken before the spy is set. Were it looked up inside the mock, the mock
  // would call itself without end.
  const { now } = Date
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now() + late)
  // A refusal shows the latest draft and the reason on the card, ends the sending state and leaves
  // the approval pending in the database.
  const isRefused = (draft: string, word: string) => {
    expect(card()).toMatchObject({ actionError: expect.stringContaining(word), approval: { command_payload: { reply_text: draft } }, isSending: false })
    expect(decided().status).toBe('pending')
  }

  write('Kl. 9')
  await loadApproval(...PARCEL)
  write('Kl. 14')
  // The card was loaded with 'Kl. 9', but the draft is 'Kl. 14' by now. Deciding reads it again,
  // finds the difference and shows the new words instead of sending them.
  await decide(...PARCEL, { kind: 'approve' })
  isRefused('Kl. 14', 'er endret')
  // The second half of a double click has read nothing.
  await decide(...PARCEL, { kind: 'approve' })
  isRefused('Kl. 14', 'er endret')
  // Moves the clock on by 1500 ms, so that the next press no longer counts as part of a double
  // click.
  late += 1500

  office.workspace.faults.add({ path: '/api/cs/approvals/', method: 'GET', status: 503, times: 1 })
  // The draft can't be read again, so it isn't known whether it still says what the person saw,
  // and nothing is sent.
  await decide(...PARCEL, { kind: 'approve' })
  isRefused('Kl. 14', 'Fikk ikke lest')

  // A field in which nobody has changed a word follows.
  editReply(...PARCEL, 'Kl. 14')
  // The field holds exactly the draft 'Kl. 14', so nothing in it is the person's own. It moves
  // along to 'Kl. 15', which then has to be read before it can go out.
  write('Kl. 15')
  await decide(...PARCEL, { kind: 'edit' })
  isRefused('Kl. 15', 'er endret')
  expect(editedReply(cards.getState(), ...PARCEL)).toBe('Kl. 15')
  late += 1500
  await decide(...PARCEL, { kind: 'edit' })
  expect(card()).toMatchObject({ actionError: undefined, approval: { status: 'executed' } })
  // The row has no reply text of its own, because the field held the draft unchanged although the
  // decision was an edit.
  expect(decided()).toMatchObject({ status: 'executed', reply_text: null })
  clock.mockRestore()
})

test('whoever signs out while the draft is read again sends nothing', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const { decide, loadApproval } = createLinkCards(chat, { notices }).getState()
  await loadApproval(...PARCEL)
  // What is held is the reading of the draft that comes before the approval. The sign-out falls
  // between the two, so the approval must never be sent.
  const answer = await wire.hold(PARCEL[1], () => decide(...PARCEL, { kind: 'approve' }))
  await chat.getState().signOut()
  await answer()
  expect(wire.count('/approve')).toBe(0)
})

test('an approved reply that wasn\'t sent is told, and its words stay', async () => {
  const chat = await office.signIn(INGRID)
  const cards = createLinkCards(chat, { notices })
  const { decide, editReply, loadApproval } = cards.getState()
  await loadApproval(...PARCEL)
  editReply(...PARCEL, 'Hei! Vi kommer i dag.')
  const failed = { approval_request: { status: 'failed', decided_by: INGRID } }
  // One reading of the approval now says that Ingrid has decided it and that sending failed. The
  // notice must tell both, and her words must stay so that they aren't lost.
  office.workspace.faults.add({ path: '/api/cs/approvals/', method: 'GET', status: 200, body: failed, times: 1 })
  await decide(...PARCEL, { kind: 'edit' })
  expect(told()).toEqual([expect.stringMatching(/^Forsendelsessak 48210 — .+: Godkjent, men sending feilet$/)])
  expect(editedReply(cards.getState(), ...PARCEL)).toBe('Hei! Vi kommer i dag.')
})

test('an edited reply whose answer got lost counts as sent only when it is the one that went out', async () => {
  // The same person is signed in twice, with a card store for each.
  const [chat, phone] = await Promise.all([INGRID, INGRID].map(email => office.signIn(email)))
  const cards = createLinkCards(chat!, { notices })
  const { decide, editReply, loadApproval } = cards.getState()
  await loadApproval(...PARCEL)
  editReply(...PARCEL, 'Hei! Vi kommer i dag.')
  const onPhone = createLinkCards(phone!, { notices }).getState()
  await onPhone.loadApproval(...PARCEL)
  // The phone approves the draft as it stood. The approval is then decided by the same person but
  // with other words, so the edited reply must not pass as the one that went out.
  await onPhone.decide(...PARCEL, { kind: 'approve' })
  office.workspace.faults.add({ path: '/approve', status: 503, times: 1 })
  await decide(...PARCEL, { kind: 'edit' })
  expect(editedReply(cards.getState(), ...PARCEL)).toBe('Hei! Vi kommer i dag.')
  expect(told()).toEqual([expect.stringContaining('Du har allerede avgjort denne.')])
})

test('whoever has looked into another account reads that an approved reply wasn\'t sent', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const { decide, loadApproval } = createLinkCards(chat, { notices }).getState()
  await loadApproval(...PARCEL)
  const answer = await wire.hold('/approve', () => decide(...PARCEL, { kind: 'approve' }))
  const failed = { approval_request: { status: 'failed', decided_by: INGRID } }
  // Added only when the approval is already held, so that the fault meets the reading after it and
  // not the one before.
  office.workspace.faults.add({ path: '/api/cs/approvals/', method: 'GET', status: 200, body: failed, times: 1 })
  // Ingrid's account is left and opened again before the answer comes. She is still signed in, so
  // the failure has to be told.
  await chat.getState().adoptSession(sessionOf(JONAS))
  await chat.getState().switchAccount(0)
  await answer()
  expect(told()).toEqual([expect.stringContaining('sending feilet')])
})

test.each([
  ['a colleague', TARIQ],
  ['their own phone', INGRID],
])('what somebody was writing can be copied after %s sent another reply, until they leave', async (_, decider) => {
  const [chat, other] = await Promise.all([INGRID, decider].map(email => office.signIn(email)))
  const [mine, theirs] = [createLinkCards(chat!, { notices }), createLinkCards(other!, { notices }).getState()]
  const { editReply, loadApproval, refreshApproval } = mine.getState()
  const reply = () => editedReply(mine.getState(), ...PARCEL)
  const [here, there] = chat!.getState().conversations.map(row => row.conversation_id)
  await chat!.getState().openConversation(here!)
  // Both load the approval while it is pending, so the first store doesn't know of the other's
  // decision until it loads again.
  await Promise.all([loadApproval(...PARCEL), theirs.loadApproval(...PARCEL)])
  editReply(...PARCEL, 'Hei! Vi kommer')
  await theirs.decide(...PARCEL, { kind: 'approve' })
  // Now the card knows that another reply went out, yet the text stays so that it can be copied.
  await loadApproval(...PARCEL)
  expect(reply()).toBe('Hei! Vi kommer')
  // Nobody has seen yet that it is in vain.
  await chat!.getState().openConversation(there!)
  expect(reply()).toBe('Hei! Vi kommer')
  // After this refresh, leaving the conversation removes the text; the move just before it did
  // not.
  await refreshApproval(...PARCEL)
  chat!.getState().closeConversation()
  expect(reply()).toBeUndefined()
})

test('whoever decides second is told so, and what is known stays when the network fails', async () => {
  const [ingrid, tariq] = await Promise.all([INGRID, TARIQ].map(email => office.signIn(email)))
  const [slow, fast] = [createLinkCards(ingrid!, { notices }), createLinkCards(tariq!, { notices })]
  // Both cards must be loaded before either person decides. Otherwise the second would see the
  // outcome at once and have nothing to collide with.
  await Promise.all([slow, fast].map(cards => cards.getState().loadApproval(...PARCEL)))
  await fast!.getState().decide(...PARCEL, { kind: 'approve' })
  slow!.getState().editReply(...PARCEL, 'Hei! Vi kommer i dag.')
  await slow!.getState().decide(...PARCEL, { kind: 'edit' })
  const card = () => slow!.getState().approvals[PARCEL.join(':')]!
  // The refused decision also brings the real outcome onto the card, with the name of the one who
  // decided.
  expect(card()).toMatchObject({
    actionError: 'Noen andre har allerede avgjort denne.',
    approval: { status: 'executed', decided_by: TARIQ },
    isSending: false,
  })

  // This fault has no `times` and lasts until it is cleared. An approval that is already known
  // stays on the card, without a load error.
  office.workspace.faults.add({ path: '/api/cs/', status: 503 })
  await slow!.getState().loadApproval(...PARCEL)
  expect(card()).toMatchObject({ approval: { status: 'executed' }, loadError: undefined })
  office.workspace.faults.clear()
  // The company is part of the key, so the same id under another company is a card of its own.
  // Nothing was known there, so only the error is kept.
  await slow!.getState().loadApproval('solbakken', 'pakke-48210')
  expect(slow!.getState().approvals['solbakken:pakke-48210']).toEqual({ loadError: 'Godkjenningen finnes ikke lenger.' })
})

test('a payment and an order are shown, or why not', async () => {
  const chat = await office.signIn('hanne.dahl@solbakken.example')
  const cards = createLinkCards(chat, { notices })
  const { loadOrderStatus, loadPayment } = cards.getState()
  const base = chat.getState().session!.baseUrl
  // One payment id is asked for under three companies, and the key keeps the answers apart: one is
  // shown, one is denied, and the empty company gets the general error.
  await Promise.all([
    loadPayment('solbakken', 'mel-mai'),
    loadPayment('fjordfrakt', 'mel-mai'),
    loadPayment('', 'mel-mai'),
    loadOrderStatus(`${base}/zelto-ordrer?doc=10482&client=fjordfrakt`),
  ])
  expect(cards.getState().payments).toMatchObject({
    'solbakken:mel-mai': { payment: { to_name: 'Mølla på Toten', amount: 14_375, status: 'PDNG' } },
    'fjordfrakt:mel-mai': { loadError: 'Du har ikke tilgang til denne betalingen.' },
    ':mel-mai': { loadError: 'Kunne ikke hente betalingen.' },
  })
  expect(Object.values(cards.getState().orders)).toMatchObject([{ loadError: 'Kunne ikke hente status. Prøv igjen.' }])
  // Opening another account must empty the payments, since they belong to the one before.
  await chat.getState().adoptSession({ ...chat.getState().session!, me: SOFIE })
  expect(cards.getState().payments).toEqual({})
})
