import { useEffect } from 'react'
import { environmentFor } from '../../chat-core/api/environments.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { Avatar } from '../conversations/Avatar.tsx'
import { Icon } from '../icons/index.ts'
import { classes, Pressable, Sheet, SheetItem, Text } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import styles from './AccountMenu.module.css'
import type { OverlayProps } from './overlays.tsx'

export function AccountMenu({ anchor, onClose }: OverlayProps<'accountMenu'>) {
  const { chat } = useStores()
  const choose = (action: () => void) => () => {
    onClose()
    action()
  }
  return (
    <Sheet role="menu" accessibilityLabel="Konto og innstillinger" anchor={anchor} onClose={onClose}>
      <AccountSwitcherList onDone={onClose} />
      <SheetItem
        icon="add-account"
        label="Legg til konto"
        onPress={choose(() => chat.getState().beginAddAccount())}
      />
      <SheetItem icon="signout" label="Logg ut" danger onPress={choose(() => void chat.getState().signOut())} />
    </Sheet>
  )
}

/** Every signed-in account; pressing one opens it. */
export function AccountSwitcherList({ onDone }: { onDone?: () => void }) {
  const { chat, notices } = useStores()
  const accounts = useChat(state => state.accounts)
  const activeAccount = useChat(state => state.activeAccount)
  const unread = useChat(state => state.accountUnread)
  useEffect(() => void chat.getState().refreshAccountBadges(), [chat])

  function choose(index: number) {
    if (index !== activeAccount) {
      chat.getState().switchAccount(index).catch((failure: Error) => {
        notices.getState().show({ key: 'account', text: failure.message, tone: 'error', retrying: false })
      })
    }
    onDone?.()
  }
  return (
    <div className={styles.accounts}>
      {accounts.map(({ baseUrl, me }, index) => {
        const name = displayNameFromEmail(me)
        const environment = environmentFor(baseUrl)?.label
        const active = index === activeAccount
        const count = unread[index] ?? 0
        return (
          <Pressable
            key={`${baseUrl}|${me}`}
            className={classes(styles.account, active && styles.active)}
            aria-label={`${name}, ${environment ?? baseUrl}${active ? ', aktiv konto' : ''}${count ? `, ${count} uleste` : ''}`}
            aria-pressed={active}
            data-sheet-item
            onPress={() => choose(index)}
          >
            <Avatar email={me} size={28} />
            <span className={styles.who}>
              <Text as="div" lines={1} weight={active ? '700' : '400'}>{name}</Text>
              <Text as="div" lines={1} size="meta" tone="muted">
                {environment ?? baseUrl.replace(/^https?:\/\//, '')} · {me}
              </Text>
            </span>
            {count > 0 ? <span className={styles.count}>{count}</span> : active && <Icon name="check" size={16} />}
          </Pressable>
        )
      })}
    </div>
  )
}
