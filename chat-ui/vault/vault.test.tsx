// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import { createChatStore } from '../../chat-core/chat/chatStore.ts'
import { createNoticeStore } from '../../chat-core/notices/notices.ts'
import { createCapabilitiesStore } from '../../chat-core/shell/capabilities.ts'
import { createShellStore } from '../../chat-core/shell/shell.ts'
import { createVaultStore } from '../../chat-core/vault/vaultStore.ts'
import { HostProvider, type Host } from '../host.tsx'
import { StoresProvider, useShell, useStores, type Stores } from '../stores.tsx'
import { VaultEditor } from './VaultEditor.tsx'
import { VaultScreen } from './VaultScreen.tsx'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

/** What lies over the frame in the app. */
function OverVault() {
  const { shell } = useStores()
  const overlay = useShell(state => state.overlays.find(one => one.kind === 'vaultEntry'))
  return overlay && <VaultEditor key={overlay.id} {...overlay} onClose={() => shell.getState().close('vaultEntry')} />
}

async function show(host: Partial<Host> = {}) {
  const chat = createChatStore()
  const notices = createNoticeStore()
  const vault = createVaultStore(chat, { notices })
  const stores = { chat, notices, vault, capabilities: createCapabilitiesStore(chat), shell: createShellStore(chat) }
  vault.setState({ supported: true })
  const page = document.body.appendChild(document.createElement('div'))
  await act(async () =>
    createRoot(page).render(
      <HostProvider host={{ openLink: async () => {}, ...host }}>
        <StoresProvider stores={stores as Partial<Stores> as Stores}><VaultScreen /><OverVault /></StoresProvider>
      </HostProvider>,
    ))
  const press = (label: string) =>
    act(async () => [...page.querySelectorAll('button')].findLast(button => button.textContent?.trim() === label)!.click())
  async function type(field: string, text: string) {
    const element = page.querySelector<HTMLInputElement | HTMLTextAreaElement>(field)!
    // Set on the field itself, the text would be no news to React.
    Object.getOwnPropertyDescriptor(Object.getPrototypeOf(element), 'value')!.set!.call(element, text)
    await act(async () => void element.dispatchEvent(new Event('input', { bubbles: true })))
  }
  return { chat, page, press, type, vault }
}

