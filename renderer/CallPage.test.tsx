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

test('the window stays for a call that comes while the last one is still being hung up', async () => {
  const done: string[] = []
  let show = (_next: RoomHandoff) => {}
  vi.stubGlobal('zelto', {
    onRoomCall(handler: typeof show) {
      show = handler
      return () => {}
    },
    roomHandoff: async () => seatIn('first'),
    roomLeave: async () => done.push('close'),
  })
  vi.stubGlobal('fetch', async (url: string) => {
    const [code, action] = new URL(url).pathname.split('/').slice(-2)
    if (action === 'end') done.push(`end ${code}`)
    if (action === 'cancel') await act(async () => show(seatIn('second')))
    return Response.json({ rings: url.includes('first') ? [{ callee_email: JONAS, state: 'ringing' }] : [] })
  })
  // The media room goes on connecting.
  vi.stubGlobal('RTCPeerConnection', class { addTransceiver() {} })
  vi.stubGlobal('WebSocket', class extends EventTarget { close() {} })

  const { CallPage } = await import('./CallPage.tsx')
  const page = document.body.appendChild(document.createElement('div'))
  const root = createRoot(page)
  const sees = (text: string) => vi.waitFor(() => act(async () => expect(page.textContent).toContain(text)))
  const end = () => act(async () => page.querySelector<HTMLElement>('[aria-label="Avslutt møtet"]')!.click())
  await act(async () => root.render(<CallPage />))
  await sees('Jonas Berg ringer')
  await end()
  await sees('kode second')
  await end()
  await vi.waitFor(() => expect(done).toEqual(['end first', 'end second', 'close']))
  await act(async () => root.unmount())
})
