/*
 * Checks what becomes of a device's keys when accounts are attached, detached and exchanged, and
 * when their storage fails. A test opens devices against a fresh workspace, then drives the store
 * behind them and compares its state with what the storage holds. Delayed requests and a load that
 * is answered by hand let a change of account overtake work that is still under way. Saves are
 * watched or made to fail, to show when keys are written and what happens if they can't be.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createWorkspace, type Workspace } from '../../workspace-server/workspace.ts'
import { INGRID, JONAS } from '../chat/testing/client.ts'
import { KeysNotSaved, memoryKeyStorage, type KeyStorage } from './keyFile.ts'
import { openDevice, rowOf, secureConversation, type Device } from './testing/device.ts'

let workspace: Workspace
beforeEach(() => {
  workspace = createWorkspace()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => {
  vi.restoreAllMocks()
  workspace.close()
})

const idOf = (device: Device) => device.store.getState().identity?.deviceId
/**
 * Keys are stored by account id, so another id on the same storage opens other keys.
 */
const attachAs = (device: Device, accountId: string, storage = device.storage) =>
  device.store.getState().attach(storage, { accountId, deviceName: 'Mac', platform: 'macos' })

test('a device stays the same device, and what another version saved moves aside', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const first = idOf(ingrid)
  await attachAs(ingrid, ingrid.account)
  expect(idOf(ingrid)).toBe(first)

  const newer = '{"version":2,"secrets":"of a later version"}'
  // Detaching writes what is still waiting to be saved, so it has to be over before the file is
  // replaced.
  await ingrid.store.getState().detach()
  await ingrid.storage.save(ingrid.account, newer)
  await attachAs(ingrid, ingrid.account)
  expect(ingrid.store.getState().status).toBe('ready')
  expect(idOf(ingrid)).not.toBe(first)
  expect(await ingrid.storage.load(`${ingrid.account}|version 2`)).toBe(newer)
})

test.each<[string, Partial<KeyStorage>]>([
  ['can not be read now', { load: () => Promise.reject(new Error('locked')) }],
  ['is damaged', { load: async () => '{"version":1,' }],
  ['is of another version and can not be set aside', {
    // This file can be parsed, so it would be moved aside as in the test before; the failing save
    // prevents that, and no new keys may take its place.
    load: async () => '{"version":2}',
    save: () => Promise.reject(new Error('full')),
  }],
])('a key file that %s is left alone', async (_name, broken) => {
  const ingrid = await openDevice(workspace, INGRID)
  const save = vi.fn(async () => {})
  // `broken` is spread last, so its functions replace the ones given here.
  await attachAs(ingrid, ingrid.account, { ...memoryKeyStorage(), save, ...broken })
  expect(ingrid.store.getState()).toMatchObject({ status: 'unavailable', identity: null })
  expect(ingrid.secure().ready).toBe(false)
  expect(save).not.toHaveBeenCalled()
})

test('nothing of one account reaches the next', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const other = await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  await ingrid.say(ref, 'Hei')
  const { publish, verifyLog } = ingrid.store.getState()
  const row = await rowOf(ingrid.client, ref)
  // Holds the first three requests for keys back, so that the work below is still waiting when the
  // other account is attached.
  workspace.faults.add({ path: '/keys/', delay: 20, times: 3 })
  const late = [
    verifyLog(ingrid.client),
    publish(ingrid.client),
    ingrid.secure().encryptForConversation(ingrid.client, row, 'For sent').catch(() => 'left'),
  ]
  await attachAs(ingrid, other.account, other.storage)
  // Each call ends in its own way: the log check answers a status, publishing answers false, and
  // encrypting rejects, which the catch above turns into 'left'.
  expect(await Promise.all(late)).toEqual(['unavailable', false, 'left'])
  expect(ingrid.store.getState()).toMatchObject({ logHead: null, logStatus: 'unknown', accountId: other.account })
  expect(idOf(ingrid)).toBe(idOf(other))
  // The loaded keys are now those of the other account, which has no text for this row, so only
  // the placeholder is left.
  expect(ingrid.secure().securePreview(row)).toBe('🔒 Kryptert melding')
  // The page's client still belongs to the account before.
  expect(await publish(ingrid.client)).toBe(false)

  await attachAs(ingrid, ingrid.account, ingrid.storage)
  expect(ingrid.secure().securePreview(row)).toBe('Hei')
})

