/** A place travels as an ordinary message: a pin with its name, then a link that any client can open. */
import { MAP_SEARCH_PAGE } from '../../common/settings.ts'

export type Place = { lat: number; lon: number; label: string }

const PIN = '📍'
const NO_NAME = 'Posisjon'

/** Null for a position that can't be right. */
export function formatLocationMessage({ lat, lon, label }: Place): string | null {
  return areValid(lat, lon) ? `${PIN} ${oneLine(label) || NO_NAME}\n${mapSearchLink(lat, lon)}` : null
}

export function parseLocationMessage(text: string): Place | null {
  const first = text.split('\n', 1)[0]!.trim()
  const numbers = /[?&]query=(-?\d+(?:\.\d+)?)(?:,|%2C)(-?\d+(?:\.\d+)?)/i.exec(text)
  if (!first.startsWith(PIN) || !numbers) return null
  const [lat, lon] = [Number(numbers[1]), Number(numbers[2])]
  const label = first.slice(PIN.length).trim()
  return areValid(lat, lon) ? { lat, lon, label: label === NO_NAME ? '' : label } : null
}

/** What somebody wrote below a place, without the link that the card stands for. */
export const wordsBelowPlace = (text: string): string =>
  text.split('\n').slice(1).join('\n').replace(/\S*[?&]query=-?\d\S*/i, '').trim()

export const mapSearchLink = (lat: number, lon: number) =>
  `${MAP_SEARCH_PAGE}?api=1&query=${Number(lat.toFixed(6))},${Number(lon.toFixed(6))}`

/** A device without a position reports 0, 0. */
const areValid = (lat: number, lon: number) =>
  Math.abs(lat) <= 90 && Math.abs(lon) <= 180 && !(Math.abs(lat) < 1e-6 && Math.abs(lon) < 1e-6)

export const oneLine = (text: string) => text.trim().replace(/\s+/g, ' ').slice(0, 120)
