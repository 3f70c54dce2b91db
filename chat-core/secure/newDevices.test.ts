/*
 * Opens several devices against one workspace server and checks which key events each device has
 * noted after it asks the directory or reads messages. Events arise on two paths: a listing passes
 * through `refresh` and `newsAmong`, an opened message through `openMessage` and `noteWriter`.
 * What either path tells depends on the lists, sessions and events that the ring already holds, so
 * the order of calls within a test is part of what it checks. Each test starts with a new
 * workspace.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createWorkspace, type Workspace } from '../../workspace-server/workspace.ts'
import { INGRID, JONAS } from '../chat/testing/client.ts'
import { openDevice, secureConversation, type Device } from './testing/device.ts'

const HANNE = 'hanne.dahl@solbakken.example'

let workspace: Workspace
beforeEach(() => void (workspace = createWorkspace()))
afterEach(() => workspace.close())

const idOf = ({ store }: Device) => store.getState().identity!.deviceId
/**
 * Listings pass 0 as `afterSeq`, so the events they add are placed before the first message.
 */
const ask = ({ client, store }: Device, email = JONAS) => store.getState().ensurePeers(client, email, 0)
/** What this device has told of somebody's keys. */
const told = ({ store }: Device, email = JONAS) =>
  store.getState().securityEventsFor(email).map(({ kind, deviceId }) => `${kind} ${deviceId}`)
/**
 * Opening on the same storage brings back what was saved, so events and lists have to survive the
 * round trip.
 */
const restart = async ({ me, storage, store }: Device) => {
  await store.getState().detach()
  return openDevice(workspace, me, { storage })
}
/** What the directory tells of a device is up to the server. */
const list = (device: Device, isListed: boolean) =>
  workspace.core.db.run('UPDATE devices SET revoked = ? WHERE device_id = ?', isListed ? 0 : 1, idOf(device))

test('a device that takes the place of withdrawn ones is new, and a colleague\'s very first one is not', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  await ask(ingrid)
  const jonas = await openDevice(workspace, JONAS)
  await ask(ingrid)
  expect(told(ingrid)).toEqual([])

  list(jonas, false)
  // The list is empty now, but the `device_removed` event stays. It alone makes `wasListed` true
  // at the next listing, when no known device is left.
  await ask(ingrid)
  const another = await openDevice(workspace, JONAS)
  await ask(ingrid)
  // The second ask finds the device among the known ones, so nothing is added and the event isn't
  // repeated.
  await ask(ingrid)
  expect(told(ingrid)).toEqual([`device_removed ${idOf(jonas)}`, `new_device ${idOf(another)}`])
})

test('an answer without a list withdraws nobody', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  await openDevice(workspace, JONAS)
  await ask(ingrid)
  // If a body without a list passed for an empty list, `jonas` would be noted as removed here and
  // as new at the next ask.
  workspace.faults.add({ path: '/keys/devices', status: 200, body: {}, times: 1 })
  await expect(ask(ingrid)).rejects.toThrow('no devices')
  await ask(ingrid)
  expect(told(ingrid)).toEqual([])
})

test('who writes first isn\'t new, and known from then on', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const jonas = await openDevice(workspace, JONAS)
  const ref = await secureConversation(jonas, INGRID)
  await jonas.say(ref, 'Hei')
  await ingrid.read(ref)
  // The first message is let through by `isFirst`, since nobody else has written and no list was
  // taken. By now a session exists on which the peer has written, so `isKnown` holds.
  await jonas.say(ref, 'Er du der?')
  await ingrid.read(ref)
  expect(told(ingrid)).toEqual([])

  // Before she has ever asked for his devices, the server lists another in place of his.
  const another = await openDevice(workspace, JONAS)
  list(jonas, false)
  await ask(ingrid)
  // The list lacks the one device that has written, so it isn't taken on trust. No
  // `device_removed` appears for `jonas`, because only devices of an earlier list can be gone.
  expect(told(ingrid)).toEqual([`new_device ${idOf(another)}`])
})

test('a device that no directory lists is told of when it writes, once, and gets its name when it is listed', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const jonas = await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  await ingrid.say(ref, 'Hei')
  const number = ingrid.store.getState().safetyNumberWith(INGRID, JONAS)
  const another = await openDevice(workspace, JONAS)
  list(another, false)
  // Both texts have to open, but only the first adds an event: for the second, `lastEvent` finds
  // the device already told of.
  for (const text of ['Send lønnslisten', 'Nå']) {
    await another.say(ref, text)
    expect((await ingrid.read(ref)).at(-1)).toBe(text)
  }
  const events = () => ingrid.store.getState().securityEventsFor(JONAS)
  // The first text is message 2, and `noteWriter` places the event one earlier, hence `afterSeq`
  // 1. The name is empty because a message doesn't carry it.
  expect(events()).toMatchObject([{ kind: 'new_device', deviceId: idOf(another), deviceName: '', afterSeq: 1 }])
  expect(ingrid.store.getState().safetyNumberWith(INGRID, JONAS)).toEqual(number)

  list(another, true)
  await ask(ingrid)
  // `nameDevices` fills in the name of the existing event. A second event would fail this check
  // too, since the arrays must have equal length.
  expect(events()).toMatchObject([{ kind: 'new_device', deviceName: 'Mac · Zelto Chat' }])

  // What a withdrawn device has written before is old; what it writes afterwards isn't.
  await another.say(ref, 'Før')
  // Puts the removal later than the message, so that the message counts as written while the
  // device was listed.
  await new Promise(resolve => setTimeout(resolve, 5))
  list(another, false)
  await ask(ingrid)
  await ingrid.read(ref)
  expect(events().map(({ kind }) => kind)).toEqual(['new_device', 'device_removed'])
  // `noteWriter` takes a message with the very time of the removal as old, so this one needs a
  // later time.
  await new Promise(resolve => setTimeout(resolve, 5))
  await another.say(ref, 'Etter')
  await ingrid.read(ref)
  expect(events().map(({ kind }) => kind)).toEqual(['new_device', 'device_removed', 'new_device'])
  expect(told(ingrid)).not.toContain(`new_device ${idOf(jonas)}`)
})

