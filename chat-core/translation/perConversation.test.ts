/*
 * Runs the translation store and the assistant's settings store on a signed-in chat store, with
 * failures injected by path. The choices for a conversation live in its row in the chat state, so
 * the tests read them back from there, while translations on demand and dismissed suggestions are
 * read from the stores. A choice shows at once and is undone if the server refuses it. The later
 * tests therefore overlap calls, and check that neither an undone choice nor an old row wipes out
 * another choice.
 */
import { expect, test } from 'vitest'
import { parseRef } from '../api/refs.ts'
import type { ConversationRef, Message } from '../api/types.ts'
import {
  createNuvraSettingsStore,
  lastMessageNotMine,
  settingsOf as nuvraSettingsOf,
  shouldAutoSuggest,
} from '../assistant/nuvraSettings.ts'
import { findRow } from '../chat/rows.ts'
import type { ChatStore } from '../chat/state.ts'
import { createWire, directWith, INGRID, JONAS } from '../chat/testing/client.ts'
import { withWorkspace } from '../chat/testing/office.ts'
import { createTranslationStore, settingsOf, translationOf } from './translations.ts'

const office = withWorkspace()
const rowOf = (chat: ChatStore, ref: ConversationRef) => findRow(chat.getState().conversations, ref)
/**
 * Joins both halves of one row, so that a single comparison also catches a change to a setting
 * that the call had no business with.
 */
const choicesOf = (chat: ChatStore, ref: ConversationRef) =>
  ({ ...nuvraSettingsOf(rowOf(chat, ref)), ...settingsOf(rowOf(chat, ref)) })

test('messages are read in the chosen language, one by one or all of them', async () => {
  const chat = await office.signIn(INGRID)
  const ref = directWith(chat, JONAS)
  office.write(JONAS, ref, 'God morgen')
  await chat.getState().openConversation(ref)
  // Has to be a function: reading the thread again brings other message objects, and one held from
  // before would lack their translation.
  const newest = () => chat.getState().thread!.messages.at(-1)!
  const store = createTranslationStore(chat)
  const { setReadLanguage, toggleOriginal, translateDraft, translateMessage } = store.getState()
  const shown = () => {
    const { translation, showingOriginal } = translationOf(newest(), store.getState(), ref)
    return [translation?.body, showingOriginal]
  }
  // The language is given because no reading language is chosen yet. The answer is kept in the
  // store beside the body it was made of.
  await translateMessage(newest(), 'en')
  expect(shown()).toEqual(['[en] God morgen', false])
  toggleOriginal(ref, newest().message_seq)
  expect(shown()).toEqual(['[en] God morgen', true])
  // Same key, other text: the kept translation was made of 'God morgen', so for 'God kveld' it no
  // longer counts.
  expect(translationOf({ ...newest(), body: 'God kveld' }, store.getState()).translation).toBeNull()
  expect(await translateDraft('Hei', 'de', ref)).toMatchObject({ body: '[de] Hei', source_language: 'nb' })

  // Resolves after the open thread has been read again, so the message carries its own translation
  // in the next line without any waiting.
  await setReadLanguage(ref, 'pl')
  expect(newest().translated?.body).toBe('[pl] God morgen')
  // Without `times` the fault stays. The choice of 'uk' is refused and the row goes back to 'pl',
  // the last one that was saved.
  office.workspace.faults.add({ path: '/translation', status: 500 })
  await expect(setReadLanguage(ref, 'uk')).rejects.toThrow('Kunne ikke endre språket')
  expect(choicesOf(chat, ref)).toMatchObject({ translateTo: 'pl', translateSendTo: null })
})

