import type { Conversation, Message } from '../api/types.ts'
import { runWithConcurrency } from '../chat/flights.ts'
import type { Account } from './account.ts'
import { isSecureConversation, mentionsIn, securePlaceholder } from './conversations.ts'
import { base64Decode, base64Encode, utf8Decode, utf8Encode } from './encoding.ts'
import type { SecureAccount, SecureRecord } from './engine.ts'
import { isSecureEnvelope } from './envelope.ts'
import { openMessage, sealMessage } from './messages.ts'
import { ensurePeers } from './peers.ts'
import { openRandomNonce, sealRandomNonce } from './primitives.ts'

const SEARCH_HITS = 30
const SHORTEST_QUERY = 2
/** Keeps an unsent text from passing for anything else that is sealed under the same key. */
const UNSENT = utf8Encode('unsent')

/** The secure side of an account whose keys are loaded. `tryAgain` has unreadable messages tried once more. */
export function createSecureAccount(account: Account, tryAgain: () => void): SecureAccount {
  const { ring, me, stay, changed } = account
  const { records } = ring
  /** Starts that made us ask the directory again. */
  const questioned = new Set<string>()

  function keep(ref: string, seq: number, record: SecureRecord): void {
    const messages = records.get(ref) ?? new Map<number, SecureRecord>()
    records.set(ref, messages.set(seq, record))
  }

  function read(ref: string, message: Message): SecureRecord | null {
    const kept = records.get(ref)?.get(message.message_seq)
    if (kept) return kept
    const opening = openMessage(account, message)
    if (opening.kind === 'doubtful') void question(message, opening.start.ek)
    if (opening.kind !== 'opened') return null
    const record = { ...opening.content, sender: message.sender_email, at: message.created_at }
    keep(ref, message.message_seq, record)
    return record
  }

  /** Either the sender's device has a new key since we last asked, or somebody else writes in its name. */
  async function question(message: Message, start: string): Promise<void> {
    if (!account.client || questioned.has(start)) return
    questioned.add(start)
    try {
      await ensurePeers(account, account.client, message.sender_email, message.message_seq - 1)
      tryAgain()
    } catch {
      // The message stays unreadable until it is merged once more, and we ask again.
      questioned.delete(start)
    }
  }

  return {
    ready: true,

    async encryptForConversation(client, conversation, text) {
      const members = membersOf(conversation)
      if (!isSecureConversation(conversation) || members.length === 0) {
        throw new Error('secure: not a full row of a secure conversation')
      }
      const bound = account.bind(client)
      const afterSeq = conversation.last_message_seq ?? 0
      const people = [...new Set([me, ...members])]
      const devices = await runWithConcurrency(people, async email =>
        (await ensurePeers(account, bound, email, afterSeq)).map(({ deviceId }) => ({ email, deviceId })),
      )
      const mentions = mentionsIn(text, members)
      const ciphertext = sealMessage(ring, { text, mentions }, devices.flat())
      changed()
      // Once the envelope is out, a restart with the state of before would use its keys a second time.
      await stay(account.file.save())
      return { ciphertext, ...(mentions.length > 0 && { mentions }) }
    },

    retryKeys(conversation) {
      for (const member of membersOf(conversation)) account.refusedUntil.delete(member)
    },

    decryptMessages(ref, messages) {
      const before = records.get(ref)?.size ?? 0
      for (const message of messages) {
        if (message.deleted) records.get(ref)?.delete(message.message_seq)
      }
      const rows = messages.map(message => {
        if (message.deleted || !isSecureEnvelope(message.ciphertext)) return message
        return withText(message, read(ref, message))
      })
      if ((records.get(ref)?.size ?? 0) !== before) changed()
      return rows.some((row, index) => row !== messages[index]) ? rows : messages
    },

    recordOwn(ref, seq, record) {
      keep(ref, seq, record)
      changed()
    },

    forgetMessage(ref, seq) {
      if (records.get(ref)?.delete(seq)) changed()
    },

    securePreview(conversation) {
      const placeholder = securePlaceholder(conversation)
      const seq = conversation.last_message_seq ?? 0
      return placeholder && (records.get(conversation.conversation_id)?.get(seq)?.text ?? placeholder)
    },

    search(query, ref) {
      const wanted = query.trim().toLowerCase()
      if (wanted.length < SHORTEST_QUERY) return []
      const searched = ref === undefined ? [...records] : [[ref, records.get(ref) ?? new Map()] as const]
      return searched
        .flatMap(([conversationRef, messages]) =>
          Array.from(messages, ([seq, record]) => ({ conversationRef, seq, record })),
        )
        .filter(({ record }) => record.text.toLowerCase().includes(wanted))
        .sort((a, b) => compare(b.record.at, a.record.at))
        .slice(0, SEARCH_HITS)
    },

    sealUnsent: text => base64Encode(sealRandomNonce(localKey(), utf8Encode(text), UNSENT)),

    openUnsent(sealed) {
      const text = openRandomNonce(localKey(), base64Decode(sealed), UNSENT)
      return text && utf8Decode(text)
    },
  }

  function localKey(): Uint8Array {
    return base64Decode(ring.identity.localKey)
  }
}

const membersOf = ({ participants }: Conversation): string[] =>
  (participants ?? []).filter(member => !member.left_at).map(member => member.member_email.toLowerCase())

/** The message as this device shows it. An unchanged row stays the same object, so that nothing is drawn again. */
function withText(message: Message, record: SecureRecord | null): Message {
  const body = record?.text ?? ''
  const unreadable = record === null
  if (message.secure && message.unreadable === unreadable && message.body === body) return message
  return { ...message, body, secure: true, unreadable, ...(record?.mentions && { mentions: record.mentions }) }
}

const compare = (a = '', b = '') => (a < b ? -1 : a > b ? 1 : 0)
