/** Documents on their way into conversations. */
import { accountId } from '../../common/account.ts'
import { emptyAnswer, isMessage, listIn } from '../api/answers.ts'
import { shareFileToChat, type GrantMode } from '../api/drive.ts'
import type { ApiClient } from '../api/client.ts'
import { driveErrorText } from '../api/driveErrors.ts'
import type { DriveFile, DrivePublicLink } from '../api/driveRecords.ts'
import { makeRef, parseRef } from '../api/refs.ts'
import { createConversation, listMessages } from '../api/teamChat.ts'
import type { Conversation, ConversationRef, DirectoryMember } from '../api/types.ts'
import type { ChatStore } from '../chat/state.ts'
import { mayBeSecure } from '../secure/conversations.ts'
import { createSendOnce } from '../sendOnce.ts'
import { foldForSearch } from '../text/fold.ts'
import { memberDisplayName } from '../text/people.ts'
import { runChange } from './changes.ts'
import { driveFileName } from './files.ts'
import { hasPermission } from './spaces.ts'
import type { DriveSortStore } from './sorting.ts'
import type { DriveStore } from './state.ts'

export type ShareTarget = Conversation | DirectoryMember

const isConversation = (target: ShareTarget): target is Conversation => 'conversation_id' in target

export const shareTargetTitle = (target: ShareTarget): string =>
  isConversation(target)
    ? target.display_title || target.title || (target.kind === 'direct' ? 'Direktemelding' : 'Samtale')
    : memberDisplayName(target)

/** Only then may the conversation's people be given access. */
export const canShareAll = (files: readonly DriveFile[]) => files.length > 0 && files.every(file => hasPermission(file, 'share'))

/** Where documents can go, narrowed by a name. */
export function shareableConversations(conversations: readonly Conversation[], query = ''): Conversation[] {
  const wanted = foldForSearch(query.trim())
  return conversations.filter(row => {
    if (row.archived || mayBeSecure(row) || row.can_post === false) return false
    return [row.display_title, row.title, row.company_name].some(name => foldForSearch(name ?? '').includes(wanted))
  })
}

/** A conversation that takes documents, and its last message as far as it is known. */
export type ShareAddress = { ref: ConversationRef; lastSeq: number }

/** The conversation that a target stands for. With a person it is the direct one, which begins then if need be. */
export async function resolveShareTarget(
  client: ApiClient,
  target: ShareTarget,
  refusal = 'Denne samtalen kan ikke motta dokumenter.',
): Promise<ShareAddress> {
  if (isConversation(target)) {
    if (mayBeSecure(target) || target.can_post === false) throw new Error(refusal)
    return { ref: target.conversation_id, lastSeq: target.last_message_seq ?? 0 }
  }
  const direct = client.forCompany('direct')
  const { conversation } = await createConversation(direct, { kind: 'direct', memberEmails: [target.email] })
  if (!conversation) throw emptyAnswer('conversation')
  const ref = makeRef(conversation.company_slug || 'direct', conversation.conversation_id)
  return { ref, lastSeq: conversation.last_message_seq ?? 0 }
}

export type SharedDocument = { message_seq: number; conversation_id: string }

type Sharing = { account: string; fileId: string; ref: ConversationRef; grantMode: GrantMode }
const shareOnce = createSendOnce<Sharing, number, SharedDocument>()
const unconfirmed = emptyAnswer('message_seq')

/**
 * Answers null when nothing confirms that the message is there. After an answer that got lost, or says nothing, the
 * conversation itself tells: sent again, the document would stand there twice.
 */