test('the assistant proposes answers only where it may read', async () => {
  const chat = await office.signIn(INGRID)
  const ref = directWith(chat, JONAS)
  const row = () => rowOf(chat, ref)
  const store = createNuvraSettingsStore(chat)
  const { setNuvraRead, suggest, dismiss } = store.getState()
  office.write(JONAS, ref, 'Kommer du?')
  await chat.getState().openConversation(ref)
  const seq = lastMessageNotMine(chat.getState().thread!.messages, INGRID)!.message_seq
  await expect(suggest(ref, seq)).rejects.toThrow('Nuvra har ikke lov til å lese samtalen.')
  // One cut answer doesn't make the choice fail: it still resolves, and the assistant may read
  // from then on.
  office.workspace.faults.add({ path: '/nuvra', cut: true, times: 1 })
  await setNuvraRead(ref, true)
  expect((await suggest(ref, seq)).suggestions).toHaveLength(3)
  // The message that was answered has gone, or hasn't come yet.
  expect(await suggest(ref, seq + 1)).toEqual({ forSeq: seq + 1, suggestions: [] })
  dismiss(ref, seq)
  expect(store.getState()).toMatchObject({ suggestions: {}, dismissed: { [ref]: seq }, loading: {}, pending: {} })

  office.workspace.faults.add({ path: '/nuvra', status: 500 })
  await expect(setNuvraRead(ref, false)).rejects.toThrow('Kunne ikke endre innstillingen')
  const settings = nuvraSettingsOf(row())
  expect(settings.nuvraRead).toBe(true)

  const message = (sender_email: string, body: string): Message =>
    ({ message_seq: 1, conversation_id: ref, created_at: '', sender_email, body })
  // Order decides here, since both messages have the number 1. My blank ' ' is no answer, so the
  // question before it still stands; 'Ja' below is one, and leaves null.
  const question = lastMessageNotMine([message(JONAS, 'Kommer du?'), message(INGRID, ' ')], INGRID)
  expect(question?.body).toBe('Kommer du?')
  expect(lastMessageNotMine([message(JONAS, 'Kommer du?'), message(INGRID, 'Ja')], INGRID)).toBeNull()
  expect(shouldAutoSuggest(row(), settings, question, '', false)).toBe(true)
  // A draft that has been begun, here 'Jeg', holds the automatic suggestions back, and so does a
  // secure conversation in the next line.
  expect(shouldAutoSuggest(row(), settings, question, 'Jeg', false)).toBe(false)
  expect(shouldAutoSuggest({ ...row()!, mode: 'secure' }, settings, question, '', false)).toBe(false)
})

test('a choice that fails takes back itself alone', async () => {
  const chat = await office.signIn(INGRID)
  const ref = directWith(chat, JONAS)
  const nuvra = createNuvraSettingsStore(chat)
  const languages = createTranslationStore(chat)
  const { setNuvraRead, setNuvraSuggest } = nuvra.getState()
  const { setReadLanguage, setSendLanguage } = languages.getState()

  // One refusal for each path, so the first call to either fails and the second goes through.
  for (const path of ['/nuvra', '/translation']) {
    office.workspace.faults.add({ path, delay: 30, status: 400, times: 1 })
  }
  // All four start before any answer is in. `allSettled` keeps their order, which the list of
  // statuses below relies on.
  const saving = Promise.allSettled([
    setNuvraSuggest(ref, 'manual'),
    setReadLanguage(ref, 'pl'),
    setNuvraRead(ref, true),
    setSendLanguage(ref, 'en'),
  ])
  expect(choicesOf(chat, ref)).toEqual({ nuvraRead: true, nuvraSuggest: 'manual', translateTo: 'pl', translateSendTo: 'en' })
  expect((await saving).map(({ status }) => status)).toEqual(['rejected', 'rejected', 'fulfilled', 'fulfilled'])
  // Suggesting is back at 'auto' and reading at null, while the two accepted choices stay. Putting
  // the whole former row back would have lost them.
  expect(choicesOf(chat, ref)).toEqual({ nuvraRead: true, nuvraSuggest: 'auto', translateTo: null, translateSendTo: 'en' })
})

test('another device\'s choice is followed, but no row from before one that was made here', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const phone = await office.signIn(INGRID)
  const ref = directWith(chat, JONAS)
  const { refreshConversations, refreshConversationRow } = chat.getState()
  // Both states have a `pending`, and the later spread wins. That does no harm here, as nothing
  // but the setters is used.
  const choicesAt = (one: ChatStore) =>
    ({ ...createNuvraSettingsStore(one).getState(), ...createTranslationStore(one).getState() })
  const [here, there] = [choicesAt(chat), choicesAt(phone)]

  office.workspace.faults.add({ path: '/nuvra', delay: 50, times: 1 })
  const choosing = here.setNuvraRead(ref, true)
  // The row is asked for while the choice is still under way, and its answer is held until the
  // choice is done. It is older than the choice and mustn't undo it.
  const letRowGo = await wire.hold(parseRef(ref).id, () => refreshConversationRow(ref))
  await choosing
  await letRowGo()
  expect(choicesOf(chat, ref).nuvraRead).toBe(true)
  await here.setReadLanguage(ref, 'pl')

  await there.setNuvraRead(ref, false)
  await there.setReadLanguage(ref, 'en')
  // A choice made here doesn't outrank later news for good: the list read now brings what the
  // phone chose afterwards.
  await refreshConversations()
  expect(choicesOf(chat, ref)).toMatchObject({ nuvraRead: false, translateTo: 'en' })
})
