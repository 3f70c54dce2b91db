import { createStore, type StoreApi } from 'zustand/vanilla'
import { parseRef } from '../api/refs.ts'
import type { ConversationRef, Message } from '../api/types.ts'
import type { ChatStore } from './state.ts'

/** Asks the message list to scroll to a message. A second jump to the same one has another `nonce`. */
export type Jump = { conversationId: ConversationRef; messageSeq: number; nonce: number }

/** What the person does around the composer. The text of a new message is in `ChatStore`'s `drafts`. */
export type ComposerState = {
  jump: Jump | null
  /** The message that is being edited, in the open conversation, as it reads by now. */
  editing: Message | null
  /** Its text as far as it is written. The conversation's draft waits meanwhile. */
  editText: string
  /** Files are being dragged over the window. */
  dragging: boolean
  /** Grows with each text that was put into the field for the person to go on with. */
  prompts: number
  /** The last of them, until the open conversation's field has typed it. */
  prompt: { conversation: ConversationRef; text: string } | null
  clearJump(): void
  /** Goes on where an edit of the same message was interrupted. Null gives the edit up. */
  setEditing(message: Message | null): void
  setEditText(text: string): void
  /** The edit is on its way. Its words stay at hand until the answered function says that they are saved. */
  sendEdit(text: string): () => void
  /** Takes back the text of an edit that couldn't be saved; into the field, when nothing else stands there. */
  returnEdit(message: Message, text: string): void
  setDragging(dragging: boolean): void
  /**
   * Puts a text below what has been written already, and the focus behind it. In the open conversation it can be undone.
   * An edit waits for another time.
   */
  addPrompt(conversation: ConversationRef, text: string): void
  /** Answers what `addPrompt` left for a conversation's field, once. */
  takePrompt(conversation: ConversationRef): string | null
}
export type ComposerStore = StoreApi<ComposerState>

export function createComposerStore(chat: ChatStore): ComposerStore {
  /** Edits that were neither saved nor given up. One that isn't here has its message's text, whoever changes that. */
  const unsaved = new Map<string, string>()
  /** Edits on their way. The thread shows them already, and may have to take them back. */
  const sending = new Set<string>()

  /** The message as the thread has it. One that was deleted elsewhere stays: its field would otherwise fall to the draft. */
  function asItReads(message: Message): Message {
    const now = chat.getState().thread?.messages.find(one => keyOf(one) === keyOf(message))
    return !now || now.deleted || now.body === message.body ? message : now
  }

  const store = createStore<ComposerState>()((set, get) => ({
    jump: null,
    editing: null,
    editText: '',
    dragging: false,
    prompts: 0,
    prompt: null,
    clearJump: () => set({ jump: null }),
    setEditing(message) {
      const { editing } = get()
      if (editing && !message) unsaved.delete(keyOf(editing))
      // A menu may have stood open while the message was changed.
      const now = message && asItReads(message)
      set({ editing: now, editText: now ? (unsaved.get(keyOf(now)) ?? now.body) : '' })
      // One field can't be an edit and an answer at once.
      if (message) chat.getState().setReplyTo(null)
    },
    setEditText(editText) {
      const { editing } = get()
      if (!editing) return
      const key = keyOf(editing)
      if (editText === editing.body && !sending.has(key)) unsaved.delete(key)
      else unsaved.set(key, editText)
      set({ editText })
    },
    sendEdit(text) {
      const { editing } = get()
      if (!editing) return () => {}
      const key = keyOf(editing)
      unsaved.set(key, text)
      sending.add(key)
      set({ editing: null, editText: '' })
      return () => {
        sending.delete(key)
        // Somebody may have gone on with it meanwhile.
        if (unsaved.get(key) === text) unsaved.delete(key)
      }
    },
    returnEdit(message, text) {
      const key = keyOf(message)
      sending.delete(key)
      if (!unsaved.has(key)) unsaved.set(key, text)
      const { activeId, drafts, me, replyTo } = chat.getState()
      const isFree = activeId !== null && !get().editing && !replyTo && !drafts.getState().texts[activeId]?.trim()
      // Another account may be in the same conversation.
      const isHere = message.conversation_id === activeId && message.sender_email === me
      if (isFree && isHere) get().setEditing(message)
    },
    setDragging(dragging) {
      if (dragging !== get().dragging) set({ dragging })
    },
    addPrompt(conversation, text) {
      const { activeId, addToDraft } = chat.getState()
      const isOpen = conversation === activeId
      if (!isOpen) addToDraft(conversation, text)
      set(({ prompts }) => ({
        editing: null, editText: '', prompts: prompts + 1, prompt: isOpen ? { conversation, text } : null,
      }))
    },
    takePrompt(conversation) {
      const { prompt } = get()
      if (prompt?.conversation !== conversation) return null
      set({ prompt: null })
      return prompt.text
    },
  }))
  /** Another device has changed the message. Saved from what was read before, an edit would bring the old text back. */
  function follow(editing: Message): void {
    const now = asItReads(editing)
    if (now === editing) return
    store.setState({ editing: now, ...(!unsaved.has(keyOf(now)) && { editText: now.body }) })
  }
  chat.subscribe((state, before) => {
    const hasLeft = state.activeId !== before.activeId || state.adoption !== before.adoption
    const { editing, prompt } = store.getState()
    if (hasLeft && editing) store.setState({ editing: null, editText: '' })
    else if (editing && state.thread !== before.thread) follow(editing)
    // A message that was far away may come into view much later, when nobody remembers the jump.
    if (hasLeft && store.getState().jump) store.setState({ jump: null })
    if (!hasLeft || !prompt) return
    store.setState({ prompt: null })
    // Somebody was in another section, where no field could type it.
    if (state.adoption === before.adoption) state.addToDraft(prompt.conversation, prompt.text)
  })
  return store
}

/** Conversations may move. Two companies or environments may number alike, but have no message of the same moment. */
const keyOf = ({ conversation_id: ref, created_at: at, message_seq: seq }: Message) => `${parseRef(ref).id}/${seq}/${at}`
