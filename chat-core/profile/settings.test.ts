import { afterEach, expect, test } from 'vitest'
import { createConversation, getContact, setConversationCreatedHook } from '../api/teamChat.ts'
import { createNuvraSettingsStore } from '../assistant/nuvraSettings.ts'
import type { ChatStore } from '../chat/chatStore.ts'
import { directWith, INGRID, JONAS, memoryDatabase, sessionOf } from '../chat/testing/client.ts'
import { fastClock } from '../chat/testing/clock.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createNotificationSettingsStore } from '../notifications/settings.ts'
import { createChatCache } from '../storage/chatCache.ts'
import { createTranslationStore } from '../translation/translations.ts'
import { saveCard } from './cardEdit.ts'
import { createChatFlagsStore, isFlaggedUnread, isUnreadOrFlagged } from './chatFlags.ts'
import { conversationsDifferingFromDefaults, createConversationDefaults } from './conversationDefaults.ts'
import { composerPrefsOf, createChatPreferencesStore, nuvraDefaultsOf } from './preferences.ts'
import { createProfile } from './profile.ts'

const office = withWorkspace()
afterEach(() => setConversationCreatedHook(null))

/** The settings that follow a person, as one page has them. */
function settingsOf(chat: ChatStore, cache = createChatCache(null)) {
  const profile = createProfile()
  return {
    flags: createChatFlagsStore(chat, { profile }),
    notifications: createNotificationSettingsStore(chat, { profile }),
    preferences: createChatPreferencesStore(chat, { cache, clock: fastClock(), profile }),
  }
}

const storedSettings = async (chat: ChatStore) =>
  (await chat.getState().client.get<{ profile: { settings: Record<string, any> } }>('/api/profile')).profile.settings

test('a card keeps what another device has changed since it was shown', async () => {
  const { client } = (await office.signIn(INGRID)).getState()
  const profile = createProfile()
  await saveCard(profile, client, INGRID, { phone: '+47 22 33 44 55', location: 'Oslo' })
  await saveCard(profile, client, INGRID, { job_title: ' Baker ', location: '' })
  const card = { phone: '+47 22 33 44 55', job_title: 'Baker', location: '' }
  expect(await getContact(client, INGRID)).toMatchObject(card)

  office.workspace.faults.add({ path: '/contact', status: 503, times: 1 })
  await expect(saveCard(profile, client, INGRID, { location: 'Bergen' })).rejects.toThrow()
  expect(await getContact(client, INGRID)).toMatchObject(card)
})

test('everything that is changed at once is saved, and what other clients keep there stays', async () => {
  const chat = await office.signIn(INGRID)
  const ref = directWith(chat, JONAS)
  const { flags, notifications, preferences } = settingsOf(chat)
  const phones = { chatComposer: { textSize: 3 }, chatNuvra: { voice: 'lav' }, chatFlags: { later: [ref] } }
  await createProfile().profileSettingsUpdate(chat.getState().client, settings => ({ ...settings, ...phones }))
  await Promise.all([flags, notifications, preferences].map(store => store.getState().load()))
  await Promise.all([
    flags.getState().setUnread(ref, true),
    preferences.getState().setComposer({ enterSends: false }),
    preferences.getState().setComposer({ readLanguage: 'nn' }),
    preferences.getState().setNuvra({ suggestions: 'manual' }),
    notifications.getState().save(prefs => ({ ...prefs, sound: 'pulse' })),
    notifications.getState().save(prefs => ({ ...prefs, muteUntil: -1 })),
  ])
  expect(await storedSettings(chat)).toMatchObject({
    chatFlags: { unread: [ref], later: [ref] },
    chatComposer: { enterSends: false, readLanguage: 'nn', spellcheck: true, textSize: 3 },
    chatNuvra: { suggestions: 'manual', voice: 'lav' },
    chatNotifications: { sound: 'pulse', muteUntil: -1, types: { mail: { enabled: false } } },
  })
  expect(preferences.getState().composer).toMatchObject({ enterSends: false, readLanguage: 'nn' })
})

