import { useStore } from 'zustand'
import { sameAccount } from '../../chat-core/chat/accountChange.ts'
import { findMessage } from '../../chat-core/chat/merging.ts'
import { findRow } from '../../chat-core/chat/rows.ts'
import { AttachMenu } from '../composer/AttachMenu.tsx'
import { LocationMenu } from '../composer/LocationMenu.tsx'
import { ForwardPicker } from '../conversations/ForwardPicker.tsx'
import { ThreadSearch } from '../conversations/ThreadSearch.tsx'
import { EmojiPicker } from '../emoji/EmojiPicker.tsx'
import { ConfirmDialog, useKeys } from '../kit/index.ts'
import { ContactPicker } from '../people/ContactPicker.tsx'
import { useChat, useStores } from '../stores.tsx'
import { AnswerFeedbackSheet } from '../thread/overlays/AnswerFeedbackSheet.tsx'
import { ImageViewer } from '../thread/overlays/ImageViewer.tsx'
import { MessageMenu } from '../thread/overlays/MessageMenu.tsx'
import { ReactionsSheet } from '../thread/overlays/ReactionsSheet.tsx'
import { SeenBySheet } from '../thread/overlays/SeenBySheet.tsx'
import { later } from './later.tsx'

const ShareDocumentDialog = later(() => import('../drive/ShareDocumentDialog.tsx'), 'ShareDocumentDialog')

/** Draws what `ThreadOverlayStore` says is open over the conversation. */
export function ThreadOverlays() {
  const { chat, messageActions, reactions, threadOverlays } = useStores()
  const overlay = useStore(threadOverlays, state => state.overlay)
  const isChoosing = useStore(threadOverlays, state => state.selected.length > 0)
  const conversation = useChat(state => findRow(state.conversations, state.activeId))
  const { clearSelection } = threadOverlays.getState()
  const close = () => {
    // What is open when a late answer comes isn't the dialog that waited for it.
    if (threadOverlays.getState().overlay === overlay) threadOverlays.getState().close()
  }
  useKeys({ Escape: clearSelection }, { active: isChoosing })
  if (!overlay || !conversation) return null
  switch (overlay.kind) {
    case 'menu':
      return <MessageMenu message={overlay.message} at={overlay.at} conversation={conversation} />
    case 'emoji':
      return (
        <EmojiPicker
          onPick={emoji => void reactions.toggleReaction(overlay.message.message_seq, emoji)}
          onClose={close}
        />
      )
    case 'reactions':
      return <ReactionsSheet message={overlay.message} onClose={close} />
    case 'seenBy':
      return <SeenBySheet message={overlay.message} conversation={conversation} onClose={close} />
    case 'feedback':
      return <AnswerFeedbackSheet message={overlay.message} onClose={close} />
    case 'image':
      return <ImageViewer image={overlay.image} onClose={close} />
    case 'attach':
      return <AttachMenu conversation={conversation.conversation_id} onClose={close} />
    case 'contact':
      return <ContactPicker onClose={close} />
    case 'document':
      return <ShareDocumentDialog conversation={conversation} onClose={close} />
    case 'place':
      return <LocationMenu onClose={close} />
    case 'forward':
      return <ForwardPicker messages={overlay.messages} onClose={close} />
    case 'search':
      return (
        <ThreadSearch
          conversation={conversation.conversation_id}
          title={conversation.display_title || conversation.title || 'samtalen'}
          onOpen={({ conversation_id: ref, message_seq: seq }) => {
            close()
            void messageActions.jumpToMessage(ref, seq)
          }}
          onClose={close}
        />
      )
    case 'delete':
      return (
        <ConfirmDialog
          title={overlay.seqs.length === 1 ? 'Slette meldingen?' : `Slette ${overlay.seqs.length} meldinger?`}
          message="Den forsvinner for alle i samtalen. Dette kan ikke angres."
          confirmLabel="Slett"
          onConfirm={() => {
            void deleteOwn(overlay.seqs)
            clearSelection()
          }}
          onClose={close}
        />
      )
  }

  /**
   * One after the other, in the order of the thread, whatever is open by then. A failure has its own notice, and the next
   * one still goes.
   */
  async function deleteOwn(seqs: readonly number[]) {
    const { deleteMessage, me, thread } = chat.getState()
    const isCurrent = sameAccount(chat.getState)
    for (const seq of seqs.toSorted((a, b) => a - b)) {
      const message = findMessage(thread?.messages ?? [], seq)
      if (message?.sender_email !== me || message.deleted) continue
      if (!isCurrent()) return
      await deleteMessage(message.conversation_id, seq)
    }
  }
}
