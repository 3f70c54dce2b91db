import { useEffect, useMemo, useRef } from 'react'
import { useStore } from 'zustand'
import type { Conversation, ConversationRef, Message } from '../../chat-core/api/types.ts'
import { below } from '../../chat-core/chat/drafts.ts'
import { isSecureConversation, mayBeSecure, mentionsAssistant } from '../../chat-core/secure/conversations.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { answeredText } from '../../chat-core/text/quoting.ts'
import { useKeys } from '../kit/index.ts'
import { nameOf, usePeople, type People } from '../people/names.ts'
import { useDesktopCommand } from '../shell/desktopCommand.ts'
import { useOpenRow } from '../shell/openRow.ts'
import { useChat, useStores } from '../stores.tsx'
import { ComposerInput, keepFocus, type ComposerHandle } from './ComposerInput.tsx'
import styles from './ConversationComposer.module.css'
import { DraftHelp } from './DraftHelp.tsx'
import { QuickActions } from './QuickActions.tsx'
import { ReplySuggestions } from './ReplySuggestions.tsx'
import { sendText } from './sendText.ts'
import type { ReplyTarget } from './strips.tsx'
import { useDraft } from './useDraft.ts'
import { useFileDropAndPaste } from './useFileDropAndPaste.ts'
import { useScreenshots } from './useScreenshots.ts'
import { useThreadShortcuts } from './useThreadShortcuts.ts'

/**
 * The foot of the open conversation. The text is read from a small store of its own, so that a key press redraws this
 * and nothing else.
 */
export function ConversationComposer({ conversation: ref }: { conversation: ConversationRef }) {
  const stores = useStores()
  const { chat, composer, secure, threadOverlays, translations } = stores
  const row = useOpenRow(ref)
  const me = useChat(state => state.me)
  // It may be withdrawn meanwhile.
  const answered = useChat(({ replyTo, thread }) =>
    replyTo && (thread?.messages.findLast(({ message_seq: seq }) => seq === replyTo.message_seq) ?? replyTo))
  const draft = useDraft(ref, text => text)
  const editing = useStore(composer, state => state.editing)
  const editText = useStore(composer, state => state.editText)
  const keys = useStore(secure, state => state.status)
  const mentions = useMemo(() => othersIn(row?.participants, me), [row?.participants, me])
  const people = usePeople()
  const screenshots = useScreenshots(ref)
  const prompts = useStore(composer, state => state.prompts)
  const prompt = useStore(composer, state => state.prompt)
  const input = useRef<ComposerHandle>(null)
  const foot = useRef<HTMLElement>(null)

  const text = editing ? editText : draft
  const canPost = row !== undefined && row.can_post !== false
  const isSecure = row !== undefined && isSecureConversation(row)
  const lacksKeys = isSecure && (keys === 'unavailable' || keys === 'idle')
  const takesFiles = canPost && !isSecure
  const canCapture = takesFiles && !editing
  const canAskNuvra = canPost && !editing && !mayBeSecure(row)

  useFileDropAndPaste(ref, foot, takesFiles)
  useThreadShortcuts(foot)
  useKeys({ Escape: cancel }, { active: editing !== null || answered !== null })
  useDesktopCommand(name => {
    if (name === 'screenshot-copied') screenshots?.noteCopied()
    if (name === 'screenshot' && canCapture) screenshots?.onCapture('selection')
  })

  useEffect(() => {
    if (!prompt) return
    // While React is at work it would set the field's value itself, and so take the way back.
    queueMicrotask(() => {
      const added = input.current && composer.getState().takePrompt(ref)
      if (!added) return
      input.current?.replace(below(chat.getState().drafts.getState().texts[ref] ?? '', added))
      input.current?.focus()
    })
  }, [chat, composer, ref, prompt])

  function cancel() {
    if (editing) composer.getState().setEditing(null)
    else chat.getState().setReplyTo(null)
  }
  function change(next: string) {
    if (editing) composer.getState().setEditText(next)
    else chat.getState().saveDraft(ref, next)
    if (!editing && !next.trim()) translations.getState().keepDraft(ref, null)
  }

  return (
    <footer ref={foot} className={styles.foot}>
      <div className={styles.help} onMouseDown={keepFocus}>
        {!editing && <QuickActions conversation={ref} actions={row?.appearance?.quick_actions} />}
        {canAskNuvra && (
          <>
            <DraftHelp conversation={ref} input={input} />
            <ReplySuggestions conversation={ref} input={input} />
          </>
        )}
      </div>
      <ComposerInput
        ref={input}
        value={text}
        onChangeValue={change}
        onSend={trimmed => sendText(stores, ref, trimmed)}
        onTyping={() => void chat.getState().notifyTyping()}
        disabled={!canPost || (isSecure && keys !== 'ready')}
        placeholder={placeholderOf(row, lacksKeys)}
        notice={isSecure ? secureNotice(text, lacksKeys) : undefined}
        mentions={mentions}
        replyTo={stripOf(editing, answered, people)}
        onCancelReply={cancel}
        onAttach={isSecure ? undefined : () => threadOverlays.getState().show({ kind: 'attach' })}
        screenshot={(canCapture && screenshots) || undefined}
        uploadsFor={ref}
        keepsUploads={editing !== null}
        focusOn={`${ref} ${editing?.message_seq} ${answered?.message_seq} ${prompts}`}
      />
    </footer>
  )
}

const othersIn = (participants: Conversation['participants'], me: string) =>
  (participants ?? [])
    .filter(member => !member.left_at && member.member_email !== me)
    .map(({ member_email: email, display_name: name }) => ({ email, name: name || displayNameFromEmail(email) }))

function placeholderOf(row: Conversation | undefined, lacksKeys: boolean): string | undefined {
  if (row?.can_post === false) return 'Bare eiere kan skrive her'
  if (lacksKeys) return 'Ingen krypteringsnøkkel på denne enheten'
  return row?.appearance?.composer_placeholder || undefined
}

function secureNotice(text: string, lacksKeys: boolean): string | undefined {
  if (mentionsAssistant(text)) return 'Nuvra kan ikke lese sikre samtaler — @nuvra svarer ikke her.'
  if (lacksKeys) return 'Denne enheten har ingen krypteringsnøkkel, så den kan verken sende eller lese her.'
  return undefined
}

function stripOf(editing: Message | null, answered: Message | null, people: People): ReplyTarget | undefined {
  if (editing) return { sender: '', title: 'Redigerer melding', body: editing.body }
  if (!answered) return undefined
  return { sender: nameOf(people, answered.sender_email), body: answeredText(answered) }
}
