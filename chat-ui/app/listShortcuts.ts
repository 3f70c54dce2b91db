import { useEffect } from 'react'
import type { ConversationRef } from '../../chat-core/api/types.ts'
import { listedConversations } from '../conversations/listed.ts'
import { shortcutFromEvent, type PressedShortcut } from '../shell/shortcuts.ts'
import { useStores, type Stores } from '../stores.tsx'

/** Acts on the shortcuts that work everywhere: those of the conversation list, the settings and the help. */
export function useListShortcuts(): void {
  const stores = useStores()
  useEffect(() => {
    const listen = (event: KeyboardEvent) => {
      if (event.defaultPrevented || event.isComposing) return
      const shortcut = shortcutFromEvent(event)
      if (shortcut?.owner !== 'list') return
      // Files knows these keys too, and moving through a list that isn't on the screen helps nobody.
      const isArrow = event.key.startsWith('Arrow') && !event.altKey
      if (isArrow && stores.shell.getState().tab !== 'chats') return
      if (act(shortcut, stores)) event.preventDefault()
    }
    document.addEventListener('keydown', listen, true)
    return () => document.removeEventListener('keydown', listen, true)
  }, [stores])
}

/** Answers whether there was anything to do. */
function act({ id, n = 0 }: PressedShortcut, stores: Stores): boolean {
  const { close, overlays, show } = stores.shell.getState()
  switch (id) {
    case 'previous-conversation':
      return openNeighbour(stores, -1)
    case 'next-conversation':
      return openNeighbour(stores, 1)
    case 'cycle-previous':
      return openNeighbour(stores, -1, true)
    case 'cycle-next':
      return openNeighbour(stores, 1, true)
    case 'open-nth':
      return open(stores, listedConversations(stores)[n - 1]?.conversation_id)
    case 'settings':
      show({ kind: 'settings', section: 'varsler' })
      return true
    case 'shortcuts-help':
      if (overlays.some(({ kind }) => kind === 'shortcuts')) close('shortcuts')
      else show({ kind: 'shortcuts' })
      return true
    default:
      return false
  }
}

/** With no conversation open, the way up begins at the last and the way down at the first. */
function openNeighbour(stores: Stores, step: 1 | -1, around = false): boolean {
  const refs = listedConversations(stores).map(row => row.conversation_id)
  const at = refs.findIndex(ref => ref === stores.chat.getState().activeId)
  const next = at < 0 ? (step > 0 ? 0 : refs.length - 1) : at + step
  return open(stores, refs[around ? (next + refs.length) % refs.length : next])
}

function open({ chat }: Stores, ref: ConversationRef | undefined): boolean {
  if (ref) void chat.getState().openConversation(ref)
  return ref !== undefined
}
