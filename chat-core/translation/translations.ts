import { createStore, type StoreApi } from 'zustand/vanilla'
import {
  listLanguages,
  putTranslationSettings,
  translateMessage,
  translateText,
  type TranslationSettings as SentSettings,
} from '../api/teamChat.ts'
import type { ConversationRef, Language, Message, SentTranslation, Translation } from '../api/types.ts'
import { onAccountChange, sameAccount } from '../chat/accountChange.ts'
import { createChoices, messageKey } from '../chat/changes.ts'
import type { ChatStore } from '../chat/state.ts'

/** The languages in which I read and write one conversation; null leaves the texts alone. */
export type TranslationSettings = { translateTo: string | null; translateSendTo: string | null }

/** A text that was translated before it was sent, and what it was before. */
export type TranslatedDraft = { sent: string; translation: SentTranslation }

/** A translation on demand, and the text that it was made of: an edited message needs a new one. */
type TranslatedMessage = { body: string; translation: Translation }

type Kept = {
  /** What waits in the field of a conversation, if it was translated there. */
  drafts: Readonly<Record<ConversationRef, TranslatedDraft | null>>
  /** The following have the keys of `messageKey`. */
  onDemand: Readonly<Record<string, TranslatedMessage>>
  showingOriginal: Readonly<Record<string, true>>
  pending: Readonly<Record<string, true>>
}

/** The languages that were chosen are in the rows: `settingsOf` reads them. */
export type TranslationState = Kept & {
  languages: Language[]
  languagesLoaded: boolean
  /** Asks once; after a failure the next call asks again. */
  loadLanguages(): Promise<void>
  /** Takes in what the server answered elsewhere. */
  adoptSettings(ref: ConversationRef, settings: SentSettings): void
  /** Shows at once. Rejects with a text for the person after the former choice is back. */
  setReadLanguage(ref: ConversationRef, language: string | null): Promise<void>
  /** Like `setReadLanguage`. */
  setSendLanguage(ref: ConversationRef, language: string | null): Promise<void>
  /** Into my reading language, unless another is given. Rejects with the server's failure. */
  translateMessage(message: Message, to?: string): Promise<void>
  toggleOriginal(ref: ConversationRef, seq: number): void
  /** Answers null when there was nothing to translate. Rejects with the server's failure. */
  translateDraft(text: string, to: string, ref?: ConversationRef): Promise<Translation | null>
  /** Keeps what a draft was translated from, until it is sent. Null: the field is empty. */
  keepDraft(ref: ConversationRef, draft: TranslatedDraft | null): void
  reset(): void
}
export type TranslationStore = StoreApi<TranslationState>

export function createTranslationStore(chat: ChatStore): TranslationStore {
  const store = createStore<TranslationState>()((set, get) => {
    const choices = createChoices(chat.getState, chat.setState)
    const save = (ref: ConversationRef, chosen: SentSettings): Promise<void> =>
      choices.choose(ref, chosen, client => putTranslationSettings(client, ref, chosen)).catch((error: unknown) => {
        throw new Error('Kunne ikke endre språket', { cause: error })
      })

    return {
      ...nothing,
      languages: [],
      languagesLoaded: false,

      async loadLanguages() {
        if (get().languagesLoaded) return
        try {
          const answer = await listLanguages(chat.getState().client)
          set({ languages: answer?.languages ?? [], languagesLoaded: true })
        } catch {
          // Whoever shows the list says that it is empty, and the next call asks again.
        }
      },

      adoptSettings: choices.adopt,

      async setReadLanguage(ref, language) {
        const isCurrent = sameAccount(chat.getState)
        await save(ref, { translate_to: language })
        // The messages come translated into the new language.
        if (isCurrent() && chat.getState().activeId === ref) await chat.getState().refreshThread()
      },
      setSendLanguage: (ref, language) => save(ref, { translate_send_to: language }),

      async translateMessage({ body, conversation_id: ref, message_seq: seq }, to) {
        const key = messageKey(ref, seq)
        if (get().pending[key]) return
        const isCurrent = sameAccount(chat.getState)
        set(state => ({ pending: { ...state.pending, [key]: true } }))
        try {
          const translation = (await translateMessage(chat.getState().client, ref, seq, to))?.translation
          if (!isCurrent() || !translation?.body) return
          set(state => ({
            onDemand: { ...state.onDemand, [key]: { body, translation } },
            showingOriginal: without(state.showingOriginal, key),
          }))
        } finally {
          if (isCurrent()) set(state => ({ pending: without(state.pending, key) }))
        }
      },

      toggleOriginal(ref, seq) {
        const key = messageKey(ref, seq)
        set(({ showingOriginal }) => ({
          showingOriginal: showingOriginal[key] ? without(showingOriginal, key) : { ...showingOriginal, [key]: true },
        }))
      },

      async translateDraft(text, to, conversationId) {
        const answer = await translateText(chat.getState().client, { text, to, conversationId })
        return answer?.translation?.body ? answer.translation : null
      },

      keepDraft(ref, draft) {
        if (draft || get().drafts[ref]) set(({ drafts }) => ({ drafts: { ...drafts, [ref]: draft } }))
      },

      reset: () => set(nothing),
    }
  })
  onAccountChange(chat, () => store.getState().reset())
  return store
}

const nothing: Kept = { drafts: {}, onDemand: {}, showingOriginal: {}, pending: {} }

/** The translation of a message as it reads now, wherever it came from, and whether the person looks at the original instead. */
export function translationOf(
  message: Message,
  { onDemand, showingOriginal }: Pick<TranslationState, 'onDemand' | 'showingOriginal'>,
  ref: ConversationRef = message.conversation_id,
): { translation: Translation | null; showingOriginal: boolean } {
  const key = messageKey(ref, message.message_seq)
  const known = onDemand[key]
  return {
    translation: message.translated ?? (known?.body === message.body ? known.translation : null),
    showingOriginal: showingOriginal[key] === true,
  }
}

export const settingsOf = ({ translate_to, translate_send_to }: SentSettings = {}): TranslationSettings =>
  ({ translateTo: translate_to || null, translateSendTo: translate_send_to || null })

function without(marks: Readonly<Record<string, true>>, key: string): Readonly<Record<string, true>> {
  const { [key]: _, ...others } = marks
  return others
}
