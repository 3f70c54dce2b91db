import type { Message, PendingMessage } from '../../chat-core/api/types.ts'
import { continuesRun, isPendingRow, type ThreadRow } from '../../chat-core/chat/merging.ts'
import { daySeparatorLabel, isSameDay } from '../../chat-core/text/dates.ts'

export type MessageListRow =
  | { kind: 'day'; key: string; label: string }
  /** `leading`: the first of a run by one sender, which carries the name. */
  | { kind: 'message'; key: string; row: ThreadRow; mine: boolean; leading: boolean }

export const rowTime = (row: ThreadRow): string => (isPendingRow(row) ? row.createdAt : row.created_at)

/** What the list draws: messages in runs, with a line between two days. */
export function messageRows(
  messages: readonly Message[],
  pending: readonly PendingMessage[],
  me: string,
): MessageListRow[] {
  const rows: MessageListRow[] = []
  let earlier: ThreadRow | undefined
  const add = (row: ThreadRow) => {
    const time = rowTime(row)
    const newDay = !earlier || !isSameDay(rowTime(earlier), time)
    if (newDay) rows.push({ kind: 'day', key: `day-${time || rows.length}`, label: daySeparatorLabel(time) })
    const isPending = isPendingRow(row)
    rows.push({
      kind: 'message',
      key: isPending ? `p-${row.clientToken}` : `m-${row.message_seq}`,
      row,
      mine: isPending || row.sender_email === me,
      leading: newDay || !continuesRun(earlier!, row, me),
    })
    earlier = row
  }
  messages.forEach(add)
  pending.forEach(add)
  return rows
}