test('after a load that failed, one change doesn\'t wipe the others', async () => {
  const chat = await office.signIn(INGRID)
  const before = settingsOf(chat)
  await before.notifications.getState().save(prefs => ({ ...prefs, muteUntil: -1, types: { feed: { enabled: false } } }))
  await before.preferences.getState().setComposer({ readLanguage: 'en', spellcheck: false })

  const { notifications, preferences } = settingsOf(chat)
  office.workspace.faults.add({ path: '/api/profile', status: 503, body: { error: 'Nede for vedlikehold' } })
  await Promise.all([notifications.getState().load(), preferences.getState().load()])
  expect(notifications.getState()).toMatchObject({ loaded: false, loading: false, error: 'Nede for vedlikehold' })
  expect(preferences.getState().loaded).toBe(false)
  expect(await notifications.getState().save(prefs => ({ ...prefs, badge: false }))).toBe(false)
  await expect(preferences.getState().setComposer({ enterSends: false })).rejects.toThrow('Kunne ikke lagre. Prøv igjen.')
  expect(preferences.getState().composer.enterSends).toBe(true)

  office.workspace.faults.clear()
  expect(await notifications.getState().save(prefs => ({ ...prefs, badge: false }))).toBe(true)
  await preferences.getState().setComposer({ enterSends: false })
  expect(notifications.getState().prefs).toMatchObject({ muteUntil: -1, badge: false, types: { feed: { enabled: false } } })
  expect(preferences.getState().composer)
    .toEqual({ enterSends: false, spellcheck: false, readLanguage: 'en', linkPreviews: true })
})

test('how somebody writes holds from the first moment, and what they choose before the server answers stays', async () => {
  const cache = createChatCache(memoryDatabase())
  const chat = await office.signIn(INGRID)
  await settingsOf(chat, cache).preferences.getState().setComposer({ enterSends: false, spellcheck: false })
  await cache.clearChatCache(chat.getState().session)

  office.workspace.faults.add({ path: '/api/profile', status: 503, times: 2 })
  const { preferences } = settingsOf(chat, cache)
  void preferences.getState().load()
  await eventually(() => expect(preferences.getState()).toMatchObject({ loaded: false, composer: { enterSends: false } }))
  const saving = preferences.getState().setComposer({ spellcheck: true }).catch(() => undefined)
  const phone = settingsOf(await office.signIn(INGRID)).preferences.getState()
  await saving
  await phone.setComposer({ readLanguage: 'en' })
  await preferences.getState().setComposer({ spellcheck: true })
  await eventually(() => expect(preferences.getState())
    .toMatchObject({ loaded: true, composer: { enterSends: false, spellcheck: true, readLanguage: 'en' } }))
  await cache.dropChatCache(chat.getState().session)
  expect(await cache.chatCacheBytes(chat.getState().session)).toBe(0)
})

test('what another device has chosen is read anew, and until then nothing can be chosen over it', async () => {
  const chat = await office.signIn(INGRID)
  const ref = directWith(chat, JONAS)
  const { flags, notifications } = settingsOf(chat)
  await Promise.all([flags.getState().load(), notifications.getState().load()])
  const phone = settingsOf(await office.signIn(INGRID))
  await phone.notifications.getState().save(prefs => ({ ...prefs, enabled: false }))
  await phone.flags.getState().setUnread(ref, true)

  const reading = notifications.getState().load()
  expect(notifications.getState()).toMatchObject({ loaded: false, prefs: { types: {} } })
  await Promise.all([reading, flags.getState().load()])
  expect(notifications.getState()).toMatchObject({ loaded: true, prefs: { enabled: false } })
  expect(flags.getState()).toMatchObject({ flags: { unread: [ref] }, error: null })

  // Opened before this device has heard of the mark.
  await phone.flags.getState().setUnread(ref, false)
  await flags.getState().load()
  await phone.flags.getState().setUnread(ref, true)
  office.workspace.faults.add({ path: '/api/profile', delay: 200, times: 1 })
  const late = flags.getState().load()
  await chat.getState().openConversation(ref)
  // Somebody leaves the window for a moment, and comes back.
  await Promise.all([late, flags.getState().load()])
  await eventually(async () => expect((await storedSettings(chat)).chatFlags).toEqual({ unread: [] }))

  // Opened and then marked here, while the marks are being read.
  const other = chat.getState().conversations.find(row => row.conversation_id !== ref)!.conversation_id
  office.workspace.faults.add({ path: '/api/profile', delay: 20, times: 1 })
  const slow = flags.getState().load()
  await chat.getState().openConversation(other)
  await Promise.all([slow, flags.getState().setUnread(other, true)])
  await flags.getState().load()
  expect(flags.getState().flags).toEqual({ unread: [other] })
})

