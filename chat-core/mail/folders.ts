/*
 * Holds the mail folders with their Norwegian labels and icons, and finds the label for a key.
 */
import type { MailFolder } from '../api/mail.ts'

/** In the order in which people see them. */
export const mailFolders = [
  { key: 'inbox', label: 'Innboks', icon: 'inbox' },
  { key: 'unread', label: 'Uleste', icon: 'mail-unread' },
  { key: 'starred', label: 'Stjernemerket', icon: 'star' },
  { key: 'sent', label: 'Sendt', icon: 'send' },
  { key: 'archived', label: 'Arkiv', icon: 'archive' },
  { key: 'trash', label: 'Papirkurv', icon: 'delete' },
] as const satisfies readonly { key: MailFolder; label: string; icon: string }[]

/**
 * A key that isn't in the list gets the label of the first entry, "Innboks".
 */
export const folderLabel = (folder: MailFolder): string =>
  (mailFolders.find(({ key }) => key === folder) ?? mailFolders[0]).label
