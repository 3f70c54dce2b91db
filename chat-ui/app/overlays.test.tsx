// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import type { ApiClient } from '../../chat-core/api/client.ts'
import type { DriveFile } from '../../chat-core/api/driveRecords.ts'
import { makeRef } from '../../chat-core/api/refs.ts'
import type { Conversation, Message } from '../../chat-core/api/types.ts'
import { createChatStore } from '../../chat-core/chat/chatStore.ts'
import { createDriveStore } from '../../chat-core/drive/driveStore.ts'
import { createDriveSortStore } from '../../chat-core/drive/sorting.ts'
import { createDriveUserNames } from '../../chat-core/drive/userNames.ts'
import { createDriveViewsStore } from '../../chat-core/drive/views.ts'
import { createNoticeStore } from '../../chat-core/notices/notices.ts'
import { createCapabilitiesStore } from '../../chat-core/shell/capabilities.ts'
import { createShellStore } from '../../chat-core/shell/shell.ts'
import { createThreadOverlayStore } from '../../chat-core/shell/threadOverlays.ts'
import { createVaultStore } from '../../chat-core/vault/vaultStore.ts'
import { HostProvider } from '../host.tsx'
import { StoresProvider, type Stores } from '../stores.tsx'
import { Overlays } from './overlays.tsx'
import { ThreadOverlays } from './ThreadOverlays.tsx'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

// The save of the first dialog is held back until a second dialog of the same kind has taken its
// place. The answer then makes the first one close itself, which must not reach the second.
test('a late answer to a dialog that is gone leaves the next one of its kind open', async () => {
  const chat = createChatStore()
  const notices = createNoticeStore()
  const vault = createVaultStore(chat, { notices })
  const stores = { chat, notices, vault, capabilities: createCapabilitiesStore(chat), shell: createShellStore(chat) }
  const secret = { secret_id: 'ovn', name: 'Ovnen' }
  // Does nothing until `saveChanges` runs and puts the promise's own `resolve` here, so the test
  // decides when the save ends.
  let answer = (_saved: typeof secret) => {}
  vault.setState({ saveChanges: () => new Promise(resolve => (answer = resolve)) })
  const page = document.body.appendChild(document.createElement('div'))
  await act(async () =>
    createRoot(page).render(
      <HostProvider host={{ openLink: async () => {} }}>
        <StoresProvider stores={stores as Partial<Stores> as Stores}><Overlays /></StoresProvider>
      </HostProvider>,
    ))
  // Searches the page anew on each call, since the buttons change as one dialog gives way to
  // another.
  const button = (label: string) => [...page.querySelectorAll('button')].find(one => one.textContent?.trim() === label)

  const { show } = stores.shell.getState()
  await act(async () => show({ kind: 'vaultEntry', company: 'solbakken', secret }))
  // The dialog's code comes through a dynamic import that starts when the overlay is first drawn.
  // Without this wait there would be no 'Lagre' button to press.
  await act(() => vi.dynamicImportSettled())
  await act(async () => button('Lagre')!.click())
  // Locking the vault takes its dialog away while the save is still unanswered, as the empty list
  // below confirms.
  await act(async () => vault.getState().lock())
  expect(stores.shell.getState().overlays).toEqual([])

  // Without a `secret` the dialog is for a new entry. It has the same kind as the one that is
  // gone, but stands in the list as another overlay.
  await act(async () => show({ kind: 'vaultEntry', company: 'solbakken' }))
  await act(async () => answer(secret))
  // This label belongs to the new entry's dialog, so finding it shows that the late answer closed
  // nothing.
  expect(button('Legg til')).toBeDefined()
})

// The same rule for the overlays of a conversation, here across two kinds: a file is being sent
// when its dialog is closed, and a feedback form is open by the time the sending is done.
test('a document that arrives late in the conversation leaves open what somebody writes by then', async () => {
  const chat = createChatStore()
  const ref = makeRef('solbakken', '1')
  let answer = (_sent: { message_seq: number }) => {}
  // Each request stays open until the test calls `answer`, which stands for the server's reply
  // with the number of the sent message.
  const post = () => new Promise(resolve => (answer = resolve))
  chat.setState({
    activeId: ref,
    client: { baseUrl: 'https://zelto.example', me: 'ingrid', post } as Partial<ApiClient> as ApiClient,
    conversations: [{ conversation_id: ref, kind: 'group' } as Conversation],
    // Replaced by nothing, as the client above has no method but `post`.
    refreshThread: async () => {},
  })
  const driveSort = createDriveSortStore()
  const drive = createDriveStore(chat, { driveSort, notices: createNoticeStore() })
  const files = [{ file_id: 'leie', filename: 'Leie.pdf', permissions: [] } as Partial<DriveFile> as DriveFile]
  // The refreshes do nothing, so the one file put in here stays the whole list and no request is
  // made for it.
  drive.setState({ files, refresh: async () => {}, refreshSpaces: async () => {} })
  const driveViews = createDriveViewsStore(chat, { drive, driveUserNames: createDriveUserNames(chat) })
  const stores = { chat, drive, driveSort, driveViews, threadOverlays: createThreadOverlayStore(chat) }
  const page = document.body.appendChild(document.createElement('div'))
  await act(async () =>
    createRoot(page).render(
      <StoresProvider stores={stores as Partial<Stores> as Stores}><ThreadOverlays /></StoresProvider>,
    ))
  // Finds a button by its visible text or by its `aria-label`, because some have just one of them
  // to go by. A label that matches nothing makes the click throw, which ends the test at that
  // step.
  const press = (label: string) =>
    act(async () => [...page.querySelectorAll('button')]
      .find(one => [one.textContent?.trim(), one.getAttribute('aria-label')].includes(label))!.click())

  const { show } = stores.threadOverlays.getState()
  await act(async () => show({ kind: 'document' }))
  await act(() => vi.dynamicImportSettled())
  await press('Velg Leie.pdf')
  await press('Del')
  await press('Lukk')
  await act(async () => show({ kind: 'feedback', message: { message_seq: 1 } as Message }))
  await act(async () => answer({ message_seq: 2 }))
  // The reply passes through several promises in the store before the sharing counts as finished.
  // The empty `act` after this lets React draw what came of it, so that a wrongly closed form
  // would be seen as missing below.
  await vi.waitFor(() => expect(drive.getState().busy).toBe(false))
  await act(async () => {})
  expect(page.querySelector('[aria-label="Hva ble feil"]')).not.toBeNull()
})
