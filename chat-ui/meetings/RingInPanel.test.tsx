// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import { createChatStore } from '../../chat-core/chat/chatStore.ts'
import { createCallsStore } from '../../chat-core/meetings/callsStore.ts'
import { createMeetingsStore, type ActiveMeeting } from '../../chat-core/meetings/meetingsStore.ts'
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

test('a late answer closes nothing once the panel is gone', async () => {
  const account = createChatStore()
  account.setState({ directory: [{ email: 'jonas@solbakken.no' }], loadDirectory: async () => {} })
  const calls = createCallsStore(account, { writeAs: async () => {} })
  const meetings = createMeetingsStore(account)
  meetings.setState({ active: { code: 'abc', company: 'solbakken', room: {} } as ActiveMeeting })
  const onClose = vi.fn()
  const page = document.body.appendChild(document.createElement('div'))
  const root = createRoot(page)
  const ring = async () => {
    let answer = () => {}
    calls.setState({ invite: () => new Promise(resolve => (answer = () => resolve([]))) })
    await act(async () =>
      root.render(
        <MeetingStoresProvider stores={{ account, calls, meetings }}>
          <RingInPanel present={[]} onClose={onClose} />
        </MeetingStoresProvider>,
      ))
    await act(async () => page.querySelector<HTMLElement>('[role=checkbox]')!.click())
    const button = [...page.querySelectorAll('button')].at(-1)!
    await act(async () => button.click())
    expect([button.textContent, button.disabled]).toEqual(['Ringer…', true])
    return answer
  }
  const answer = await ring()
  await act(async () => root.render(null))
  await act(async () => answer())
  expect(onClose).not.toHaveBeenCalled()
  const next = await ring()
  await act(async () => next())
  expect(onClose).toHaveBeenCalledOnce()
  await act(async () => root.unmount())
})
