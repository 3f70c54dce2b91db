import { useEffect } from 'react'
import { listedConversations } from '../conversations/listed.ts'
import { ScrollArea, Sheet, SheetItem, Text } from '../kit/index.ts'
import { useStores, type Stores } from '../stores.tsx'
import styles from './KeyboardShortcuts.module.css'
import type { OverlayProps } from './overlays.tsx'
import { isMacPlatform, shortcutFromEvent, shortcutHelpRows, type PressedShortcut } from './shortcuts.ts'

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
  const at = refs.indexOf(stores.chat.getState().activeId ?? '')
  const next = at < 0 ? (step > 0 ? 0 : refs.length - 1) : at + step
  return open(stores, refs[around ? (next + refs.length) % refs.length : next])
}

function open({ chat }: Stores, ref: string | undefined): boolean {
  if (ref) void chat.getState().openConversation(ref)
  return ref !== undefined
}

export function ShortcutsHelpDialog({ onClose }: OverlayProps<'shortcuts'>) {
  return (
    <Sheet dialog role="dialog" title="Hurtigtaster" onClose={onClose}>
      <ScrollArea label="Alle hurtigtaster" className={styles.help}><ShortcutsTable /></ScrollArea>
      <SheetItem label="Lukk" onPress={onClose} />
    </Sheet>
  )
}

export function ShortcutsTable() {
  const mac = isMacPlatform()
  return (
    <>
      {shortcutHelpRows(mac).map(({ group, rows }) => (
        <section key={group} className={styles.group}>
          <h3 className={styles.heading}>{group}</h3>
          <ul>
            {rows.map(({ id, label, keys }) => (
              <li key={id} className={styles.row} aria-label={`${label}: ${keys.join(' eller ')}`}>
                <span className={styles.label}>{label}</span>
                <span className={styles.keys}>
                  {keys.map((key, index) => (
                    <span key={key}>
                      {index > 0 && <span className={styles.or}>/</span>}
                      <kbd className={styles.key}>{key}</kbd>
                    </span>
                  ))}
                </span>
              </li>
            ))}
          </ul>
        </section>
      ))}
      <Text as="p" size="secondary" tone="muted" className={styles.note}>
        {mac ? '⌘K og ⌘N' : 'Ctrl+K og Ctrl+N'} ligger i menylinjen. Enter og Shift+Enter er skrivefeltets egne.
      </Text>
    </>
  )
}
