/** How somebody likes to see their library. It follows the account on this device. */
import type { Session } from '../api/types.ts'
import { ARTIFACTS_VIEW_KEY, type ChatCache } from '../storage/chatCache.ts'
import { recordOf } from '../values.ts'

export type ArtifactsViewPreferences = {
  view: 'list' | 'cards'
  /** The key of the product whose pages alone are shown. */
  product: string | null
  /** Ids of files, the newest pin first. */
  pinned: readonly string[]
  /** Ids of files, the last opened first. */
  recent: readonly string[]
  /** Pages in archives are shown too. */
  archived: boolean
}

export const defaultViewPreferences: ArtifactsViewPreferences = {
  view: 'list', product: null, pinned: [], recent: [], archived: false,
}

const MOST_PINNED = 30
const MOST_RECENT = 10

export function sanitizeViewPreferences(value: unknown): ArtifactsViewPreferences {
  const { view, product, pinned, recent, archived } = recordOf(value)
  return {
    view: view === 'cards' ? 'cards' : 'list',
    product: isFilled(product) ? product : null,
    pinned: idsIn(pinned, MOST_PINNED),
    recent: idsIn(recent, MOST_RECENT),
    archived: archived === true,
  }
}

export const pushRecent = (recent: readonly string[], id: string): string[] =>
  [id, ...recent.filter(one => one !== id)].slice(0, MOST_RECENT)

export const togglePinned = (pinned: readonly string[], id: string): string[] =>
  pinned.includes(id) ? pinned.filter(one => one !== id) : [id, ...pinned].slice(0, MOST_PINNED)

export const loadViewPreferences = async (cache: ChatCache, session: Session | null) =>
  sanitizeViewPreferences(await cache.chatCacheFor(session)?.get(ARTIFACTS_VIEW_KEY))

export const saveViewPreferences = (cache: ChatCache, session: Session | null, preferences: ArtifactsViewPreferences) =>
  cache.chatCacheFor(session)?.set(ARTIFACTS_VIEW_KEY, preferences)

const isFilled = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

const idsIn = (value: unknown, most: number): string[] =>
  [...new Set(Array.isArray(value) ? value.filter(isFilled) : [])].slice(0, most)
