/*
 * Draws the choice of folder and mailbox, either as a standing column or inside a drawer that
 * reuses the same column. What is chosen lives in the mail store: rows read it from there to mark
 * themselves, and a press calls the store's setFolder or selectAccount. With two or more accounts
 * a second list appears; with fewer, a footer shows whose mail it is.
 */
import { useRef, type ReactNode } from 'react'
import { mailFolders } from '../../chat-core/mail/folders.ts'
import { Icon } from '../icons/index.ts'
import type { IconName } from '../icons/index.ts'
import { classes, Pressable, ScrollArea, SectionLabel, Text, useFocusInside, useKeys } from '../kit/index.ts'
import { Avatar } from '../people/Avatar.tsx'
import { useChat, useMail, useStores } from '../stores.tsx'
import styles from './folders.module.css'
import { MailAccountAvatar } from './widgets.tsx'

/** Folders, and mailboxes where there are several. */
export function MailFolderNav({ onCompose, header }: { onCompose?: () => void; header?: ReactNode }) {
  const { mail } = useStores()
  const folder = useMail(state => state.folder)
  const unread = useMail(state => state.status?.unread_count ?? 0)
  const accounts = useMail(state => state.accounts)
  // An empty string stands for all accounts together. Otherwise it is a connection id as text,
  // which is why the rows below compare with String(account.connection_id).
  const chosen = useMail(state => state.account)
  const me = useChat(state => state.me)
  const { selectAccount, setFolder } = mail.getState()
  // Shown only in the footer, so with at most one account. When the list of accounts is empty, the
  // address the chat store keeps as `me` stands in.
  const own = accounts[0]?.connected_email ?? me
  return (
    <ScrollArea className={styles.nav}>
      {header}
      {onCompose && (
        <Pressable className={styles.compose} aria-label="Skriv ny e-post" onPress={onCompose}>
          <Icon name="compose" size={20} /> Skriv
        </Pressable>
      )}
      <nav aria-label="Mapper" className={styles.rows}>
        {mailFolders.map(({ key, label, icon }) => (
          <Row
            key={key}
            icon={<Icon name={icon as IconName} size={20} />}
            label={label}
            count={key === 'inbox' ? unread : 0}
            isChosen={key === folder}
            onPress={() => void setFolder(key)}
          />
        ))}
      </nav>
      {accounts.length > 1 && (
        <nav aria-label="Kontoer" className={classes(styles.rows, styles.accounts)}>
          <SectionLabel label="KONTOER" />
          <Row
            icon={<Icon name="inbox" size={20} />}
            label="Alle kontoer"
            count={0}
            isChosen={chosen === ''}
            onPress={() => void selectAccount('')}
          />
          {accounts.map(account => (
            <Row
              key={account.connection_id}
              icon={<MailAccountAvatar account={account} />}
              label={account.display_name || account.connected_email}
              count={account.unread_count ?? 0}
              isChosen={String(account.connection_id) === chosen}
              onPress={() => void selectAccount(account.connection_id)}
            />
          ))}
        </nav>
      )}
      {accounts.length < 2 && (
        <div className={styles.footer}>
          <Avatar email={own} size={28} />
          <Text size="meta" tone="muted" lines={1}>{own}</Text>
        </div>
      )}
    </ScrollArea>
  )
}

/**
 * A count of 0 draws no badge and sets no aria-label, so the visible label names the row. With
 * 1200 the badge says 999+, while the aria-label still gives the full number, "1200 uleste".
 */
function Row({ icon, label, count, isChosen, onPress }: {
  icon: ReactNode
  label: string
  count: number
  isChosen: boolean
  onPress: () => void
}) {
  return (
    <Pressable
      className={classes(styles.row, isChosen && styles.chosen)}
      aria-current={isChosen || undefined}
      aria-label={count > 0 ? `${label}, ${count} uleste` : undefined}
      onPress={onPress}
    >
      <span className={styles.icon}>{icon}</span>
      <Text lines={1} className={styles.label}>{label}</Text>
      {count > 0 && <span className={styles.count}>{count > 999 ? '999+' : count}</span>}
    </Pressable>
  )
}

/** The folders over a narrow screen. */
export function MailFolderDrawer({ brand }: { brand?: ReactNode }) {
  const { mail } = useStores()
  const panel = useRef<HTMLDivElement>(null)
  // Whether the drawer is there is decided by drawerOpen in the store, which MailScreen reads to
  // mount it, so closing means writing that flag. Escape and the backdrop both come through here.
  const close = () => mail.getState().setDrawer(false)
  useFocusInside(panel)
  useKeys({ Escape: close }, { modal: true })
  return (
    <div className={styles.drawer}>
      <div ref={panel} className={styles.panel} role="dialog" aria-label="E-post" tabIndex={-1}>
        <MailFolderNav
          header={(
            <div className={styles.title}>
              <Text as="h2" size="sectionTitle">E-post</Text>
              {brand}
            </div>
          )}
        />
      </div>
      <Pressable className={styles.backdrop} aria-label="Lukk mappene" onPress={close} />
    </div>
  )
}
