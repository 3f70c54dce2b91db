import { memo, useEffect, type RefObject } from 'react'
import { useStore } from 'zustand'
import { StreamError } from '../../chat-core/api/ndjson.ts'
import type { ConversationRef } from '../../chat-core/api/types.ts'
import { askAssistantOnce, assistantNoAnswerText, companyToAsk } from '../../chat-core/assistant/ask.ts'
import {
  canRewrite, cleanRewriteAnswer, rewritePresets, rewritePrompt, type RewritePreset,
} from '../../chat-core/assistant/rewrite.ts'
import { findRow } from '../../chat-core/chat/rows.ts'
import { settingsOf } from '../../chat-core/translation/translations.ts'
import { useChat, useStores } from '../stores.tsx'
import { AssistantChip, AssistantChips, AssistantError } from './AssistantChip.tsx'
import type { ComposerHandle } from './ComposerInput.tsx'
import { useDraft, useDraftChange } from './useDraft.ts'

type DraftHelpProps = {
  conversation: ConversationRef
  input: RefObject<ComposerHandle | null>
}

/** What the assistant can do with the text before it is sent. A key press draws none of it anew. */
export const DraftHelp = memo(function DraftHelp(props: DraftHelpProps) {
  // Without a text there is nothing to go on with, and nothing to take back.
  return useDraft(props.conversation, text => text.trim() !== '') && <Help {...props} />
})

function Help({ conversation: ref, input }: DraftHelpProps) {
  const { chat, translations } = useStores()
  const isRewritable = useDraft(ref, canRewrite)
  // The row itself changes while somebody writes: it shows the draft.
  const language = useChat(state => settingsOf(findRow(state.conversations, ref)).translateSendTo)
  const languageName = useStore(translations, ({ languages }) => languages.find(({ code }) => code === language)?.name)
  const rewriting = useDraftChange(ref, input)
  const translating = useDraftChange(ref, input)
  const isBusy = rewriting.running !== null || translating.running !== null
  useEffect(() => {
    if (language) void translations.getState().loadLanguages()
  }, [language, translations])

  const rewrite = (preset: RewritePreset) => rewriting.run(preset.key, async (draft, signal) => {
    const row = findRow(chat.getState().conversations, ref)
    const company = row && companyToAsk(row)
    const prompt = rewritePrompt(draft, preset)
    const answer = await askAssistantOnce(chat, { prompt, company, effort: 'low', signal }).catch((error: Error) => {
      // "svarte 503" is half a sentence, and no person's business.
      throw error.cause instanceof StreamError ? new Error(assistantNoAnswerText, { cause: error }) : error
    })
    const text = cleanRewriteAnswer(answer, draft)
    if (!text || text === draft.trim()) throw new Error('Nuvra hadde ingenting å endre.')
    return text
  })
  const translate = (to: string) => translating.run(to, async (draft, signal) => {
    const original = draft.trim()
    const translation = await translations.getState().translateDraft(original, to, ref).catch((cause: unknown) => {
      throw new Error('Oversettelsen er ikke tilgjengelig akkurat nå.', { cause })
    })
    signal.throwIfAborted()
    if (!translation || translation.body === original) throw new Error('Teksten er allerede på dette språket.')
    const { body: sent, source_language } = translation
    const from = { source_body: original, source_language, target_language: to }
    translations.getState().keepDraft(ref, { sent, translation: from })
    return sent
  })
  return (
    <>
      {(isRewritable || rewriting.takeBack) && (
        <>
          <AssistantError text={rewriting.error} onHide={rewriting.hideError} />
          <AssistantChips>
            {isRewritable && rewritePresets.map(preset => (
              <AssistantChip
                key={preset.key}
                label={preset.label}
                busy={rewriting.running === preset.key}
                disabled={isBusy}
                onPress={() => rewrite(preset)}
              />
            ))}
            {rewriting.takeBack && <AssistantChip label="Angre" disabled={isBusy} onPress={rewriting.takeBack} />}
          </AssistantChips>
        </>
      )}
      {language && (
        <>
          <AssistantError text={translating.error} onHide={translating.hideError} />
          <AssistantChips>
            <AssistantChip
              label={`Oversett til ${languageName ?? language}`}
              busy={translating.running !== null}
              disabled={isBusy}
              onPress={() => translate(language)}
            />
            {translating.takeBack && <AssistantChip label="Angre" disabled={isBusy} onPress={translating.takeBack} />}
          </AssistantChips>
        </>
      )}
    </>
  )
}
