/** Rules for the mail that is being written. */
import type { Id } from '../api/answers.ts'
import type { MailAccount } from '../api/mail.ts'
import { hasUnfinishedAddress, parseAddressList, readTyped, uniqueAddresses } from './addresses.ts'
import type { AddressField, MailCompose, MailDraft, MailWriting } from './state.ts'

const ADDRESS_FIELDS: readonly AddressField[] = ['to', 'cc', 'bcc']

export const writingOf = ({ to, cc, bcc, subject, body, connectionId }: MailCompose): MailWriting =>
  ({ to, cc, bcc, typed: { to: '', cc: '', bcc: '' }, subject, body, connectionId })

/** The mailbox that a mail leaves from: the chosen one as long as it is there, else the first. */
export const senderOf = (accounts: readonly MailAccount[], chosen: Id | undefined): MailAccount | undefined =>
  accounts.find(account => String(account.connection_id) === String(chosen)) ?? accounts[0]

/** Whether anything would be lost. */
export function isChanged(compose: MailCompose | null, writing: MailWriting | null): boolean {
  if (!compose || !writing) return false
  return writing.body.trim() !== compose.body.trim()
    || writing.subject !== compose.subject
    || writing.to.join() !== compose.to.join()
    || writing.typed.to.trim() !== ''
    || writing.cc.length !== compose.cc.length
    || writing.bcc.length !== compose.bcc.length
}

/** Turns what was typed into addresses, as far as it holds any. */
export function takeTyped(writing: MailWriting, field: AddressField): Partial<MailWriting> {
  const { addresses, rest } = readTyped(writing.typed[field])
  return {
    [field]: uniqueAddresses([...writing[field], ...addresses]),
    typed: { ...writing.typed, [field]: rest },
  }
}

export const draftOf = (writing: MailWriting): MailDraft => {
  const [to, cc, bcc] = ADDRESS_FIELDS.map(field =>
    uniqueAddresses([...writing[field], ...parseAddressList(writing.typed[field])])) as [string[], string[], string[]]
  const { subject, body, connectionId } = writing
  return { to, cc, bcc, subject, body, connectionId: connectionId || undefined }
}

export const isSendable = (compose: MailCompose, writing: MailWriting): boolean =>
  draftOf(writing).to.length > 0
  && (writing.body.trim() !== '' || compose.quoted !== '')
  && !ADDRESS_FIELDS.some(field => hasUnfinishedAddress(writing.typed[field]))

/** The text as it leaves. */
export const textToSend = (body: string, quoted: string): string =>
  [body.trim(), quoted.trim()].filter(Boolean).join('\n\n')
