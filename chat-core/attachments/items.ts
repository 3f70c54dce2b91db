/** Files on their way into conversations, as screens see them. */
import type { ConversationRef, PickedFile } from '../api/types.ts'

const MOST_BYTES = 25 * 1024 * 1024
export const TOO_LARGE = 'Filen er for stor (maks 25 MB)'
const EMPTY = 'Filen er tom'

/**
 * `staged` waits in the tray for the person to send it. A `queued` one is sent as soon as it is ready and its turn has
 * come. `done` and `cancelled` ones leave by themselves.
 */
export type AttachmentStatus = 'staged' | 'queued' | 'uploading' | 'done' | 'failed' | 'cancelled'

export type AttachmentItem = {
  /** Goes along as the upload's client token, so that a repeated upload stays one message. */
  id: string
  conversationId: ConversationRef
  name: string
  type: string
  size?: number
  width?: number
  height?: number
  /** Of an image: a local address that shows it. */
  previewUri?: string
  kind?: string
  durationS?: number
  /** The text of the message that this file becomes. */
  caption?: string
  status: AttachmentStatus
  /** From 0 to 1. */
  progress: number
  /** Cancelled: it is under way until it is certain that the server hasn't got it, or until that is undone. */
  isCancelling?: boolean
  error?: string
  /** The file is in the form in which it is sent. */
  ready: boolean
  /** When the person sent it. */
  sentAt?: string
}

/** What the tray of a conversation holds for the person to send. */
export const stagedAttachments = (items: readonly AttachmentItem[], ref: ConversationRef) =>
  items.filter(item => item.conversationId === ref && item.status === 'staged')

/** The tray: what waits for the person, and what was refused before they sent it. */
export const trayAttachments = (items: readonly AttachmentItem[], ref: ConversationRef) =>
  items.filter(({ conversationId, status, sentAt }) =>
    conversationId === ref && (status === 'staged' || (!sentAt && (status === 'failed' || status === 'cancelled'))))

/** What the message list draws below the messages. */
export const sentPendingAttachments = (items: readonly AttachmentItem[], ref: ConversationRef) =>
  items.filter(item => item.conversationId === ref && isOnItsWay(item))

/** Sent by the person, and not a message yet. */
export const isOnItsWay = ({ sentAt, status }: AttachmentItem) =>
  sentAt !== undefined && ['queued', 'uploading', 'failed'].includes(status)

/** It was sent, and didn't go. */
export const isUnsent = ({ error, sentAt, status }: AttachmentItem) =>
  sentAt !== undefined && (status === 'failed' || (status === 'cancelled' && error !== undefined))

/** A recording of the screen that waits here exists nowhere else. Other files can be picked again. */
export const isLoneRecording = ({ kind, status }: AttachmentItem) =>
  kind === 'screen' && (status === 'staged' || status === 'failed')

/** Changes when `sentPendingAttachments` has other items or one of them another status; progress leaves it alone. */
export const sentPendingKey = (items: readonly AttachmentItem[], ref: ConversationRef) =>
  sentPendingAttachments(items, ref).map(({ id, status, sentAt }) => `${id}:${status}:${sentAt}`).join('|')

/** Why a file can't be sent, or null. An unknown size passes; the server looks again. */
export function attachmentSizeError({ size }: Pick<PickedFile, 'size'>): string | null {
  if (size === 0) return EMPTY
  return size !== undefined && size > MOST_BYTES ? TOO_LARGE : null
}

/** The person has sent them at once. */
export const isSamePress = (one: AttachmentItem, other: AttachmentItem) =>
  one.conversationId === other.conversationId && one.sentAt !== undefined && one.sentAt === other.sentAt