test('a device that was revoked while another account opened leaves no keys behind', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  workspace.faults.add({ path: '/keys/devices', delay: 20, times: 1 })
  const revoked = ingrid.store.getState().revoke(ingrid.client, idOf(ingrid)!)
  // The revocation is still delayed here. It must remove the keys of the account it began with,
  // not those that are loaded when it ends.
  await attachAs(ingrid, 'somebody else')
  await revoked
  expect(await ingrid.storage.load(ingrid.account)).toBeNull()
  expect(ingrid.store.getState()).toMatchObject({ status: 'ready', accountId: 'somebody else' })
})

test('the newest attach wins', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  let answer = (_text: string | null) => {}
  const slow = { ...memoryKeyStorage(), load: () => new Promise<string | null>(resolve => (answer = resolve)) }
  const first = attachAs(ingrid, 'https://a|first@a.no', slow)
  // The first attach has to be waiting in its load before the second starts; otherwise `answer`
  // would still be the empty function from above.
  await vi.waitFor(() => expect(ingrid.store.getState().status).toBe('loading'))
  await attachAs(ingrid, ingrid.account)
  const opened = idOf(ingrid)
  // Null means that nothing is stored, which would lead to a new identity if this attach still
  // counted.
  answer(null)
  await first
  expect(ingrid.store.getState()).toMatchObject({ status: 'ready', accountId: ingrid.account })
  expect(idOf(ingrid)).toBe(opened)
})

test('an envelope comes out when its keys are saved as used, and not otherwise', async () => {
  const saved = memoryKeyStorage()
  const storage = { ...saved, save: vi.fn(saved.save) }
  const ingrid = await openDevice(workspace, INGRID, { storage })
  await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  const row = await rowOf(ingrid.client, ref)
  // The header's `dh` and `n` together name the step in the chain that the message key belongs to.
  // The same pair twice would mean that a key was used twice.
  const stepOf = async (device: Device) => {
    const { ciphertext } = await device.secure().encryptForConversation(device.client, row, 'Hei')
    const [, entry] = ciphertext.keys
    return entry && 'header' in entry && `${entry.header.dh}:${entry.header.n}`
  }
  const steps = [await stepOf(ingrid), await stepOf(ingrid)]
  // The page is killed: what was saved until now is all that the next start has.
  steps.push(await stepOf(await openDevice(workspace, INGRID, { storage })))
  expect(new Set(steps).size).toBe(3)

  // The restarted device can load its keys but can't save the next step as used, so encrypting
  // rejects instead of handing out the envelope.
  storage.save.mockRejectedValue(new Error('full'))
  const restarted = await openDevice(workspace, INGRID, { storage })
  await expect(stepOf(restarted)).rejects.toThrow(KeysNotSaved)
})

test('without a safe place for keys they live as long as the page, and work', async () => {
  // Unlike in the test before, no save has ever succeeded here, so there is no older file from
  // which a later start could repeat a step.
  const refusing = { ...memoryKeyStorage(), save: () => Promise.reject(new Error('no keyring')) }
  const ingrid = await openDevice(workspace, INGRID, { storage: refusing })
  const jonas = await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  await ingrid.say(ref, 'Hei')
  expect(await jonas.read(ref)).toEqual(['Hei'])
})

test('a burst of changes is saved once, a moment later', async () => {
  const saved = memoryKeyStorage()
  const storage = { ...saved, save: vi.fn(saved.save) }
  const timers = new Set<() => void>()
  const clock = {
    now: Date.now,
    // The callback is its own handle, so `clearTimeout` can take it out of the set again. Nothing
    // runs until the test calls it.
    setTimeout: (run: () => void) => (timers.add(run), run),
    clearTimeout: (run: unknown) => void timers.delete(run as () => void),
  }
  const ingrid = await openDevice(workspace, INGRID, { storage, clock })
  // Forgets the saves made while the device was opened.
  storage.save.mockClear()
  for (let seq = 1; seq <= 10; seq++) ingrid.secure().recordOwn('a:1', seq, { text: 'Hei', sender: INGRID, at: '' })
  expect(timers.size).toBe(1)
  for (const run of timers) run()
  // Waits for the save that the timer began, and shows that detaching adds no second one.
  await ingrid.store.getState().detach()
  expect(storage.save).toHaveBeenCalledTimes(1)
  // The single save holds the last of the ten records, so it was written from the state after the
  // whole burst.
  expect(await saved.load(ingrid.account)).toContain('"10":')
})
