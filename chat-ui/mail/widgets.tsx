import type { ReactNode } from 'react'
import type { MailAccount, MailAction, MailFolder } from '../../chat-core/api/mail.ts'
import type { IconName } from '../icons/index.ts'
import { initialsFor } from '../../chat-core/text/names.ts'
import { classes, IconButton, IconTile, Middle, Text } from '../kit/index.ts'
import { Avatar } from '../people/Avatar.tsx'
import styles from './widgets.module.css'

export function MailStarToggle({ starred, onPress, size = 40, tabIndex }: {
  starred: boolean
  onPress: () => void
  size?: number
  tabIndex?: number
}) {
  return (
    <IconButton
      icon={starred ? 'star-filled' : 'star'}
      label={starred ? 'Fjern stjerne' : 'Stjernemerk'}
      size={size}
      iconSize={size > 36 ? 22 : 18}
      aria-pressed={starred}
      className={starred ? styles.starred : undefined}
      tabIndex={tabIndex}
      onPress={onPress}
    />
  )
}

export function MailEmptyState({ icon, title, text, framed, children }: {
  icon: IconName
  title: string
  text?: string
  framed?: boolean
  children?: ReactNode
}) {
  return (
    <Middle>
      <div className={classes(styles.empty, framed && styles.framed)}>
        <IconTile round icon={icon} size={72} iconSize={32} tone="muted" />
        <Text as="h2" size="sectionTitle">{title}</Text>
        {text && <Text as="p" tone="muted">{text}</Text>}
        {children}
      </div>
    </Middle>
  )
}

/** A mailbox in its own colour. */
export function MailAccountAvatar({ account: { color, connected_email: email }, size = 24 }: {
  account: MailAccount
  size?: number
}) {
  if (!color) return <Avatar email={email} size={size} />
  return (
    <span aria-hidden className={styles.mailbox} style={{ width: size, height: size, background: color }}>
      {initialsFor(email)}
    </span>
  )
}

/** The way out of the folder, or back into the inbox. */
export function folderAction(folder: MailFolder): { action: MailAction; label: string; icon: IconName } {
  if (folder === 'archived') return { action: 'unarchive', label: 'Flytt til innboksen', icon: 'inbox' }
  if (folder === 'trash') return { action: 'restore', label: 'Gjenopprett', icon: 'unarchive' }
  return { action: 'archive', label: 'Arkiver', icon: 'archive' }
}
