// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import { INGRID, JONAS, sessionOf } from '../chat-core/chat/testing/client.ts'
import type { RoomHandoff, SeatRoom } from '../common/records.ts'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

function seatIn(code: string): RoomHandoff {
  const room = { room_key: code, join_code: code, title: code, status: 'open', context_kind: 'chat_conversation' } as SeatRoom
  const join = { token: code, livekit_url: 'wss://media.example', role: 'host', company: 'solbakken', room } as const
  const { baseUrl } = sessionOf(INGRID)
  return {
    account: { baseUrl, apiOrigin: baseUrl, me: INGRID, company: 'solbakken' },
    call: { code, company: 'solbakken', role: 'host', room, join, video: false, audio: false },
  }
}

/** The page in a window that is given these seats, the first at once. */
async function openPage(first: RoomHandoff, answer: (url: URL) => unknown = () => {}) {
  let show = (_next: RoomHandoff) => {}
  const roomLeave = vi.fn(async () => true)
  vi.stubGlobal('zelto', {
    onRoomCall(handler: typeof show) {
      show = handler
      return () => {}
    },
    roomHandoff: async () => first,
    roomLeave,
  })
  vi.stubGlobal('fetch', async (url: string) => Response.json((await answer(new URL(url))) ?? {}))
  // The media room goes on connecting.
  vi.stubGlobal('RTCPeerConnection', class { addTransceiver() {} })
  vi.stubGlobal('WebSocket', class extends EventTarget { close() {} })
  vi.resetModules()
  const { CallPage } = await import('./CallPage.tsx')
  const page = document.body.appendChild(document.createElement('div'))
  const root = createRoot(page)
  await act(async () => root.render(<CallPage />))
  return {
    roomLeave,
    show: (next: RoomHandoff) => act(async () => show(next)),
    sees: (text: string) => vi.waitFor(() => act(async () => expect(page.textContent).toContain(text))),
    press: (label: string) => act(async () => page.querySelector<HTMLElement>(`[aria-label="${label}"]`)!.click()),
    has: (label: string) => page.querySelector(`[aria-label="${label}"]`) !== null,
    close: () => act(async () => root.unmount()),
  }
}

test('the window stays for a call that comes while the last one is still being hung up', async () => {
  const done: string[] = []
  const room = await openPage(seatIn('first'), async ({ pathname }) => {
    const [code, action] = pathname.split('/').slice(-2)
    if (action === 'end') done.push(`end ${code}`)
    if (action === 'cancel') await room.show(seatIn('second'))
    return { rings: pathname.includes('first') ? [{ callee_email: JONAS, state: 'ringing' }] : [] }
  })
  room.roomLeave.mockImplementation(async () => done.push('close') > 0)
  await room.sees('Jonas Berg ringer')
  await room.press('Avslutt møtet')
  await room.sees('kode second')
  await room.press('Avslutt møtet')
  await vi.waitFor(() => expect(done).toEqual(['end first', 'end second', 'close']))
  await room.close()
})

test('whoever is muted stays so when the talk goes on in another room, and is heard in the next call', async () => {
  const withSound = (code: string, goesOn?: boolean): RoomHandoff => {
    const { account, call } = seatIn(code)
    return { account, call: { ...call, audio: true, goesOn } }
  }
  const room = await openPage(withSound('first'))
  await room.sees('kode first')
  await room.press('Demp')
  await room.show(withSound('second', true))
  await room.sees('kode second')
  expect(room.has('Slå på')).toBe(true)
  await room.show(withSound('third'))
  await room.sees('kode third')
  expect(room.has('Demp')).toBe(true)
  await room.close()
})
