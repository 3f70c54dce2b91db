// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import { createChatStore } from '../../chat-core/chat/chatStore.ts'
import { createNoticeStore } from '../../chat-core/notices/notices.ts'
import { createCapabilitiesStore } from '../../chat-core/shell/capabilities.ts'
import { createShellStore } from '../../chat-core/shell/shell.ts'
import { createVaultStore } from '../../chat-core/vault/vaultStore.ts'
import { HostProvider } from '../host.tsx'
import { StoresProvider, type Stores } from '../stores.tsx'
import { Overlays } from './overlays.tsx'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

test('a late answer to a dialog that is gone leaves the next one of its kind open', async () => {
  const chat = createChatStore()
  const vault = createVaultStore(chat, { notices: createNoticeStore() })
  const stores = { chat, vault, capabilities: createCapabilitiesStore(chat), shell: createShellStore(chat) }
  const secret = { secret_id: 'ovn', name: 'Ovnen' }
  let answer = (_saved: typeof secret) => {}
  vault.setState({ save: () => new Promise(resolve => (answer = resolve)) })
  const page = document.body.appendChild(document.createElement('div'))
  await act(async () =>
    createRoot(page).render(
      <HostProvider host={{ openLink: async () => {} }}>
        <StoresProvider stores={stores as Partial<Stores> as Stores}><Overlays /></StoresProvider>
      </HostProvider>,
    ))
  const button = (label: string) => [...page.querySelectorAll('button')].find(one => one.textContent?.trim() === label)

  const { show } = stores.shell.getState()
  await act(async () => show({ kind: 'vaultEntry', company: 'solbakken', secret }))
  await act(() => vi.dynamicImportSettled())
  await act(async () => button('Lagre')!.click())
  await act(async () => vault.getState().lock())
  expect(stores.shell.getState().overlays).toEqual([])

  await act(async () => show({ kind: 'vaultEntry', company: 'solbakken' }))
  await act(async () => answer(secret))
  expect(button('Legg til')).toBeDefined()
})
