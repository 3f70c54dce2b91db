import { accountId } from '../../common/account.ts'
import {
  settingsOf,
  type NuvraSettingsStore,
} from '../assistant/nuvraSettings.ts'
import { makeRef } from '../api/refs.ts'
import {
  putAssistantSettings,
  putTranslationSettings,
  type AssistantSettings,
  type CreatedHook,
  type TranslationSettings,
} from '../api/teamChat.ts'
import type { Conversation, CreatedConversation } from '../api/types.ts'
import { sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { isSecureConversation } from '../secure/conversations.ts'
import type { TranslationStore } from '../translation/translations.ts'
import type { ChatPreferencesStore, ComposerPrefs, NuvraDefaults } from './preferences.ts'

type World = {
  preferences: ChatPreferencesStore
  nuvraSettings: NuvraSettingsStore
  translations: TranslationStore
}

/** Gives every conversation that the person starts the settings that they chose for new ones. */
export function createConversationDefaults(
  chat: ChatStore,
  { preferences, nuvraSettings, translations }: World,
): CreatedHook {
  return async (client, conversation) => {
    const { composer, nuvra, loaded } = preferences.getState()
    const { session } = chat.getState()
    // What the person allows in one account says nothing about a conversation of another.
    const isOurs = session && client.session && accountId(client.session) === accountId(session)
    if (!isOurs || !loaded || !client.company || !conversation.conversation_id) return
    const defaults = conversationDefaults(conversation, composer, nuvra)
    const ref = makeRef(client.company, conversation.conversation_id)
    const isCurrent = sameAccount(chat.getState)
    const applyNuvra = async (known: AssistantSettings) => {
      const settings = known.nuvra_read
        ? conversationDefaults(conversation, composer, await preferences.getState().nuvraNow(client)).nuvra
        : known
      if (!settings) return
      const answer = await putAssistantSettings(client, ref, settings)
      if (isCurrent()) nuvraSettings.getState().adoptSettings(ref, answer)
    }
    const applyTranslation = async (settings: TranslationSettings) => {
      const answer = await putTranslationSettings(client, ref, settings)
      if (isCurrent()) translations.getState().adoptSettings(ref, answer)
    }
    // Without them the conversation has the server's settings; it stands either way.
    await Promise.allSettled([
      defaults.nuvra && applyNuvra(defaults.nuvra),
      defaults.translation && applyTranslation(defaults.translation),
    ])
  }
}

/** What a new conversation gets. Secure ones and those that existed already get nothing. */
export function conversationDefaults(
  conversation: CreatedConversation,
  { readLanguage }: ComposerPrefs,
  { canReadDefault, suggestions }: NuvraDefaults,
): { nuvra?: AssistantSettings; translation?: TranslationSettings } {
  if (!conversation.created || isSecureConversation(conversation)) return {}
  const nuvra: AssistantSettings = {
    ...(canReadDefault && { nuvra_read: true }),
    ...(suggestions !== 'auto' && { nuvra_suggest: suggestions }),
  }
  return {
    ...(Object.keys(nuvra).length > 0 && { nuvra }),
    ...(readLanguage && { translation: { translate_to: readLanguage } }),
  }
}

/** The conversations in which the assistant may do something else than in new ones. */
export function conversationsDifferingFromDefaults(
  rows: readonly Conversation[],
  { canReadDefault, suggestions }: NuvraDefaults,
): Conversation[] {
  return rows.filter(row => {
    if (row.archived || isSecureConversation(row)) return false
    const { nuvraRead, nuvraSuggest } = settingsOf(row)
    return nuvraRead !== canReadDefault || (nuvraRead && nuvraSuggest !== suggestions)
  })
}
