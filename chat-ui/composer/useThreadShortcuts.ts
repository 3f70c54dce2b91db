import { useEffect, type RefObject } from 'react'
import { canEditMessage } from '../../chat-core/chat/messageActions.ts'
import { findRow } from '../../chat-core/chat/rows.ts'
import { formatMessagesForCopy } from '../../chat-core/text/copying.ts'
import { useHost, type Host } from '../host.tsx'
import { shortcutFromEvent, type ShortcutId } from '../shell/shortcuts.ts'
import { useStores, type Stores } from '../stores.tsx'

/**
 * Acts on the shortcuts that belong to the open conversation, whose `foot` that is. Escape goes through `useKeys`, as
 * everywhere.
 */
export function useThreadShortcuts(foot: RefObject<HTMLElement | null>): void {
  const stores = useStores()
  const host = useHost()
  useEffect(() => {
    const listen = (event: KeyboardEvent) => {
      if (event.defaultPrevented || event.isComposing) return
      // What is typed in a dialog over the conversation is the dialog's.
      if (event.target instanceof Element && event.target.closest('[aria-modal]')) return
      const shortcut = shortcutFromEvent(event)
      // Other empty fields aren't the composer: a card's, and that of Nuvra beside the conversation.
      if (shortcut?.id === 'edit-last' && !foot.current?.contains(event.target as Node)) return
      if (shortcut?.owner === 'thread' && act(shortcut.id, stores, host)) event.preventDefault()
    }
    document.addEventListener('keydown', listen, true)
    return () => document.removeEventListener('keydown', listen, true)
  }, [stores, host, foot])
}

/** Answers whether there was anything to do. */
function act(id: ShortcutId, { chat, composer, threadOverlays }: Stores, { copyText }: Host): boolean {
  const { activeId, conversations, me, thread } = chat.getState()
  const messages = thread?.messages ?? []
  switch (id) {
    case 'edit-last': {
      const row = findRow(conversations, activeId)
      const last = row && messages.findLast(message => canEditMessage(message, row, me))
      if (!last || composer.getState().editing) return false
      composer.getState().setEditing(last)
      return true
    }
    case 'copy-selection': {
      const { clearSelection, selected } = threadOverlays.getState()
      if (selected.length === 0 || !copyText || hasSelectedText()) return false
      void copyText(formatMessagesForCopy(messages.filter(message => selected.includes(message.message_seq))))
      clearSelection()
      return true
    }
    case 'search-thread':
      if (!activeId) return false
      threadOverlays.getState().show({ kind: 'search' })
      return true
    default:
      return false
  }
}

function hasSelectedText(): boolean {
  const field = document.activeElement
  const isTextField = field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement
  return Boolean(getSelection()?.toString()) || (isTextField && field.selectionStart !== field.selectionEnd)
}
