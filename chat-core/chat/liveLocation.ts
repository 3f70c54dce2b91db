/** Positions that somebody shares for a while from another device. This client shows them and can end its own. */
import { parseRef } from '../api/refs.ts'
import type { ConversationRef, Message } from '../api/types.ts'
import { sameAccount } from './accountChange.ts'
import type { ChatStore } from './state.ts'

export type LiveLocation = {
  sharer_email: string
  latitude: number
  longitude: number
  accuracy_m: number | null
  heading_deg: number | null
  started_at: string | null
  updated_at: string | null
  expires_at: string | null
  stopped_at: string | null
  live: boolean
}

export function parseLiveLocation({ live_location: stored }: Pick<Message, 'live_location'>): LiveLocation | null {
  if (typeof stored !== 'object' || stored === null) return null
  const { sharer_email: sharer, latitude, longitude } = stored
  if (!Number.isFinite(latitude) || !Number.isFinite(longitude) || typeof sharer !== 'string' || !sharer) return null
  return {
    sharer_email: sharer.toLowerCase(),
    latitude: latitude!,
    longitude: longitude!,
    accuracy_m: stored.accuracy_m ?? null,
    heading_deg: stored.heading_deg ?? null,
    started_at: stored.started_at || null,
    updated_at: stored.updated_at || null,
    expires_at: stored.expires_at || null,
    stopped_at: stored.stopped_at || null,
    live: stored.live === true,
  }
}

export const isLiveNow = ({ live, stopped_at, expires_at }: LiveLocation, now: number = Date.now()) =>
  live && stopped_at === null && Date.parse(expires_at ?? '') > now

export function liveLocationStatus(location: LiveLocation, now: number = Date.now()): string {
  if (!isLiveNow(location, now)) return 'Sanntidsdeling avsluttet'
  const age = ageText(location.updated_at, now)
  return ['Sanntid', age && `oppdatert ${age}`, remainingText(location.expires_at, now)].filter(Boolean).join(' · ')
}

/** The server's answer to a failure is in the thread, which is read again either way. */
export async function stopLiveShare(chat: ChatStore, ref: ConversationRef, seq: number): Promise<void> {
  const { client, refreshThread } = chat.getState()
  const isCurrent = sameAccount(chat.getState)
  const { company, id } = parseRef(ref, client.company)
  const path = `/api/team-chat/conversations/${encodeURIComponent(id)}/messages/${seq}/live-location`
  await client.forCompany(company).del(path, { query: { company } }).catch(() => undefined)
  if (isCurrent()) await refreshThread()
}

const MINUTE_MS = 60_000

function ageText(time: string | null, now: number): string {
  const at = Date.parse(time ?? '')
  if (Number.isNaN(at)) return ''
  const minutes = Math.max(0, Math.floor((now - at) / MINUTE_MS))
  if (minutes < 1) return 'nå'
  return minutes < 60 ? `for ${minutes} min siden` : `for ${Math.floor(minutes / 60)} t siden`
}

function remainingText(time: string | null, now: number): string {
  const minutes = Math.ceil((Date.parse(time ?? '') - now) / MINUTE_MS)
  if (!(minutes > 0)) return ''
  return minutes < 60 ? `${minutes} min igjen` : `${Math.round(minutes / 60)} t igjen`
}