test('a locked vault shows nothing, opens for the person, and forgets what was on the screen', async () => {
  const copySecret = vi.fn(async (_text: string) => {})
  let held = 0
  const holdPage = () => {
    held += 1
    return () => void (held -= 1)
  }
  const { page, press, vault } = await show({ copySecret, holdPage })
  const answers = [false, true]
  await act(async () => vault.getState().setUnlockHook(async () => answers.shift()!))
  const unlock = () => act(async () => page.querySelector<HTMLElement>('[aria-label="Lås opp hvelvet"]')!.click())
  await unlock()
  expect(page.querySelector('[role=alert]')?.textContent).toBe('Vi fikk ikke bekreftet at det er deg. Prøv igjen.')
  await unlock()
  expect(page.textContent).not.toContain('Hvelvet er låst')

  // What was written goes only when the person says so.
  const escape = () => act(async () => void window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' })))
  await press('Ny')
  expect(held).toBe(0)
  await press('Token')
  expect(held).toBe(1)
  await escape()
  expect(page.textContent).toContain('Forkaste det du har skrevet?')
  await press('Forkast')
  expect([page.textContent.includes('Legg i hvelvet'), held]).toEqual([false, 0])

  const secret = { secret_id: 'ovn', name: 'Ovnen', status: 'active', can_reveal: true, allow_reveal: false }
  const value = 'linje 1\r\nlinje 2'
  await act(async () =>
    vault.setState({
      active: { company: '', secret, shares: [] },
      revealed: { secretId: 'ovn', value, until: Date.now() + 30_000 },
    }))
  const field = page.querySelector('textarea')!
  field.select()
  // However it is copied, it goes the way that clears it.
  await act(async () => void field.dispatchEvent(new Event('copy', { bubbles: true, cancelable: true })))
  expect(copySecret).toHaveBeenCalledWith(value)
  expect(page.textContent).not.toMatch(/Deling|Rediger|Deaktiver oppføringen/)

  await act(async () => vault.getState().hide())
  expect(page.textContent).toContain('Visning er skrudd av for denne oppføringen.')
  await act(async () => vault.setState({ active: { company: 'another', secret, shares: [] } }))
  expect(page.innerHTML).not.toContain('Ovnen')
  await press('Ny')
  await press('Token')
  await act(async () => vault.getState().lock())
  expect([page.textContent.includes('Legg i hvelvet'), held]).toEqual([false, 0])
  expect(page.textContent).toContain('Hvelvet er låst')
  expect(page.innerHTML).not.toMatch(/Ovnen|linje/)
})

test('an entry that was begun before the new account has its company goes into the vault of that one', async () => {
  const { chat, press, type, vault } = await show()
  const save = vi.fn(async () => null)
  vault.setState({ save })
  await press('Ny')
  await type('[placeholder^="Hva er dette"]', 'Ovnen')
  await type('[aria-label=Verdi]', 'hemmelig')
  await press('Legg til')
  await act(async () => chat.setState({ company: 'solbakken' }))
  await press('Legg til')
  const entry = expect.objectContaining({ name: 'Ovnen', value: 'hemmelig' })
  expect(save.mock.calls).toEqual([[entry, { company: 'solbakken' }]])
})

test.each([
  ['hemmelig\n', 'hemmelig'], [' hemmelig ', ' hemmelig '], ['linje 1\nlinje 2\n', 'linje 1\nlinje 2\n'],
])('a value pasted as %j is kept as %j', async (pasted, value) => {
  const { chat, press, type, vault } = await show()
  const save = vi.fn(async () => null)
  await act(async () => {
    chat.setState({ company: 'solbakken' })
    vault.setState({ save })
  })
  await press('Ny')
  await type('[placeholder^="Hva er dette"]', 'Ovnen')
  await type('[aria-label=Verdi]', pasted)
  await press('Legg til')
  expect(save.mock.calls).toEqual([[expect.objectContaining({ value }), { company: 'solbakken' }]])
})

test('the form opens at once, and what nobody has touched in it takes what a colleague has written since', async () => {
  const { chat, page, press, type, vault } = await show()
  const secret = { secret_id: 'ovn', name: 'Ovnen', notes: 'Står i kjelleren', username: 'drift', can_manage: true, status: 'active' }
  const saveChanges = vi.fn(async () => null)
  const active = { company: 'solbakken', secret, shares: [] }
  await act(async () => {
    chat.setState({ company: 'solbakken' })
    vault.setState({ active, saveChanges, renew: async () => {} })
  })
  await press('Rediger')
  const fields = () => [...page.querySelectorAll<HTMLInputElement>('[role=dialog] :is(input, textarea)')].map(field => field.value)
  await type('[role=dialog] [placeholder=Valgfritt]', 'drift2')
  const written = { ...secret, notes: 'Står i kjelleren\nNøkkel hos Jonas', username: 'vakt' }
  await act(async () => vault.setState({ active: { ...active, secret: written } }))
  expect(fields()).toEqual(expect.arrayContaining(['Ovnen', 'drift2', 'Står i kjelleren\nNøkkel hos Jonas']))
  await type('[role=dialog] [placeholder^="Hva den brukes til"]', 'Nøkkel hos Jonas')
  await press('Lagre')
  expect(saveChanges.mock.calls).toEqual([[{ username: 'drift2', notes: 'Nøkkel hos Jonas' }, { company: 'solbakken', id: 'ovn' }]])
})

test('of an entry only what was changed is saved, and a copied value goes off the clipboard again', async () => {
  const copySecret = vi.fn(async (_text: string) => {})
  const { chat, page, press, type, vault } = await show({ copySecret })
  const secret = {
    secret_id: 'ovn', name: 'Ovnen', secret_type: 'certificate', notes: 'Gammelt', can_manage: true, status: 'active',
  }
  const saveChanges = vi.fn(async () => null)
  await act(async () => {
    chat.setState({ company: 'solbakken' })
    vault.setState({ active: { company: 'solbakken', secret, shares: [] }, saveChanges })
  })
  await press('Rediger')
  await type('[aria-label="Ny verdi"]', 'hemmelig')
  const field = page.querySelector<HTMLTextAreaElement>('[aria-label="Ny verdi"]')!
  field.select()
  await act(async () => void field.dispatchEvent(new Event('copy', { bubbles: true, cancelable: true })))
  expect(copySecret.mock.calls).toEqual([['hemmelig']])

  await type('[placeholder^="Hva den brukes til"]', 'Nytt')
  await press('Lagre')
  // The first try may have arrived, so what is taken back is saved as well.
  await type('[placeholder^="Hva den brukes til"]', 'Gammelt')
  await press('Lagre')
  const entry = { company: 'solbakken', id: 'ovn' }
  expect(saveChanges.mock.calls).toEqual([
    [{ value: 'hemmelig', notes: 'Nytt' }, entry], [{ value: 'hemmelig', notes: 'Gammelt' }, entry],
  ])
})
