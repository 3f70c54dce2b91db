import { sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import type { Clock } from '../clock.ts'
import type { NoticeStore } from '../notices/notices.ts'
import type { ChatCache } from '../storage/chatCache.ts'
import type { ChangeQueue } from './changeQueue.ts'
import type { Line } from './sending.ts'
import type { MailStore } from './state.ts'

/** What the parts of the mail store share. */
export type MailWorld = {
  get: MailStore['getState']
  set: MailStore['setState']
  chat: ChatStore['getState']
  cache: ChatCache
  clock: Clock
  line: Line
  notices: NoticeStore
  /** Each account begins with an empty one. */
  changes: () => ChangeQueue
}

/** The account's client, and a test for after a wait. */
export function callerOf({ chat }: Pick<MailWorld, 'chat'>) {
  return { client: chat().client, isCurrent: sameAccount(chat) }
}
