import type { MailMessage } from '../api/mail.ts'

export type FoldedThreadItem =
  | { kind: 'message'; message: MailMessage; open: boolean }
  /** Stands for messages that were read long ago. */
  | { kind: 'fold'; count: number; ids: string[] }

export type FoldState = {
  /** Messages that the person opened and closed. */
  expanded: ReadonlySet<string>
  collapsed: ReadonlySet<string>
  unfolded: boolean
}

export const isUnreadMessage = ({ direction, read_at }: MailMessage) => direction === 'inbound' && !read_at

/** What to draw of a thread: the newest message and unread ones open, and long runs of old ones as one line. */
export function foldThreadMessages(messages: readonly MailMessage[], state: FoldState): FoldedThreadItem[] {
  const newest = messages.at(-1)
  const items: FoldedThreadItem[] = []
  let run: MailMessage[] = []
  const endRun = () => {
    if (run.length >= 4 && !state.unfolded) {
      items.push({ kind: 'fold', count: run.length, ids: run.map(message => String(message.email_id)) })
    } else {
      items.push(...run.map(message => ({ kind: 'message', message, open: false }) as const))
    }
    run = []
  }
  for (const message of messages) {
    const id = String(message.email_id)
    const wantsOpen = message === newest || isUnreadMessage(message) || state.expanded.has(id)
    const open = wantsOpen && !state.collapsed.has(id)
    if (open || message === newest) {
      endRun()
      items.push({ kind: 'message', message, open })
    } else {
      run.push(message)
    }
  }
  endRun()
  return items
}
