import { expect, test } from 'vitest'
import { liveLocationStatus, parseLiveLocation } from './liveLocation.ts'

test('a live position tells how old it is and how long it goes on', () => {
  const now = Date.parse('2026-03-01T12:00:00Z')
  const at = (minutes: number) => new Date(now + minutes * 60_000).toISOString()
  const share = { latitude: 60, longitude: 5, sharer_email: 'Kari@x.no', live: true, updated_at: at(-90), expires_at: at(30) }
  const location = parseLiveLocation({ live_location: share })!
  expect(location.sharer_email).toBe('kari@x.no')
  expect(liveLocationStatus(location, now)).toBe('Sanntid · oppdatert for 1 t siden · 30 min igjen')
  expect(liveLocationStatus({ ...location, expires_at: at(-1) }, now)).toBe('Sanntidsdeling avsluttet')
  expect(parseLiveLocation({ live_location: { ...share, latitude: undefined } })).toBeNull()
})
