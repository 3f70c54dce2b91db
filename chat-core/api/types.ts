/**
 * The records of the workspace server that the page reads, under the names that they have on the wire,
 * and the few that the page itself keeps beside them. Fields that no screen reads pass through unchanged.
 */

/** `<company>:<conversationId>`; company `direct` holds direct conversations outside companies. */
export type ConversationRef = `${string}:${string}`

/** One signed-in account, as the page knows it. */
export type Session = {
  /** The environment's HTTPS origin. */
  baseUrl: string
  /** Where calls are sent when that isn't `baseUrl`: `zelto://app/env/<key>` on the desktop. */
  apiOrigin?: string
  /** Cookie text to send; empty when the desktop process holds the cookies. */
  cookie: string
  /** The person's e-mail in lower case. */
  me: string
  /** The selected company's slug, or ''. */
  company: string
  createdAt: string
  /** What a repaired login handed over. */
  handoff?: { token: string; cookieName: string }
}

export type SavedSession = { version: 2; active: number; accounts: Session[] }

/** Keeps the accounts between two starts. A failing `save` rejects with a text for the person. */
export type SessionStorage = {
  load(): Promise<unknown>
  save(session: SavedSession): Promise<void>
  clear(): Promise<void>
}

export type Company = { slug: string; name: string; company_no?: number; unread?: number }

export type ConversationKind = 'direct' | 'group' | 'channel' | 'portal'
export type PostingPolicy = 'open' | 'owners'

export type Participant = {
  member_email: string
  role?: string
  left_at?: string | null
  display_name?: string | null
  avatar_url?: string | null
  online?: boolean
  last_seen_at?: string | null
  last_read_seq?: number
}

export type Appearance = {
  color?: string | null
  emoji?: string | null
  banner?: string | null
  composer_placeholder?: string | null
  quick_actions?: { kind: string; label: string; value: string }[]
}

export type Draft = { text: string; reply_to_seq?: number | null }

export type Conversation = {
  conversation_id: ConversationRef
  company?: string | null
  company_slug?: string | null
  company_name?: string | null
  company_no?: number | null
  kind?: ConversationKind
  /** `secure`: end-to-end encrypted. */
  mode?: string | null
  title?: string | null
  display_title?: string | null
  topic?: string | null
  appearance?: Appearance | null
  posting_policy?: PostingPolicy
  can_post?: boolean
  participants?: Participant[]
  updated_at?: string | null
  last_message_at?: string | null
  last_message_seq?: number | null
  last_message_preview?: string | null
  last_message_by?: string | null
  unread_count?: number
  mentioned_unread?: number | boolean
  last_read_seq?: number
  muted?: boolean
  pinned?: boolean
  archived?: boolean
  pinned_message_seq?: number | null
  draft?: Draft | null
  guest?: boolean
  my_role?: string | null
  guest_count?: number
  host_company?: { slug?: string; name?: string } | null
  handled_by?: string | null
  handled_by_name?: string | null
  handled_since?: string | null
  translate_to?: string | null
  translate_send_to?: string | null
  nuvra_read?: boolean
  nuvra_suggest?: 'auto' | 'manual'
  /**
   * Set by the page on a row that only the inbox has told of. It says nothing about `mode` or the participants,
   * so nobody may write in the conversation before its full row is here.
   */
  partial?: boolean
  /** Set by the page when its person has chosen a language here, or what Nuvra may do; `chat/changes.ts` tells how. */
  choices?: string
}

export type MessageAttachment = {
  index: number
  content_type?: string
  /** `voice`, `screen`, `drive`, … */
  kind?: string | null
  name?: string
  size_bytes?: number | null
  width?: number | null
  height?: number | null
  duration_s?: number | null
  drive_file_id?: string | null
}

export type Reaction = { emoji: string; count?: number; members?: string[]; reacted_by?: string[] }
export type Feedback = { member_email: string; score: 1 | -1; comment?: string | null }
export type LinkPreview = {
  url: string
  title?: string | null
  description?: string | null
  image_url?: string | null
  site_name?: string | null
}
export type LiveLocationRecord = {
  sharer_email?: string
  latitude?: number
  longitude?: number
  accuracy_m?: number | null
  heading_deg?: number | null
  started_at?: string | null
  updated_at?: string | null
  expires_at?: string | null
  stopped_at?: string | null
  live?: boolean
}
/** What the server's translator answers. */
export type Translation = { body: string; source_language?: string; target_language?: string }
/** Goes with a message that was translated before it was sent; `body` is then the translation. */
export type SentTranslation = { source_body: string; source_language?: string; target_language?: string }
/** The assistant's record on a message, sent and kept as the composer made it. */
export type AssistantRecord = Readonly<Record<string, unknown>>

