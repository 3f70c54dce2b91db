/** What the actions on threads do to lists, records and counts. */
import type { MailAction, MailFolder, MailThread } from '../api/mail.ts'

/**
 * The pairs point both ways, so inverting twice gives the first action again. An action added to
 * `MailAction` fails to compile until it has an entry here.
 */
export const inverseAction: Readonly<Record<MailAction, MailAction>> = {
  archive: 'unarchive',
  unarchive: 'archive',
  trash: 'restore',
  restore: 'trash',
  star: 'unstar',
  unstar: 'star',
  read: 'unread',
  unread: 'read',
}

/**
 * The count decides first. With 0 or no count, an inbound thread without `read_at` is still
 * unread, while an outbound one is not.
 */
export const isUnreadThread = ({ direction, read_at, unread_count = 0 }: MailThread) =>
  unread_count > 0 || (!read_at && direction === 'inbound')

/**
 * Gives a changed copy and leaves the thread it got alone. Moves change no field, so they return
 * the same object.
 */
export function threadAfter(thread: MailThread, action: MailAction, now: string): MailThread {
  switch (action) {
    case 'star':
      return { ...thread, starred: true }
    case 'unstar':
      return { ...thread, starred: false }
    case 'read':
      // A thread that was read before keeps its first time.
      return { ...thread, unread_count: 0, read_at: thread.read_at || now }
    case 'unread':
      // At least 1, so that the thread looks unread: 0 becomes 1, while 3 stays 3.
      return { ...thread, unread_count: Math.max(1, thread.unread_count ?? 0), read_at: null }
    default:
      return thread
  }
}

/** Whether the threads leave the folder that is shown. */
export function leavesFolder(action: MailAction, folder: MailFolder): boolean {
  switch (action) {
    case 'archive':
      return folder !== 'archived'
    case 'trash':
      return folder !== 'trash'
    case 'unarchive':
      return folder === 'archived'
    case 'restore':
      return folder === 'trash'
    case 'read':
      return folder === 'unread'
    default:
      return false
  }
}

/** How the count of all unread mail changes. */
export function unreadChange(threads: readonly MailThread[], action: MailAction, folder: MailFolder): number {
  // Sums messages, not threads: counts of 2, none and 3 give 5, and 'read' then answers -5.
  const unread = threads.reduce((sum, thread) => sum + (thread.unread_count ?? 0), 0)
  switch (action) {
    case 'read':
      return -unread
    case 'unread':
      // Matches `threadAfter`, which raises an empty count to 1. Threads with counts 0, none and 2
      // add 2, since the last one is unread already.
      return threads.filter(thread => !thread.unread_count).length
    case 'archive':
    case 'trash':
      return folder === 'inbox' || folder === 'unread' ? -unread : 0
    case 'unarchive':
    case 'restore':
      return unread
    default:
      return 0
  }
}

const NOTICES: Readonly<Partial<Record<MailAction, readonly [one: string, many: string]>>> = {
  archive: ['Arkivert', 'arkivert'],
  trash: ['Flyttet til papirkurven', 'flyttet til papirkurven'],
  unarchive: ['Flyttet til innboksen', 'flyttet til innboksen'],
  restore: ['Flyttet til innboksen', 'flyttet til innboksen'],
  read: ['Merket som lest', 'merket som lest'],
  unread: ['Merket som ulest', 'merket som ulest'],
}

/** '' where nobody needs to be told. */
export function mailActionNotice(action: MailAction, count: number): string {
  // Starring has no entry, so both texts are empty and the answer is ''.
  const [one, many] = NOTICES[action] ?? ['', '']
  // Archiving 3 threads gives "3 samtaler arkivert", archiving one gives "Arkivert".
  return count > 1 && many ? `${count} samtaler ${many}` : one
}