export function shareDocument(
  client: ApiClient,
  fileId: string,
  { ref, lastSeq }: ShareAddress,
  grantMode: GrantMode,
): Promise<SharedDocument | null> {
  const { company, id } = parseRef(ref)
  return shareOnce({
    work: { account: accountId(client), fileId, ref, grantMode },
    note: async () => lastSeq,
    async send() {
      const answer = await shareFileToChat(client, fileId, { conversationId: ref, grantMode }, company)
      const { message_seq: seq, conversation_id: where = id } = answer
      if (!seq) throw unconfirmed
      return { ...answer, message_seq: seq, conversation_id: where }
    },
    async find({ before }) {
      const posted = listIn(await listMessages(client, ref, { afterSeq: before }), 'messages', isMessage).find(message =>
        message.sender_email === client.me && message.attachments?.some(one => one.drive_file_id === fileId))
      return posted && { message_seq: posted.message_seq, conversation_id: id }
    },
  }).catch((error: unknown) => {
    if (error === unconfirmed) return null
    throw error
  })
}

export type ShareResult = {
  sent: SharedDocument[]
  failed: { file: DriveFile; error: string }[]
  /** Where they are; null when none went. */
  ref: ConversationRef | null
}

/** One after the other; what fails doesn't keep the others. Rejects with a text for the person when none can go. */
export async function shareFilesToChat(
  client: ApiClient,
  files: readonly DriveFile[],
  target: ShareTarget,
  grantMode: GrantMode,
): Promise<ShareResult> {
  const result: ShareResult = { sent: [], failed: [], ref: null }
  if (files.length === 0) return result
  if (grantMode === 'participants' && !canShareAll(files)) {
    throw new Error('Du kan sende dokumentene, men ikke gi tilgang til dem. Velg «Send med eksisterende tilgang».')
  }
  const address = await resolveShareTarget(client, target)
  const { company } = parseRef(address.ref)
  for (const file of files) {
    const failed = `Kunne ikke dele ${driveFileName(file)}.`
    try {
      const shared = await shareDocument(client, file.file_id, address, grantMode)
      if (shared) result.sent.push(shared)
      else result.failed.push({ file, error: failed })
    } catch (error) {
      result.failed.push({ file, error: driveErrorText(error, failed) })
    }
  }
  const [first] = result.sent
  if (first) result.ref = makeRef(company, first.conversation_id)
  return result
}

export function shareResultText({ sent, failed }: ShareResult, count: number, target: string): string {
  const reason = failed[0]?.error
  if (sent.length === 0) return reason ?? 'Ingenting ble delt.'
  const what = count === 1 ? 'Delt' : failed.length > 0 ? `${sent.length} av ${count} delt` : `${count} dokumenter delt`
  return `${what} i ${target}${reason ? `: ${reason}` : ''}`
}

/**
 * Shows what can be sent: live documents, all of them. Whoever has looked into the trash or narrowed the list in Files
 * would else find the wrong ones, or none.
 */
export function showDocumentsToSend({ drive, driveSort }: { drive: DriveStore; driveSort: DriveSortStore }): void {
  const { query, refresh, refreshSpaces, setQuery, setTrashed, trashed } = drive.getState()
  drive.setState({ actionError: null })
  void refreshSpaces()
  setQuery('')
  driveSort.getState().clearFilters()
  if (trashed) setTrashed(false)
  else if (query) void refresh()
}

/** Sends one document into a conversation, as a change in Files. Answers whether it is there. */
export const shareToChat = (
  { chat, drive }: { chat: ChatStore; drive: DriveStore },
  fileId: string,
  conversation: Conversation,
  grantMode: GrantMode,
): Promise<boolean> =>
  runChange({ chat, drive }, {
    failed: 'Kunne ikke dele dokumentet i samtalen.',
    async send(client) {
      const shared = await shareDocument(client, fileId, await resolveShareTarget(client, conversation), grantMode)
      if (!shared) throw new Error('sharing: nothing confirms the message')
    },
    apply: () => void chat.getState().refreshThread(),
  })

export const isPublicLinkActive = ({ status, expires_at: end }: DrivePublicLink, now: number) =>
  status === 'active' && Date.parse(end ?? '') > now
