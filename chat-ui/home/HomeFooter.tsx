/*
 * Ends the home page with links that open overlays through the shell store, and with the address
 * of the server the session belongs to.
 */
import type { Overlay } from '../../chat-core/shell/shell.ts'
import { Pressable, Text } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import styles from './HomeFooter.module.css'

/**
 * Entries marked `later` are left out on the first run, which leaves just the shortcuts there. The
 * label doubles as the React key, so it must be unique.
 */
const links: readonly { label: string; opens: Overlay; later?: boolean }[] = [
  { label: 'Hurtigtaster', opens: { kind: 'shortcuts' } },
  { label: 'Inviter til Zelto', opens: { kind: 'invite' }, later: true },
  { label: 'Varsler og lyd', opens: { kind: 'settings', section: 'varsler' }, later: true },
]

/** `isFirstRun`: only what helps on the first day. */
export function HomeFooter({ isFirstRun }: { isFirstRun?: boolean }) {
  const { shell } = useStores()
  // Undefined without a session; the stamp is then drawn with no text.
  const address = useChat(state => state.session?.baseUrl)
  return (
    <footer className={styles.footer}>
      {links.filter(({ later }) => !later || !isFirstRun).map(({ label, opens }) => (
        <Pressable key={label} className={styles.link} onPress={() => shell.getState().show(opens)}>{label}</Pressable>
      ))}
      <Text size="meta" tone="faint" className={styles.stamp}>{address}</Text>
    </footer>
  )
}
