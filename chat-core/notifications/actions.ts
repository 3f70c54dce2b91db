import { accountId } from '../../common/account.ts'
import { clientForSession, ZeltoHttpError } from '../api/client.ts'
import { sameEnvironment } from '../api/environments.ts'
import { parseConversationLink } from '../api/refs.ts'
import { postReadUpTo } from '../api/teamChat.ts'
import type { Session } from '../api/types.ts'
import { openAccount } from '../chat/accountChange.ts'
import { isPermanentSendFailure } from '../chat/outbox.ts'
import type { ChatStore } from '../chat/state.ts'
import { createWriteAs, type Writing } from '../chat/writing.ts'
import type { Clock } from '../clock.ts'
import type { Feed } from '../feed/feed.ts'
import type { SecureEngine } from '../secure/engine.ts'

/** What a shown notification carries; it comes back from outside the page, so nothing in it is certain. */
export type NotificationData = Readonly<Record<string, unknown>>

/** What the caller has to do: nothing for a ref, which is open or dealt with; a page to show for a url. */
export type NotificationOutcome = { ref?: string; url?: string }

export type NotificationActions = {
  /**
   * Does what the person chose on a notification: `open`, `reply` with a text, `ack` for a post of the feed; any other
   * marks the message read. Rejects with a text for the person, or without any.
   */
  handleNotificationAction(
    data: NotificationData,
    action: string,
    text: string,
    id: string,
  ): Promise<NotificationOutcome>
}

type World = { secure: SecureEngine; feed: Feed; clock?: Clock }

export function createNotificationActions(
  chat: ChatStore,
  { secure, feed, clock }: World,
): NotificationActions {
  const writeAs = createWriteAs(chat, { secure, clock })

  async function open(account: Session, link: string): Promise<NotificationOutcome> {
    await openAccount(chat, account)
    const { baseUrl } = account
    const conversation = parseConversationLink(link, baseUrl)
    if (conversation) {
      await chat.getState().openConversation(conversation.ref)
      return { ref: conversation.ref }
    }
    if (!link || feed.open(link, baseUrl)) return {}
    return link.startsWith('https:') && sameEnvironment(link, baseUrl) ? { url: link } : {}
  }

  return {
    async handleNotificationAction(data, action, text, id) {
      const { accounts, client: like } = chat.getState()
      const session = accounts[notificationAccountIndex(data, accounts)]
      if (!session) throw new Error('Logg inn på kontoen varselet tilhører.')
      const client = clientForSession(session, like)

      if (action === 'ack') {
        const [company, post] = [textOf(data.company_slug), textOf(data.post_id)]
        if (!company || !post) throw new Error('Varselet mangler innlegget.')
        await feed.acknowledge(client, company, post)
        return { ref: post }
      }

      const address = textOf(data.url)
      const link = address && URL.canParse(address, session.baseUrl) ? new URL(address, session.baseUrl).href : ''
      if (action === 'open') return open(session, link)

      const conversation = parseConversationLink(link, session.baseUrl)
      const seq = Number(data.message_seq ?? conversation?.seq)
      if (!conversation || !Number.isSafeInteger(seq) || seq <= 0) {
        throw new Error('Varselet mangler en gyldig melding.')
      }
      const { ref } = conversation
      if (action === 'reply') {
        if (!text.trim()) return {}
        // The same answer may come twice; the server knows it by its token.
        const answer: Writing = { ref, text: text.trim(), clientToken: `notification:${id}`, replyToSeq: seq }
        try {
          await writeAs(session, answer)
        } catch (error) {
          const { sendTo, session: open } = chat.getState()
          const mayWait = error instanceof ZeltoHttpError && !isPermanentSendFailure(error)
          if (!mayWait || !open || accountId(open) !== accountId(session)) throw error
          // The notification is gone, and the words would be with it.
          await sendTo(ref, answer.text, answer.clientToken, seq)
          return { ref }
        }
      }
      const reading = postReadUpTo(client, ref, seq)
      // An answer has arrived, whatever becomes of this: nobody shall write it again.
      await (action === 'reply' ? reading.catch(() => undefined) : reading)
      return { ref }
    },
  }
}

/** The place of the notification's account, or -1. */
export function notificationAccountIndex(data: NotificationData, accounts: readonly Session[]): number {
  const { server_url: baseUrl, account_email: me } = data
  if (typeof baseUrl !== 'string' || typeof me !== 'string') return -1
  return accounts.findIndex(account => accountId(account) === accountId({ baseUrl, me }))
}

const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '')