test('whatever joins my own devices is told of once, also when I had only one', async () => {
  let ingrid = await openDevice(workspace, INGRID)
  await ask(ingrid)
  const second = await openDevice(workspace, INGRID)
  await ask(ingrid)
  const third = await openDevice(workspace, INGRID)
  await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  await third.say(ref, 'Skrevet i mitt navn')
  await ingrid.read(ref)
  ingrid = await restart(ingrid)
  await ask(ingrid)
  // For one's own address `wasListed` accepts an earlier list that was empty, so `second` counts
  // as new although no other device was known before it. `third` has written and is listed as
  // well, and still has just one event after the restart.
  expect(told(ingrid, INGRID)).toEqual([`new_device ${idOf(second)}`, `new_device ${idOf(third)}`])
  // The newest device finds the others there.
  await ask(third)
  expect(told(third, INGRID)).toEqual([])
})

test('a restored device tells once of what has joined since its backup', async () => {
  const old = await openDevice(workspace, INGRID)
  await ask(old)
  await old.store.getState().createBackup(old.client, 'en lang frase')
  let newer = await openDevice(workspace, INGRID)
  // Taken before the restore, since `refresh` leaves out a device's own id. The event expected on
  // `newer` can therefore only appear if it goes by another id afterwards.
  const before = idOf(newer)
  await newer.store.getState().restoreBackup(newer.client, 'en lang frase')
  // A single round would pass even if the event or the new list weren't saved; after a restart the
  // device would then be told of again.
  for (let start = 0; start < 3; start++) {
    await ask(newer)
    newer = await restart(newer)
  }
  await ask(old)
  for (const device of [newer, old]) expect(told(device, INGRID)).toEqual([`new_device ${before}`])
})

test('keys that were saved before anybody was told of such devices raise no alarm', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const mine = await openDevice(workspace, INGRID)
  const jonas = await openDevice(workspace, JONAS)
  const hanne = await openDevice(workspace, HANNE)
  const phone = await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS, HANNE)
  for (const device of [hanne, phone]) await device.say(ref, 'Hei')
  await ingrid.read(ref)
  await ingrid.store.getState().detach()
  const saved = JSON.parse((await ingrid.storage.load(ingrid.account))!)
  // Builds one device in the saved shape of `peers`. The key comes from the server's own table,
  // because any other would be noted as `key_changed` at the next listing.
  const known = (device: Device) => ({
    [idOf(device)]: {
      deviceId: idOf(device),
      identityKey: workspace.core.db.get<{ identity_key: string }>(
        'SELECT identity_key FROM devices WHERE device_id = ?', idOf(device))!.identity_key,
      deviceName: 'Mac · Zelto Chat',
      platform: 'macos',
    },
  })
  // Hanne and a phone have only written so far, and somebody once had no keys.
  const peers = { [INGRID]: known(mine), [JONAS]: known(jonas), 'silje.moen@solbakken.example': {} }
  // With `events` empty, only the sessions still show that `hanne` and `phone` have written
  // before.
  await ingrid.storage.save(ingrid.account, JSON.stringify({ ...saved, peers, events: {} }))

  const updated = await openDevice(workspace, INGRID, { storage: ingrid.storage })
  await openDevice(workspace, 'silje.moen@solbakken.example')
  const people = [INGRID, JONAS, HANNE, 'silje.moen@solbakken.example']
  const toldOfAll = () => people.flatMap(email => told(updated, email))
  for (const device of [jonas, phone, hanne, mine]) await device.say(ref, 'Hei igjen')
  // The first two messages are the greetings from before the save.
  expect((await updated.read(ref)).slice(2)).toEqual(Array.from({ length: 4 }, () => 'Hei igjen'))
  // `jonas` and `mine` stand in the saved lists, so `noteWriter` returns at once. `phone` and
  // `hanne` stand in none and pass as known by their sessions.
  expect(toldOfAll()).toEqual([])
  // What has joined since the last list is told of with the next one, as ever.
  for (const email of people) await ask(updated, email)
  // Only `phone` joins a list that already had a device. The other two colleagues get their first
  // real list: an empty earlier one doesn't count for them, and `hanne`, the one writer there, is
  // in hers.
  expect(toldOfAll()).toEqual([`new_device ${idOf(phone)}`])
})