export type Message = {
  message_seq: number
  conversation_id: ConversationRef
  sender_email: string
  body: string
  created_at: string
  edited_at?: string | null
  deleted?: boolean
  client_token?: string | null
  reply_to_seq?: number | null
  forwarded_from?: {
    conversation_id: string
    message_seq: number
    sender_email?: string | null
    sender_name?: string | null
  } | null
  attachments?: MessageAttachment[]
  seen_by?: unknown[]
  reactions?: Reaction[]
  feedback?: Feedback[]
  link_preview?: LinkPreview | null
  live_location?: LiveLocationRecord | null
  mentions?: string[]
  /** A `SecureEnvelope` in secure conversations; `body` is empty on the wire then. */
  ciphertext?: unknown
  card?: unknown
  translation?: SentTranslation | null
  /** The server's translation into the reader's language. */
  translated?: Translation | null
  nuvra?: AssistantRecord | null
  /** Set by the page: the message came in an envelope. */
  secure?: boolean
  /** Set by the page: this device could not open the envelope. */
  unreadable?: boolean
}

export type TypingMember = { member_email: string }
export type ReadMark = { member_email: string; last_read_seq: number; last_read_at?: string | null }
/** What the bar above a thread shows of the pinned message. */
export type PinnedMessage = { message_seq: number; sender_email?: string; preview?: string | null }

/** A text message on its way to the server; it outlives a restart. */
export type PendingMessage = {
  /** Sent as `client_token`: the server answers a repeated send with the message it already has. */
  clientToken: string
  conversationId: ConversationRef
  body: string
  createdAt: string
  /** The day after which nothing is sent by itself counts from here. */
  queuedAt: string
  /** Waits for the person to try again. */
  failed: boolean
  /** The conversation was end-to-end encrypted when this was written: it never leaves in the clear. */
  secure?: boolean
  /** When this was written, nobody knew whether the conversation is a secure one. */
  unsure?: boolean
  /** The text as the page's database keeps it when it is or may be secure. `body` is '' until it could be opened. */
  sealed?: string
  /** The person has read that this waits until somebody in the conversation has a device. */
  toldOfWait?: boolean
  /** The finished envelope of a secure entry: every try posts this one. */
  envelope?: { ciphertext: unknown; mentions?: string[] }
  replyToSeq?: number
  translation?: SentTranslation
  nuvra?: AssistantRecord
}

/** A file that was picked, dropped, pasted or recorded. */
export type PickedFile = {
  blob?: Blob
  /** The file's address on platforms that send files by address. */
  uri?: string
  name: string
  /** MIME type. */
  type: string
  size?: number
  kind?: string
  durationS?: number
  width?: number
  height?: number
}

export type DirectoryMember = {
  email: string
  name?: string | null
  display_name?: string | null
  avatar_url?: string | null
  online?: boolean
  last_seen_at?: string | null
  company_slug?: string
  company_name?: string
  companies?: string[]
}

export type ContactProfile = {
  email: string
  display_name?: string | null
  job_title?: string | null
  department?: string | null
  location?: string | null
  phone?: string | null
  linkedin?: string | null
  website?: string | null
  avatar_url?: string | null
  online?: boolean
  last_seen_at?: string | null
  me?: boolean
  companies?: { slug: string; name: string }[]
}

/** A record as the server sends it: its conversation has a bare id there, which `makeRef` turns into a ref. */
export type Wire<Stored> = { [Field in keyof Stored]: Field extends 'conversation_id' ? string : Stored[Field] }

export type ConversationList = { conversations?: Wire<Conversation>[] }
export type ConversationAnswer = { conversation?: Wire<Conversation> }
export type CreatedConversation = Wire<Conversation> & { created?: boolean }
export type MessagePage = {
  /** Ascending by `message_seq`. */
  messages?: Wire<Message>[]
  typing?: TypingMember[]
  presence?: Record<string, unknown>
  read_state?: ReadMark[]
  last_read_seq?: number
  last_message_seq?: number
  pinned_message?: PinnedMessage | null
  has_more?: boolean
}
export type MessageAnswer = { message?: Wire<Message> }

/** A row of the inbox summary: enough for unread marks, not for writing. */
export type InboxConversation = {
  conversation_id: string
  kind?: ConversationKind
  company_slug?: string | null
  company?: string | null
  company_no?: number | null
  company_name?: string | null
  guest?: boolean
  host_company?: { slug?: string; name?: string } | null
  unread_count?: number
  last_message_at?: string | null
  last_message_seq?: number | null
  last_message_preview?: string | null
  preview?: string | null
}
export type InboxSummary = {
  unread_total?: number
  by_company?: { company_slug: string; unread_total: number }[]
  conversations?: InboxConversation[]
}

export type SearchResult = {
  /** The bare id. */
  conversation_id: string
  message_seq: number
  sender_email?: string
  created_at?: string
  snippet?: string
}

export type ConversationFile = {
  kind?: string | null
  available?: boolean
  drive_file_id?: string | null
  name?: string
  content_type?: string
  size_bytes?: number | null
  sender_label?: string | null
  sender_email?: string
  created_at?: string
  message_seq: number
  attachment?: { index: number }
}

export type Language = { code: string; name: string }
