/*
 * Fills the anchored account menu: the signed-in accounts first, then the entries that lead on to
 * other overlays, and signing out last. Those entries close the open menus through the shell store
 * before they act. The account list is exported separately and closes its surroundings only
 * through `onDone`. It reads and switches accounts in the chat store, and a failed switch becomes
 * a notice, because the menu may be gone by then.
 */
import { useEffect } from 'react'
import { errorText } from '../../chat-core/api/errorText.ts'
import type { Overlay, OverlayProps } from '../../chat-core/shell/shell.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { Icon } from '../icons/index.ts'
import { classes, MenuEntry, Pressable, Sheet, SheetItem, Text } from '../kit/index.ts'
import { Avatar } from '../people/Avatar.tsx'
import { useChat, useStores } from '../stores.tsx'
import styles from './AccountMenu.module.css'
import { environmentName } from './EnvironmentBadge.tsx'
import { signOut } from './signOut.ts'

export function AccountMenu({ anchor, onClose }: OverlayProps<'accountMenu'>) {
  const stores = useStores()
  const { chat, shell } = stores
  const me = useChat(state => state.me)
  const companies = useChat(state => state.companies)
  // A slug, not a name. The menu looks the name up in `companies` and shows the slug itself if the
  // list doesn't hold it. The entry appears only from two companies up.
  const company = useChat(state => state.company)
  // Returns a handler and runs nothing yet, so `open({ kind: 'invite' })` in the markup only
  // prepares the press. Closing comes first, so that `closeMenus` can't act on an overlay that the
  // action has just shown.
  const choose = (action: () => void) => () => {
    shell.getState().closeMenus()
    action()
  }
  const open = (overlay: Overlay) => choose(() => shell.getState().show(overlay))
  return (
    <Sheet role="menu" accessibilityLabel="Konto og innstillinger" anchor={anchor} onClose={onClose}>
      <AccountSwitcherList onDone={onClose} />
      <SheetItem icon="person" label="Min profil" onPress={open({ kind: 'contactCard', email: me })} />
      <SheetItem
        icon="settings"
        label="Innstillinger"
        hint="Varsler, utseende, sikkerhet og enheter"
        onPress={open({ kind: 'settings' })}
      />
      <SheetItem
        icon="add-account"
        label="Legg til konto"
        onPress={choose(() => chat.getState().beginAddAccount())}
      />
      {companies.length > 1 && (
        <SheetItem
          icon="company"
          label={`Selskap: ${companies.find(({ slug }) => slug === company)?.name ?? company}`}
          hint="Bytt selskap, eller opprett et nytt"
          onPress={open({ kind: 'companyPicker', request: { mode: 'home' } })}
        />
      )}
      <SheetItem icon="invite" label="Inviter til Zelto" onPress={open({ kind: 'invite' })} />
      <SheetItem icon="signout" label="Logg ut" danger onPress={choose(() => void signOut(stores))} />
    </Sheet>
  )
}

/** Every signed-in account; pressing one opens it. */
export function AccountSwitcherList({ onDone }: { onDone?: () => void }) {
  const { chat, notices } = useStores()
  // The position in this list identifies an account: `activeAccount`, the unread counts and
  // `switchAccount` all go by the same index. Keep the order as it is when drawing.
  const accounts = useChat(state => state.accounts)
  const activeAccount = useChat(state => state.activeAccount)
  const unread = useChat(state => state.accountUnread)
  // `void` drops the result, because React takes whatever an effect returns for its cleanup
  // function.
  useEffect(() => void chat.getState().refreshAccountBadges(), [chat])

  function choose(index: number) {
    // Pressing the active account switches nothing, but still calls `onDone`, so the menu closes
    // either way.
    if (index !== activeAccount) {
      chat.getState().switchAccount(index).catch((failure: unknown) => {
        const text = errorText(failure, 'Kunne ikke bytte konto. Prøv igjen.')
        notices.getState().show({ key: 'account', text, tone: 'error', retrying: false })
      })
    }
    // Doesn't wait for the switch.
    onDone?.()
  }
  return (
    <div className={styles.accounts}>
      {accounts.map(({ baseUrl, me }, index) => {
        const name = displayNameFromEmail(me)
        const active = index === activeAccount
        // An account without a count yet is treated as 0, which leaves out both the number and its
        // spoken part.
        const count = unread[index] ?? 0
        return (
          <MenuEntry key={`${baseUrl}|${me}`}>
            <Pressable
              className={classes(styles.account, active && styles.active)}
              aria-label={[
                name,
                environmentName(baseUrl),
                active && 'aktiv konto',
                count > 0 && `${count} uleste`,
              ].filter(Boolean).join(', ')}
              aria-pressed={active}
              data-sheet-item
              onPress={() => choose(index)}
            >
              <Avatar email={me} size={28} />
              <span className={styles.who}>
                <Text as="div" lines={1} weight={active ? '700' : '400'}>{name}</Text>
                <Text as="div" lines={1} size="meta" tone="muted">{environmentName(baseUrl)} · {me}</Text>
              </span>
              {count > 0 ? <span className={styles.count}>{count}</span> : active && <Icon name="check" size={16} />}
            </Pressable>
          </MenuEntry>
        )
      })}
    </div>
  )
}
