// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import { createChatStore } from '../../chat-core/chat/chatStore.ts'
import { HostProvider } from '../host.tsx'
import { StoresProvider, type Stores } from '../stores.tsx'
import { useAgentConnection } from './useAgentConnection.ts'

// React expects this flag where `act` is used, and warns about updates without it.
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

/**
 * A hook runs only inside a component, so this one gives its state a button to press and its text
 * a place to be read.
 */
function Connection() {
  const { busy, connect, text } = useAgentConnection()
  return <button disabled={busy} onClick={() => void connect()}>{text}</button>
}

// The first press meets a disabled button, since the new store has no company yet, so the host
// isn't called. Once the company is set, the same press goes through and the outcome shows.
test('an agent is connected once the new account has its company, with which an earlier connection would end', async () => {
  const chat = createChatStore()
  const connectArtifactAgent = vi.fn(async () => ({ name: 'zelto' }))
  const page = document.body.appendChild(document.createElement('div'))
  await act(async () =>
    createRoot(page).render(
      <HostProvider host={{ openLink: async () => {}, connectArtifactAgent }}>
        <StoresProvider stores={{ chat } as Partial<Stores> as Stores}><Connection /></StoresProvider>
      </HostProvider>,
    ))
  // The async `act` lets the promise of `connect` settle and its text be drawn before the next
  // expectation.
  const press = () => act(async () => page.querySelector('button')!.click())
  await press()
  expect(connectArtifactAgent).not.toHaveBeenCalled()
  await act(async () => chat.setState({ company: 'solbakken' }))
  await press()
  expect(page.textContent).toContain('Kiro er konfigurert.')
})
