/** Links that let people into a group. */
import {
  APP_DOWNLOAD_LINK,
  ENVIRONMENTS,
  GROUP_INVITE_PAGE,
  LINK_SCHEME,
} from '../../common/settings.ts'
import { isUnanswered, type ApiClient } from '../api/client.ts'
import { parseRef } from '../api/refs.ts'
import type { ConversationRef } from '../api/types.ts'

export type GroupInvite = {
  /** Of the environment where the group lives. */
  baseUrl: string
  company: string
  conversationId: string
  token: string
}

export type InviteStatus = {
  active?: boolean
  expires_at?: string | null
  allow_guests?: boolean
  /** Only in the answer that made the link: nobody can ask for it later. */
  token?: string
}
export type InvitePreview = {
  title?: string | null
  member_count?: number
  guest?: boolean
  host_company?: { slug?: string; name?: string } | null
  already_member?: boolean
}
export type JoinedGroup = { conversation_id?: string; guest?: boolean }

export const appDownloadLink = APP_DOWNLOAD_LINK
export const appInviteText =
  `Bli med på Zelto Chat! Last ned appen for samtaler og grupper: ${appDownloadLink}`

const baseUrls: readonly string[] = Object.values(ENVIRONMENTS)

export const groupInvitePage = (baseUrl: string) => `${baseUrl}/chat/invite`

/** Fails like `parseGroupInviteLink` when the link would not be accepted. */
export function buildGroupInviteLink({ baseUrl, company, conversationId, token }: GroupInvite): string {
  const fields = new URLSearchParams({ server: baseUrl, company, group: conversationId, token })
  const link = `${groupInvitePage(baseUrl)}#${fields}`
  if (!baseUrls.includes(baseUrl)) throw new Error(INVALID)
  parseGroupInviteLink(link)
  return link
}

/** Fails with a text for the person. */
export function parseGroupInviteLink(text: string): GroupInvite {
  const link = text.trim()
  if (!URL.canParse(link)) throw new Error('Lim inn hele invitasjonslenken.')
  const url = new URL(link)
  if (!isInvitePlace(url) || url.username || url.password || url.search) {
    throw new Error('Dette er ikke en Zelto-gruppeinvitasjon.')
  }
  const fields = new URLSearchParams(url.hash.slice(1))
  const field = (name: string) => fields.get(name) ?? ''
  const invite = {
    baseUrl: field('server'),
    company: field('company'),
    conversationId: field('group'),
    token: field('token'),
  }
  const isValid = baseUrls.includes(invite.baseUrl)
    && /^[\w-]{1,150}$/.test(invite.company)
    && /^[\w-]{1,64}$/.test(invite.conversationId)
    && /^[\w-]{43}$/.test(invite.token)
  if (!isValid) throw new Error(INVALID)
  return invite
}

const INVALID = 'Invitasjonslenken er ugyldig. Be om en ny lenke.'

function isInvitePlace({ protocol, origin, hostname, pathname }: URL): boolean {
  if (protocol === `${LINK_SCHEME}:`) return hostname === 'invite' && (pathname === '' || pathname === '/')
  return [...baseUrls.map(groupInvitePage), GROUP_INVITE_PAGE].includes(`${origin}${pathname}`)
}

/** Reads, makes or revokes the link of a group. The options of a new link are its days, or both. */
export function conversationInvite(
  client: ApiClient,
  ref: ConversationRef,
  mode: 'status' | 'create' | 'revoke',
  options: number | { days?: number; allowGuests?: boolean } = {},
): Promise<InviteStatus> {
  const { company, id } = parseRef(ref, client.company)
  const call = client.forCompany(company)
  const path = `/api/team-chat/conversations/${encodeURIComponent(id)}/invite`
  const query = { company }
  if (mode === 'status') return call.get(path, { query })
  if (mode === 'revoke') return call.del(path, { query })
  const { days = 7, allowGuests = false } = typeof options === 'number' ? { days: options } : options
  return call.post(path, { days, allow_guests: allowGuests }, { query })
}

export type InviteOutcome = {
  /** `outdated`: there is a newer link than the person knew of, and it was left alone. `lost`: nobody knows. */
  outcome: 'done' | 'outdated' | 'lost'
  invite: InviteStatus
}

/** Makes a new link in place of the one that was `seen`, or revokes that one. */
export async function changeInvite(
  client: ApiClient,
  ref: ConversationRef,
  change: 'create' | 'revoke',
  { seen, ...options }: { seen: InviteStatus; days: number; allowGuests: boolean },
): Promise<InviteOutcome> {
  const before = await conversationInvite(client, ref, 'status')
  // Another owner may have sent it to somebody by now.
  if (before.active && !isSameLink(before, seen)) return { outcome: 'outdated', invite: before }
  try {
    return { outcome: 'done', invite: await conversationInvite(client, ref, change, options) }
  } catch (error) {
    if (!isUnanswered(error)) throw error
    const now = await conversationInvite(client, ref, 'status').catch(() => null)
    if (now && isSameLink(now, before)) throw error
    return { outcome: now && change === 'revoke' && !now.active ? 'done' : 'lost', invite: now ?? before }
  }
}

const isSameLink = (a: InviteStatus, b: InviteStatus) => a.active === b.active && a.expires_at === b.expires_at

/** Shows what an invitation opens, or accepts it. Rejects with a text for the person. */
export function previewOrJoinInvite(
  client: ApiClient,
  invite: GroupInvite,
  baseUrl: string,
  join: true,
): Promise<JoinedGroup>
export function previewOrJoinInvite(
  client: ApiClient,
  invite: GroupInvite,
  baseUrl: string,
  join?: false,
): Promise<InvitePreview>
export async function previewOrJoinInvite(
  client: ApiClient,
  { baseUrl: server, company, conversationId, token }: GroupInvite,
  baseUrl: string,
  join = false,
): Promise<JoinedGroup | InvitePreview> {
  if (server !== baseUrl) throw new Error('Logg inn på samme miljø som invitasjonen og åpne lenken igjen.')
  return client
    .forCompany(company)
    .post(
      `/api/team-chat/invites/${join ? 'join' : 'preview'}`,
      { conversation_id: conversationId, token },
      { query: { company } },
    )
}
