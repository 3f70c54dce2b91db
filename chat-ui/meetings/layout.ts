/** How the pictures of a meeting share the window. */
import type { RoomParticipant } from '../../chat-core/meetings/mediaRoom.ts'
import type { InCallState } from '../../chat-core/meetings/signals.ts'
import type { Size } from '../kit/index.ts'

export const meetingWideMinWidth = 860
const WIDEST_GRID = 1100
const GRID_MARGIN = 24
/** More than these scroll. */
export const mostTilesInView = 4

export type Grid = { columns: number; tileWidth: number; tileHeight: number }

export function gridOf(people: number, { width, height }: Size): Grid {
  const isWide = width >= meetingWideMinWidth
  const columns = people <= 1 ? 1 : isWide ? 3 : 2
  const tileWidth = Math.floor((isWide ? Math.min(width, WIDEST_GRID) - GRID_MARGIN : width) / columns)
  return { columns, tileWidth, tileHeight: Math.round(width > height ? (tileWidth * 3) / 4 : (tileWidth * 4) / 3) }
}

export function chunkRows<Item>(list: readonly Item[], size: number): Item[][] {
  const rows: Item[][] = []
  for (let start = 0; start < list.length; start += size) rows.push(list.slice(start, start + size))
  return rows
}

/** Who has the stage: the pinned one, else whoever shares a screen, else whoever speaks. Null shows everybody alike. */
export function focusIdentity(
  { layout, pinned }: Pick<InCallState, 'layout' | 'pinned'>,
  participants: readonly Pick<RoomParticipant, 'identity' | 'isLocal' | 'isSpeaking' | 'sharingScreen'>[],
): string | null {
  const sharer = participants.find(one => one.sharingScreen)
  if (layout === 'grid' && !sharer) return null
  const speaker = participants.find(one => one.isSpeaking && !one.isLocal)
  return pinned ?? sharer?.identity ?? speaker?.identity ?? null
}
