import type { Conversation } from '../api/types.ts'

export const guestNoticeText = 'Du er gjest i denne samtalen'

/** Whether I am a guest there. */
export function isGuest(conversation: Conversation): boolean {
  return conversation.guest === true || conversation.my_role === 'guest'
}

/** Whose guest I am, or how many guests a conversation of mine has. */
export function guestBadge(conversation: Conversation | null | undefined): string | null {
  if (!conversation) return null
  if (isGuest(conversation)) {
    const host = hostCompanyName(conversation)
    return host ? `Gjest hos ${host}` : 'Gjest'
  }
  const count = conversation.guest_count ?? 0
  if (count <= 0) return null
  return count === 1 ? '1 gjest' : `${count} gjester`
}

function hostCompanyName({ host_company, company_name, company_slug }: Conversation): string {
  return host_company?.name || company_name || company_slug || ''
}
