// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import { createChatStore } from '../../chat-core/chat/chatStore.ts'
import { createCallsStore } from '../../chat-core/meetings/callsStore.ts'
import { createMeetingsStore } from '../../chat-core/meetings/meetingsStore.ts'
import { RingInPanel } from './RingInPanel.tsx'
import { MeetingStoresProvider } from './stores.tsx'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

test.each([
  ['is on its way', () => new Promise<void>(() => {}), 'Henter kollegaer…'],
  ['is empty', async () => {}, 'Ingen kollegaer her ennå.'],
  ['did not come', () => Promise.reject(new Error()), 'Fikk ikke tak i kollegalisten. Sjekk nettet og prøv igjen.'],
])('says that the list of colleagues %s', async (_what, loadDirectory, text) => {
  const account = createChatStore()
  account.setState({ loadDirectory })
  const calls = createCallsStore(account, { writeAs: async () => {} })
  const page = document.body.appendChild(document.createElement('div'))
  const root = createRoot(page)
  await act(async () =>
    root.render(
      <MeetingStoresProvider stores={{ account, calls, meetings: createMeetingsStore(account) }}>
        <RingInPanel present={[]} onClose={() => {}} />
      </MeetingStoresProvider>,
    ))
  expect(page.textContent).toContain(text)
  await act(async () => root.unmount())
})