test('nothing of one account holds in another', async () => {
  const chat = await office.signIn(INGRID)
  const ref = directWith(chat, JONAS)
  const { flags, notifications, preferences } = settingsOf(chat)
  await flags.getState().setUnread(ref, true)
  await preferences.getState().setNuvra({ canReadDefault: true })
  await notifications.getState().save(prefs => ({ ...prefs, enabled: false }))

  office.workspace.faults.add({ path: '/api/profile', status: 503 })
  const late = preferences.getState().load()
  await chat.getState().adoptSession(sessionOf(JONAS))
  await late
  expect(preferences.getState()).toMatchObject({ loaded: false, nuvra: { canReadDefault: false } })
  expect(flags.getState().flags).toEqual({ unread: [] })
  expect(notifications.getState().prefs).toEqual({})
})

test('a mark stays until its conversation is opened, and one that can\'t be saved goes', async () => {
  const chat = await office.signIn(INGRID)
  const ref = directWith(chat, JONAS)
  const { flags } = settingsOf(chat)
  const row = () => chat.getState().conversations.find(one => one.conversation_id === ref)!
  await flags.getState().setUnread(ref, true)
  const { unread } = flags.getState().flags
  expect([isUnreadOrFlagged(row(), unread), isFlaggedUnread({ ...row(), unread_count: 0 }, unread)]).toEqual([true, true])

  await chat.getState().openConversation(ref)
  await eventually(async () => expect((await storedSettings(chat)).chatFlags).toEqual({ unread: [] }))

  office.workspace.faults.add({ path: '/api/profile', status: 500 })
  const save = flags.getState().setUnread(ref, true)
  expect(flags.getState().flags.unread).toEqual([ref])
  await save
  expect(flags.getState()).toMatchObject({ flags: { unread: [] }, error: 'Kunne ikke lagre merkingen.' })
})

test('a new conversation starts as the person wants, but a secure one untouched', async () => {
  const chat = await office.signIn(INGRID)
  const { preferences } = settingsOf(chat)
  const nuvraSettings = createNuvraSettingsStore(chat)
  const translations = createTranslationStore(chat)
  setConversationCreatedHook(createConversationDefaults(chat, { preferences, nuvraSettings, translations }))
  const create = async (title: string, mode?: 'secure') => {
    const client = chat.getState().client.forCompany('solbakken')
    const answer = await createConversation(client, { kind: 'group', title, memberEmails: [JONAS], mode })
    await chat.getState().refreshConversations()
    return chat.getState().conversations.find(row => row.conversation_id.endsWith(answer.conversation!.conversation_id))!
  }
  expect(await create('For tidlig')).toMatchObject({ nuvra_read: false, translate_to: undefined })

  await preferences.getState().load()
  await preferences.getState().setNuvra({ canReadDefault: true, suggestions: 'manual' })
  await preferences.getState().setComposer({ readLanguage: 'en' })
  const open = await create('Åpen')
  expect(open).toMatchObject({ nuvra_read: true, nuvra_suggest: 'manual', translate_to: 'en' })
  expect(await create('Hemmelig', 'secure')).toMatchObject({ nuvra_read: false, translate_to: undefined })

  // Forbidden on the phone meanwhile; or perhaps, when nobody can tell.
  const phone = settingsOf(await office.signIn(INGRID)).preferences.getState()
  await phone.setNuvra({ canReadDefault: false })
  expect(await create('Forbudt')).toMatchObject({ nuvra_read: false, nuvra_suggest: 'manual' })
  await phone.setNuvra({ canReadDefault: true })
  await preferences.getState().load()
  office.workspace.faults.add({ path: '/api/profile', delay: 100 })
  expect(await create('Uvisst')).toMatchObject({ nuvra_read: false, nuvra_suggest: 'manual' })
  office.workspace.faults.clear()

  const { nuvra } = preferences.getState()
  const differing = conversationsDifferingFromDefaults(chat.getState().conversations, nuvra).map(row => row.title)
  expect(differing).toContain('For tidlig')
  expect(differing).not.toContain('Åpen')
  expect(differing).not.toContain('Hemmelig')
})

test.each([
  [{ enterSends: 'no', readLanguage: 'NB' }, { enterSends: true, readLanguage: null }],
  [{ spellcheck: false, readLanguage: ' nb ' }, { spellcheck: false, readLanguage: 'nb' }],
  [{ readLanguage: 'pt-BR' }, { readLanguage: 'pt-BR' }],
  [{ readLanguage: 'nb-aaaaaaaa-bbbbbb' }, { readLanguage: null }],
  [['enterSends'], { enterSends: true, linkPreviews: true }],
])('%j is read as %j', (stored, read) => expect(composerPrefsOf(stored)).toMatchObject(read))

test('the assistant may do only what was allowed in so many words', () => {
  expect(nuvraDefaultsOf({ canReadDefault: 'true', suggestions: 'Manual' }))
    .toEqual({ canReadDefault: false, suggestions: 'auto' })
})
