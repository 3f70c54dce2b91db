// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import { createChatStore } from '../../chat-core/chat/chatStore.ts'
import { createNoticeStore } from '../../chat-core/notices/notices.ts'
import { NewerBackup } from '../../chat-core/secure/backup.ts'
import type { BackupBlob } from '../../chat-core/secure/directory.ts'
import { createSecureStore } from '../../chat-core/secure/store.ts'
import { StoresProvider, type Stores } from '../stores.tsx'
import { EncryptedBackup } from './EncryptedBackup.tsx'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

test('the passphrase stays as it was sent until the backup is locked with it, and replaces a newer one only when told to', async () => {
  const secure = createSecureStore()
  let refuse = (_reason: Error) => {}
  const replaced: (BackupBlob | undefined)[] = []
  secure.setState({
    identity: { deviceId: 'mac' } as NonNullable<ReturnType<typeof secure.getState>['identity']>,
    backupMeta: async () => ({ exists: false }),
    createBackup: (_client, _passphrase, known) => {
      replaced.push(known)
      return new Promise((_, reject) => (refuse = reject))
    },
  })
  const page = document.body.appendChild(document.createElement('div'))
  const notices = createNoticeStore()
  const stores = { chat: createChatStore(), notices, secure } as Partial<Stores> as Stores
  const root = createRoot(page)
  await act(async () => root.render(<StoresProvider stores={stores}><EncryptedBackup /></StoresProvider>))
  const press = (label: string) =>
    act(async () => Array.from(page.querySelectorAll('button')).find(one => one.textContent === label)!.click())
  await press('Lag sikkerhetskopi')

  const fields = Array.from(page.querySelectorAll<HTMLInputElement>('input[type=password]'))
  const { set: write } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!
  for (const field of fields) {
    await act(async () => {
      write!.call(field, 'måne over fjorden')
      field.dispatchEvent(new Event('input', { bubbles: true }))
    })
  }
  await act(async () => page.querySelector<HTMLElement>('input[type=checkbox]')!.click())
  await press('Lagre sikkerhetskopi')
  expect(fields.map(field => field.readOnly)).toEqual([true, true])
  await act(async () => refuse(new Error('Ingen plass.')))
  expect(page.textContent).toContain('Ingen plass.')
  expect(fields.map(field => field.readOnly)).toEqual([false, false])

  // Pressing again says nothing of the other device's backup; its own box does.
  const newer = { exists: true, version: 2, device_id: 'laptopen' }
  for (const isTold of [false, false, true]) {
    if (isTold) await act(async () => page.querySelectorAll<HTMLElement>('input[type=checkbox]')[1]!.click())
    await press('Lagre sikkerhetskopi')
    await act(async () => refuse(new NewerBackup(newer)))
    expect(page.textContent).toContain('av laptopen')
  }
  expect(replaced.slice(1)).toEqual([{ exists: false }, { exists: false }, newer])

  // Who has left the settings hears of it elsewhere, and of no try before the last.
  notices.getState().show({ key: 'key-backup', text: 'Før', tone: 'error', retrying: false }, 0)
  await press('Lagre sikkerhetskopi')
  expect(notices.getState().notices).toEqual([])
  await act(async () => root.unmount())
  refuse(new Error('Ingen plass.'))
  await expect.poll(() => notices.getState().notices).toMatchObject([{ text: 'Sikkerhetskopi av nøklene: Ingen plass.' }])
})
