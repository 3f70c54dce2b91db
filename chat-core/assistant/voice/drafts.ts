import { isUnanswered } from '../../api/client.ts'
import { confirmVoiceDraft, type VoiceDraft } from '../../api/voice.ts'
import type { ChatStore } from '../../chat/state.ts'
import type { NoticeStore } from '../../notices/notices.ts'
import type { Call, VoiceState, VoiceStore } from './state.ts'
import { voiceTexts } from './words.ts'

/**
 * Messages that Nuvra has written and the person sends. `draftCall` answers the call in which the newest one was written,
 * also when that is over; another one, or none, means that the outcome has no place in the panel any more.
 */
export function createDrafts(
  { setState: set, getState: get }: Pick<VoiceStore, 'setState' | 'getState'>,
  chat: ChatStore,
  notices: NoticeStore,
  draftCall: () => Call | null,
): Pick<VoiceState, 'confirm' | 'discard'> & { forget(): void } {
  let underWay: object | null = null
  /** Was sent without an answer: nobody knows whether it has arrived. */
  let unanswered: VoiceDraft | null = null
  return {
    async confirm() {
      const { draft, sending } = get()
      const call = draftCall()
      if (!draft || sending || !call) return
      const mine = {}
      underWay = mine
      set({ sending: true, error: null })
      const failure = await confirmVoiceDraft(call.client, call.id, draft).then(() => null, (error: unknown) => ({ error }))
      if (underWay === mine) {
        underWay = null
        set({ sending: false })
      }
      const isStale = (failure?.error as { status?: unknown } | undefined)?.status === 409
      // A message that has arrived is no draft any more.
      const mayBeSent = failure && (isUnanswered(failure.error) || (isStale && unanswered === draft))
      if (mayBeSent) {
        unanswered = draft
        void chat.getState().refreshConversations()
      }
      const tell = (text: string) => notices.getState().show({ key: 'voice', text, tone: 'error', retrying: false })
      if (draftCall() !== call) {
        // Nothing of the call is on the screen any more, and the person takes it for sent.
        if (failure) tell((mayBeSent ? voiceTexts.maybeSentTo : voiceTexts.notSentTo)(draft.recipient))
        return
      }
      // A newer version may have come meanwhile.
      const newer = get().draft === draft ? null : get().draft
      if (!failure) {
        set({ draft: newer, sent: { recipient: draft.recipient, body: draft.body } })
        void chat.getState().refreshConversations()
        return
      }
      const error = mayBeSent ? voiceTexts.maybeSentTo(draft.recipient) : isStale ? voiceTexts.stale : voiceTexts.notSent
      set({ draft: newer ?? (isStale ? null : draft), error })
      // Whoever has closed the panel takes it for sent.
      if (!get().open || get().minimized) tell(error)
    },

    discard: () => set({ draft: null }),

    forget() {
      underWay = null
    },
  }
}
