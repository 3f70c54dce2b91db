import { createStore, type StoreApi } from 'zustand/vanilla'
import { isUnanswered, ZeltoHttpError } from '../api/client.ts'
import { errorText } from '../api/errorText.ts'
import { putAssistantSettings, requestSuggestions, type AssistantSettings } from '../api/teamChat.ts'
import type { Conversation, ConversationRef, Message } from '../api/types.ts'
import { onAccountChange, sameAccount } from '../chat/accountChange.ts'
import { createChoices } from '../chat/changes.ts'
import type { ChatStore } from '../chat/state.ts'
import { isSecureConversation } from '../secure/conversations.ts'

/** When the assistant proposes answers: as soon as somebody writes, or only when asked. */
export type SuggestMode = 'auto' | 'manual'
/** What the assistant may do for me in one conversation. */
export type NuvraSettings = { nuvraRead: boolean; nuvraSuggest: SuggestMode }
/** Proposed answers to one message. */
export type ReplySuggestions = { forSeq: number; suggestions: string[] }

type PerConversation<Value> = Readonly<Record<ConversationRef, Value>>

type Kept = {
  suggestions: PerConversation<ReplySuggestions>
  /** The message for which the person hid the suggestions. */
  dismissed: PerConversation<number>
  loading: PerConversation<true>
  /** The permission to read is being changed. */
  pending: PerConversation<true>
}

/** The settings themselves are in the rows: `settingsOf` reads them. */
export type NuvraSettingsState = Kept & {
  /** Takes in what the server answered elsewhere. */
  adoptSettings(ref: ConversationRef, settings: AssistantSettings): void
  /** Shows at once. Rejects with a text for the person after the former choice is back. */
  setNuvraRead(ref: ConversationRef, on: boolean): Promise<void>
  /** Like `setNuvraRead`. */
  setNuvraSuggest(ref: ConversationRef, mode: SuggestMode): Promise<void>
  /**
   * Asks for answers to the message `seq`. When the server answers another one, there are none for this. Rejects with a
   * text for the person.
   */
  suggest(ref: ConversationRef, seq: number): Promise<ReplySuggestions>
  dismiss(ref: ConversationRef, seq: number): void
  clear(ref: ConversationRef): void
  reset(): void
}
export type NuvraSettingsStore = StoreApi<NuvraSettingsState>

export function createNuvraSettingsStore(chat: ChatStore): NuvraSettingsStore {
  const store = createStore<NuvraSettingsState>()((set, get) => {
    const mark = (field: 'loading' | 'pending', ref: ConversationRef, on: boolean) =>
      set(state => ({ [field]: on ? { ...state[field], [ref]: true } : without(state[field], ref) }))

    const choices = createChoices(chat.getState, chat.setState)
    const save = (ref: ConversationRef, chosen: AssistantSettings): Promise<void> =>
      choices.choose(ref, chosen, client => {
        const put = () => putAssistantSettings(client, ref, chosen)
        // A lost answer must not leave her reading what the screen says she may not.
        return put().catch((error: unknown) => {
          if (!isUnanswered(error)) throw error
          return put()
        })
      }).catch((error: unknown) => {
        throw new Error('Kunne ikke endre innstillingen', { cause: error })
      })

    return {
      ...nothing,
      adoptSettings: choices.adopt,

      async setNuvraRead(ref, on) {
        const isCurrent = sameAccount(chat.getState)
        if (!on) get().clear(ref)
        mark('pending', ref, true)
        try {
          await save(ref, { nuvra_read: on })
        } finally {
          if (isCurrent()) mark('pending', ref, false)
        }
      },
      setNuvraSuggest: (ref, mode) => save(ref, { nuvra_suggest: mode }),

      async suggest(ref, seq) {
        const isCurrent = sameAccount(chat.getState)
        mark('loading', ref, true)
        try {
          const answer = await requestSuggestions(chat.getState().client, ref)
          const isForIt = Number(answer?.for_seq) === seq && Array.isArray(answer.suggestions)
          const suggestions = isForIt ? answer.suggestions!.filter(isText) : []
          const found: ReplySuggestions = { forSeq: seq, suggestions }
          if (isCurrent()) set(state => ({ suggestions: { ...state.suggestions, [ref]: found } }))
          return found
        } catch (error) {
          if (isCurrent() && error instanceof ZeltoHttpError && error.code === 'nuvra_not_allowed') {
            get().adoptSettings(ref, { nuvra_read: false })
            get().clear(ref)
          }
          throw new Error(errorText(error, 'Nuvra svarte ikke akkurat nå.'), { cause: error })
        } finally {
          if (isCurrent()) mark('loading', ref, false)
        }
      },

      dismiss(ref, seq) {
        get().clear(ref)
        set(state => ({ dismissed: { ...state.dismissed, [ref]: seq } }))
      },
      clear: ref => set(state => ({ suggestions: without(state.suggestions, ref) })),
      reset: () => set(nothing),
    }
  })
  onAccountChange(chat, () => store.getState().reset())
  return store
}

const nothing: Kept = { suggestions: {}, dismissed: {}, loading: {}, pending: {} }

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

export const normalizeSuggestMode = (value: unknown): SuggestMode => (value === 'manual' ? 'manual' : 'auto')

/** What holds for a conversation, by its row. */
export const settingsOf = ({ nuvra_read, nuvra_suggest }: Partial<Conversation> = {}): NuvraSettings =>
  ({ nuvraRead: nuvra_read === true, nuvraSuggest: normalizeSuggestMode(nuvra_suggest) })

/** The message that an answer would answer; null while the newest text is mine. */
export function lastMessageNotMine(messages: readonly Message[], me: string): Message | null {
  const last = messages.findLast(message => !message.deleted && message.body.trim())
  return last && last.sender_email.toLowerCase() !== me.toLowerCase() ? last : null
}

export const shouldAutoSuggest = (
  row: Conversation | null | undefined,
  { nuvraRead }: NuvraSettings,
  last: Message | null,
  draft: string,
  pending: boolean,
): boolean =>
  Boolean(row) && !isSecureConversation(row!) && row!.can_post !== false
  && nuvraRead && !pending && !draft.trim() && last !== null

function without<Value>(entries: PerConversation<Value>, ref: ConversationRef): PerConversation<Value> {
  const { [ref]: _, ...others } = entries
  return others
}
