import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { INGRID } from '../chat-core/chat/testing/client.ts'
import { withWorkspace } from '../chat-core/chat/testing/office.ts'
import { createNoticeStore } from '../chat-core/notices/notices.ts'
import { createVaultStore } from '../chat-core/vault/vaultStore.ts'
import type { BridgeEvents } from '../common/bridge.ts'
import { createVault } from '../desktop/system/vault.ts'
import { createFakePlatform } from '../desktop/testing/fakePlatform.ts'
import { createSecretCopy, followVault } from './vault.ts'

const office = withWorkspace()

/** The page's half and the desktop's, without the bridge between them. */
async function openDesktop(os: NodeJS.Platform) {
  const fake = createFakePlatform({ os })
  const window = new fake.platform.Window({})
  let tell: (moment: BridgeEvents['zelto:vault:lock']) => void = () => {}
  const machine = createVault({ platform: fake.platform, window: () => window, send: (_event, moment) => tell(moment) })
  const chat = await office.signIn(INGRID)
  await chat.getState().selectCompany('solbakken')
  const store = createVaultStore(chat, { notices: createNoticeStore() })
  const stop = followVault(store, {
    vaultCanUnlock: async () => machine.canUnlock(),
    vaultUnlock: () => machine.unlock(),
    vaultProtect: async on => (machine.protect(on), true),
    onVaultLock: handler => ((tell = handler), () => {}),
  })
  await Promise.resolve()
  const protection = () => fake.did.filter(one => one.startsWith('protect'))
  return { ...fake, machine, protection, stop, vault: store.getState }
}

test('a value is kept out of pictures of the screen, and hides or goes with the moment', async () => {
  const { machine, protection, stop, system, vault } = await openDesktop('darwin')
  await vault().open('kortterminal')
  expect(vault().active).toBeNull()
  system.isPerson = false
  expect(await vault().unlock()).toBe(false)
  system.isPerson = true
  expect(await vault().unlock()).toBe(true)

  await vault().open('kortterminal')
  await vault().reveal()
  expect(protection()).toEqual(['protect true'])
  machine.lock('blur')
  expect(protection()).toEqual(['protect true', 'protect false'])
  expect(vault()).toMatchObject({ revealed: null, active: { secret: { secret_id: 'kortterminal' } } })
  for (const moment of ['lock-screen', 'suspend'] as const) {
    await vault().unlock()
    await vault().open('kortterminal')
    expect(vault().active).not.toBeNull()
    machine.lock(moment)
    expect(vault()).toMatchObject({ active: null, unlockedAt: null })
  }
  stop()
})

test('a machine that cannot ask who is there opens the vault at once', async () => {
  const { stop, vault } = await openDesktop('linux')
  await vault().open('kortterminal')
  expect(vault().active).not.toBeNull()
  stop()
})

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true }))
afterEach(() => void vi.useRealTimers())

test('a copied secret leaves the clipboard, unless something else was copied since', async () => {
  const { platform, system } = createFakePlatform()
  const machine = createVault({ platform, window: () => null, send() {} })
  let [leave, comeBack] = [() => {}, () => {}]
  let isBarred = false
  const copy = createSecretCopy({
    write: async text => void (system.clipboard = text),
    clearIfHolding: async text => {
      if (isBarred) throw new Error('Not now')
      return machine.clearClipboard(text)
    },
    onLeave: run => (leave = run),
    onReturn: run => (comeBack = run),
  })
  await copy('A')
  await vi.advanceTimersByTimeAsync(20_000)
  await copy('B')
  await vi.advanceTimersByTimeAsync(29_000)
  expect(system.clipboard).toBe('B')
  await vi.advanceTimersByTimeAsync(1_500)
  expect(system.clipboard).toBe('')

  await copy('C')
  system.clipboard = 'et ord'
  await vi.advanceTimersByTimeAsync(31_000)
  expect(system.clipboard).toBe('et ord')

  await copy('D')
  leave()
  await vi.advanceTimersByTimeAsync(0)
  expect(system.clipboard).toBe('')

  isBarred = true
  await copy('E')
  await vi.advanceTimersByTimeAsync(31_000)
  isBarred = false
  comeBack()
  await vi.advanceTimersByTimeAsync(0)
  expect(system.clipboard).toBe('')
})
