/*
 * Runs whole devices against an in-process workspace server and checks what their owners can read,
 * which security events they are told of and what stays in storage. The devices meet only through
 * `workspace`, which is made anew for each test. `openDevice` without a storage gives a new device
 * with keys of its own; with the storage of an earlier one it brings that device back, so a
 * restart here is `detach` first and `openDevice` second. Talk goes through `say` and `read`,
 * while tests that need special rows call `encryptForConversation` and `decryptMessages`
 * themselves. A fault with `times: 1` is meant for one request, so it is added just before the
 * call that should meet it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createWorkspace, type Workspace } from '../../workspace-server/workspace.ts'
import { ZeltoHttpError } from '../api/client.ts'
import type { ConversationRef, Message } from '../api/types.ts'
import { INGRID, JONAS } from '../chat/testing/client.ts'
import { fastClock } from '../chat/testing/clock.ts'
import { NewerBackup } from './backup.ts'
import { getLogInclusion, revokeDevice } from './directory.ts'
import { base64Encode } from './encoding.ts'
import { OthersListed } from './engine.ts'
import type { SecureEnvelope } from './envelope.ts'
import { createDeviceIdentity } from './identity.ts'
import { memoryKeyStorage } from './keyFile.ts'
import { openDevice, rowOf, secureConversation, type Device } from './testing/device.ts'

const HANNE = 'hanne.dahl@solbakken.example'

let workspace: Workspace
// Message numbers, the key log and the injected faults start afresh here, which the tests count on
// when they name exact versions and sizes. `void` keeps the hook from returning the workspace,
// because Vitest gives a meaning to what a `beforeEach` returns.
beforeEach(() => void (workspace = createWorkspace()))
// The spies go before the workspace closes, since one of them sits on the workspace's own `fetch`.
afterEach(() => {
  vi.restoreAllMocks()
  workspace.close()
})

/**
 * Gives the kinds in the order the store holds them. The tests compare the full list, so an event
 * too many fails them just as a missing one does.
 */
const eventKinds = (device: Device, email: string) =>
  device.store.getState().securityEventsFor(email).map(event => event.kind)

test('people with several devices read each other everywhere, also after a restart', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const ingridsOther = await openDevice(workspace, INGRID)
  const jonas = await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  await ingrid.say(ref, 'Hei Jonas')
  await jonas.say(ref, 'Hei Ingrid')
  // The second device of the same person writes too, so the first one has to open a message that
  // bears its own owner's address but that it didn't send.
  await ingridsOther.say(ref, 'Jeg sitter på toget')
  const said = ['Hei Jonas', 'Hei Ingrid', 'Jeg sitter på toget']
  for (const device of [ingrid, ingridsOther, jonas]) expect(await device.read(ref)).toEqual(said)

  await jonas.store.getState().detach()
  // The storage of the detached device is handed over, so this is the same device with the same
  // sessions and no new one to Ingrid.
  const restarted = await openDevice(workspace, JONAS, { storage: jonas.storage })
  await ingrid.say(ref, 'God tur')
  expect(await restarted.read(ref)).toEqual([...said, 'God tur'])

  // A device reads what was sent since it came, and nothing older.
  const late = await openDevice(workspace, JONAS)
  await ingrid.say(ref, 'Ny mobil?')
  // Four messages were sent before this device existed, so nothing in them is sealed for it and
  // they read as null. Only the fifth was encrypted with the device in the list.
  expect(await late.read(ref)).toEqual([null, null, null, null, 'Ny mobil?'])
  // One event for three openings under Jonas's address: his first device was there before Ingrid
  // wrote, the restart kept its identity, and only the late one is new to her.
  expect(eventKinds(ingrid, JONAS)).toEqual(['new_device'])
})

test('first messages may cross', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const jonas = await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  // Neither has read anything yet, so both may start a session at the same time and then get the
  // other's start on top of their own. The second round shows that the two ends still understand
  // each other afterwards.
  await Promise.all([ingrid.say(ref, 'Hei'), jonas.say(ref, 'Hei')])
  await Promise.all([ingrid.say(ref, 'Du først'), jonas.say(ref, 'Du først')])
  for (const device of [ingrid, jonas]) {
    // Both people say the same words in a round, so this list holds whichever of the two messages
    // the server numbers first.
    expect(await device.read(ref)).toEqual(['Hei', 'Hei', 'Du først', 'Du først'])
  }
})

test('a long thread opens from its end, with a restart on the way up', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const jonas = await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  for (let number = 1; number <= 120; number++) await ingrid.say(ref, String(number))
  const texts = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => String(from + index))
  // Without a second argument `read` gives the newest page of 50, here 71 to 120. That skips 70
  // messages of the session, and what is needed to open those must be kept for later.
  expect(await jonas.read(ref)).toEqual(texts(71, 120))
  // The restart comes while 1 to 70 are still unopened, so their keys have to survive in storage
  // and not just in memory.
  await jonas.store.getState().detach()
  const restarted = await openDevice(workspace, JONAS, { storage: jonas.storage })
  // The second argument is the message to read back from, itself left out: before 71 come 21 to
  // 70, and before 21 only the 20 that are left.
  expect(await restarted.read(ref, 71)).toEqual(texts(21, 70))
  expect(await restarted.read(ref, 21)).toEqual(texts(1, 20))
  // The newest page was opened before the restart, and going through the older ones must not cost
  // it.
  expect(await restarted.read(ref)).toEqual(texts(71, 120))
})

test('what came with more than a thousand unread before it opens once older ones have', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const jonas = await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  const row = await rowOf(ingrid.client, ref)
  const sent: Message[] = []
  // The messages are sealed but not posted, so the test decides which of them Jonas sees and in
  // what order.
  for (let message_seq = 1; message_seq <= 1002; message_seq++) {
    const { ciphertext } = await ingrid.secure().encryptForConversation(ingrid.client, row, String(message_seq))
    sent.push({ message_seq, conversation_id: ref, sender_email: INGRID, body: '', created_at: '', ciphertext })
  }
  const read = (...messages: Message[]) => jonas.secure().decryptMessages(ref, messages).map(message => message.body)
  // 1001 messages lie unopened before the last one, which is more than a session will skip in one
  // go. It must come back empty and must not spoil the session for the older ones.
  expect(read(sent.at(-1)!)).toEqual([''])
  const tryAgain = vi.fn()
  jonas.store.getState().engine.onKeysChanged(tryAgain)
  // Indexes 900 to 949 hold the messages 901 to 950. Opening them moves the session forward, so
  // only 951 to 1001, 51 messages, are left between it and the last one.
  expect(read(...sent.slice(900, 950))).toEqual(sent.slice(900, 950).map(message => String(message.message_seq)))
  // The engine tells its listeners later, not within `decryptMessages`, hence the wait. This
  // signal is how a view learns that a row it showed as closed is worth another try.
  await vi.waitFor(() => expect(tryAgain).toHaveBeenCalledTimes(1))
  expect(read(sent.at(-1)!)).toEqual(['1002'])
})

test('keys and texts move to a new machine, and both directions work on', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const jonas = await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  await ingrid.say(ref, 'Før kopien')
  await jonas.say(ref, 'Svar')
  // Ingrid takes in the answer before the backup is made, so that both texts and the session as it
  // stands after them are part of it.
  await ingrid.read(ref)
  expect(await ingrid.store.getState().createBackup(ingrid.client, 'en lang frase')).toMatchObject({ version: 1 })
  // The old machine goes on for a while, so the sessions in the backup are behind.
  for (const text of ['a', 'b']) {
    await ingrid.say(ref, text)
    await jonas.read(ref)
    await jonas.say(ref, text)
    await ingrid.read(ref)
  }

  const newer = await openDevice(workspace, INGRID)
  await jonas.say(ref, 'Lest på den nye')
  await newer.read(ref)
  // Sealed under what the new device holds before the restore. The restore puts the backup's
  // identity in its place, so this draft can't be opened afterwards and gives null instead of
  // throwing.
  const unsent = newer.secure().sealUnsent('kladd')!
  const { restoreBackup, verifyLog } = newer.store.getState()
  // The wrong passphrase is tried first, to show that a failed attempt leaves the device able to
  // restore with the right one.
  expect(await restoreBackup(newer.client, 'en annen frase')).toBe('wrong-passphrase')
  expect(await restoreBackup(newer.client, 'en lang frase')).toBe('restored')
  // A restored device takes over the identity from the backup, so from here on two machines share
  // one device id.
  expect(newer.store.getState().identity?.deviceId).toBe(ingrid.store.getState().identity?.deviceId)
  expect(newer.secure().openUnsent(unsent)).toBeNull()

  await newer.say(ref, 'Fra den nye')
  await jonas.read(ref)
  await jonas.say(ref, 'Til den nye')
  expect(await jonas.read(ref)).toEqual([
    'Før kopien', 'Svar', 'a', 'a', 'b', 'b', 'Lest på den nye', 'Fra den nye', 'Til den nye',
  ])
  const read = await newer.read(ref)
  // Places 2 to 5 are the two rounds of "a" and "b" that only the old machine took part in after
  // the backup, so nothing is claimed about them. The first two texts come from the backup, and
  // place 6 was read on this device before the restore and must not be lost by it.
  expect([...read.slice(0, 2), ...read.slice(6)]).toEqual([
    'Før kopien', 'Svar', 'Lest på den nye', 'Fra den nye', 'Til den nye',
  ])
  expect(await verifyLog(newer.client)).toBe('ok')
})

test('a backup replaces no newer one of another device that the person has not seen', async () => {
  const mac = await openDevice(workspace, INGRID)
  const laptop = await openDevice(workspace, INGRID)
  const { backupMeta, createBackup } = mac.store.getState()
  // Asked for before there is a backup, so it stands for a person who has seen none. It is used
  // again at the end, when it is long out of date.
  const seen = await backupMeta(mac.client)
  expect(await createBackup(mac.client, 'en lang frase', seen)).toMatchObject({ version: 1 })
  await laptop.store.getState().createBackup(laptop.client, 'en annen frase')

  // The error is caught as a value because its `found` is needed below: it tells which backup
  // stands in the way, and handing it back is how the person agrees to replace it.
  const refused = await createBackup(mac.client, 'en lang frase', seen).catch((error: unknown) => error)
  expect(refused).toBeInstanceOf(NewerBackup)
  const { found } = refused as NewerBackup
  expect(found).toMatchObject({ version: 2, device_id: laptop.store.getState().identity!.deviceId })
  // If the present backup can't be looked up, even a backup with consent is refused. Version 2 is
  // still there afterwards, so nothing was overwritten blindly.
  workspace.faults.add({ path: '/backup', method: 'GET', status: 503, times: 1 })
  await expect(createBackup(mac.client, 'en lang frase', found)).rejects.toThrow('Fikk ikke kontakt med sikkerhetskopien.')
  expect(await backupMeta(mac.client)).toMatchObject({ version: 2 })

  // The person says that it may go, and needn't say so of the device's own.
  expect(await createBackup(mac.client, 'en lang frase', found)).toMatchObject({ version: 3 })
  // `seen` is as old as in the refused call, yet this one goes through: the newest backup is now
  // version 3, which this same device made.
  expect(await createBackup(mac.client, 'en lang frase', seen)).toMatchObject({ version: 4 })
})

test('a backup whose answer got lost counts when it is there, and else the person hears which passphrase may open it', async () => {
  const { client, store } = await openDevice(workspace, INGRID)
  const { createBackup, restoreBackup } = store.getState()
  await createBackup(client, 'en lang frase')
  const lose = () => workspace.faults.add({ path: '/backup', method: 'PUT', cut: true, times: 1 })
  lose()
  // The answer to the upload is cut off, but the call still resolves with version 2, since the
  // stored backup can be found by asking for it.
  expect(await createBackup(client, 'en ny lang frase')).toMatchObject({ version: 2 })

  workspace.faults.add({ path: '/backup', method: 'PUT', status: 502, times: 1 })
  // Here the server answers with an error, and that error reaches the caller as it is, unlike the
  // lost answer above.
  await expect(createBackup(client, 'en tredje frase')).rejects.toBeInstanceOf(ZeltoHttpError)

  // The server is gone after it has stored the third.
  const { fetcher } = client
  // The lookup has to fail only after the upload. A fault added up front could be spent on a
  // request that `createBackup` makes before the PUT, so it is added at the moment the PUT goes
  // out.
  client.setFetcher((url, init) => {
    if (init.method === 'PUT') workspace.faults.add({ path: '/backup', method: 'GET', status: 503, times: 1 })
    return fetcher!(url, init)
  })
  lose()
  await expect(createBackup(client, 'en tredje frase')).rejects.toThrow('da er det den nye passordfrasen som åpner den')
  // Shows that the warning was right: the upload had been stored although neither its answer nor
  // the lookup got through, so the new passphrase opens it.
  expect(await restoreBackup(client, 'en tredje frase')).toBe('restored')
})

test('after a restore both directions go on, whoever wrote what since the backup', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const jonas = await openDevice(workspace, JONAS)
  const hanne = await openDevice(workspace, HANNE)
  const withJonas = await secureConversation(ingrid, JONAS)
  const withHanne = await secureConversation(ingrid, HANNE)
  // Takes a full round for every text: one says it, the other reads and answers, and the first
  // reads that. Turning direction each time moves the sessions on at both ends, so they get well
  // ahead of a backup.
  const talk = async (ref: ConversationRef, one: Device, other: Device, ...texts: string[]) => {
    for (const text of texts) {
      await one.say(ref, text)
      await other.read(ref)
      await other.say(ref, `${text}, ja`)
      await one.read(ref)
    }
  }
  await talk(withJonas, ingrid, jonas, 'Før')
  // Makes Hanne's device known to Ingrid before the backup without starting a session with it. The
  // first start between them then comes after the backup and falls to prekeys that the backup also
  // holds.
  await ingrid.store.getState().ensurePeers(ingrid.client, HANNE, 0)
  await ingrid.store.getState().createBackup(ingrid.client, 'en lang frase')
  await talk(withJonas, jonas, ingrid, 'Etter', 'Senere')
  // When the backup was made, these two had never talked, but knew of each other.
  await talk(withHanne, hanne, ingrid, 'Hei')

  const storage = memoryKeyStorage()
  let newer = await openDevice(workspace, INGRID, { storage })
  await newer.store.getState().restoreBackup(newer.client, 'en lang frase')
  // Two kinds of outdated sessions are tried: with Jonas the backup holds one that has since moved
  // on, and with Hanne it holds none. A start that names a one-time prekey with an id below
  // `backedUpPrekeys` makes `answerStart` mark the session `onlyReads`, so what the new machine
  // seals has to go over another one.
  for (const [ref, colleague] of [[withJonas, jonas], [withHanne, hanne]] as const) {
    await newer.read(ref)
    // The colleague may still write on the session that the old machine had. Whether this message
    // opens isn't checked, and the slices below leave it out; what counts is that the talk after
    // it works.
    await colleague.say(ref, 'Til den gamle')
    await newer.read(ref)
    // What marks the old sessions outlives the page.
    await newer.store.getState().detach()
    newer = await openDevice(workspace, INGRID, { storage })
    await talk(ref, newer, colleague, '1', '2', '3')
    const talked = ['1', '1, ja', '2', '2, ja', '3', '3, ja']
    // Three rounds give six messages, so the last six are just this talk, without the older ones
    // that may be closed.
    expect((await colleague.read(ref)).slice(-6)).toEqual(talked)
    expect((await newer.read(ref)).slice(-6)).toEqual(talked)
  }
})

test('a revoked device is left out, and this one forgets everything', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const jonas = await openDevice(workspace, JONAS)
  const jonasOther = await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  await ingrid.say(ref, 'Til begge')
  await jonas.read(ref)
  // The id is noted now, because the sender addresses devices by it and this is what Jonas
  // withdraws from his other device.
  const stolen = jonasOther.store.getState().identity!.deviceId
  await jonas.store.getState().revoke(jonas.client, stolen)
  await ingrid.say(ref, 'Til den ene')
  expect(await jonas.read(ref)).toEqual(['Til begge', 'Til den ene'])
  // The withdrawn device keeps what it has been sent and can open it, but the later message has no
  // key for it.
  expect(await jonasOther.read(ref)).toEqual(['Til begge', null])
  expect(eventKinds(ingrid, JONAS)).toEqual(['device_removed'])

  // A change that waits to be saved, and one on its way, must not bring the file back.
  jonas.secure().recordOwn(ref, 9, { text: 'Hei', sender: JONAS, at: '' })
  // Not awaited, so that the send is still under way while the device withdraws itself. It may end
  // either way, and the `catch` makes both outcomes fine.
  const sending = jonas.say(ref, 'Siste').catch(() => 'not sent')
  await jonas.store.getState().revoke(jonas.client, jonas.store.getState().identity!.deviceId)
  await sending
  // Gives a delayed save time to happen. Without the wait the storage could be found empty now and
  // be written again a moment later.
  await new Promise(resolve => setTimeout(resolve, 300))
  expect(await jonas.storage.load(jonas.account)).toBeNull()
  expect(jonas.store.getState()).toMatchObject({ status: 'idle', accountId: null, identity: null })
  expect(jonas.secure().ready).toBe(false)
})

test('a withdrawn device comes back as a new one, with the texts it has', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const jonas = await openDevice(workspace, JONAS)
  const old = await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  await ingrid.say(ref, 'Til begge')
  await old.read(ref)
  const unsent = old.secure().sealUnsent('kladd')!
  const idOf = ({ store }: Device) => store.getState().identity!.deviceId
  // Detaches before it opens the same storage again, so the returned device is the old one after a
  // restart. The one passed in must not be used from then on.
  const restart = async (device: Device) => {
    await device.store.getState().detach()
    return openDevice(workspace, JONAS, { storage: device.storage })
  }
  const withdrawn = idOf(old)
  await jonas.store.getState().revoke(jonas.client, withdrawn)

  // Whoever can't learn whether it was withdrawn doesn't publish, and keeps its keys.
  workspace.faults.add({ path: '/keys/devices', method: 'GET', status: 500, times: 1 })
  const asked = await restart(old)
  // With the device list out of reach the device can't tell withdrawn from unknown, so it keeps
  // its identity. Making new keys on a mere server error would cost it its sessions.
  expect(idOf(asked)).toBe(withdrawn)
  await ingrid.say(ref, 'Til den ene')
  expect(await asked.read(ref)).toEqual(['Til begge', null])

  // Now the list can be read and shows the withdrawal, but telling the directory of the new keys
  // fails. The device must hold on to the identity it has just made.
  workspace.faults.add({ path: '/keys/devices', method: 'POST', status: 503, times: 1 })
  const back = await restart(asked)
  const renewed = idOf(back)
  expect(renewed).not.toBe(withdrawn)
  // The directory hasn't heard of the new keys. The next try tells it of these, and not of yet others.
  const { publish } = back.store.getState()
  expect(back.store.getState().identity!.publishedAt).toBeNull()
  expect([await publish(back.client), idOf(back)]).toEqual([true, renewed])
  // The draft was sealed before the device got its new identity and still opens. That differs from
  // a restore, where an earlier draft is lost.
  expect(back.secure().openUnsent(unsent)).toBe('kladd')
  await ingrid.say(ref, 'Til den nye')
  expect(await back.read(ref)).toEqual(['Til begge', null, 'Til den nye'])
  await back.say(ref, 'Her er jeg')
  expect((await ingrid.read(ref)).at(-1)).toBe('Her er jeg')
  expect(eventKinds(ingrid, JONAS)).toEqual(['device_removed', 'new_device'])

  // A directory that has lost all my devices gets the same ones again.
  for (const device of [jonas, back]) workspace.core.db.run('DELETE FROM devices WHERE device_id = ?', idOf(device))
  expect(idOf(await restart(back))).toBe(renewed)
})

test('when the old machine is withdrawn after a restore, the new one soon reads again', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const old = await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  await ingrid.say(ref, 'Før')
  await old.read(ref)
  await old.store.getState().createBackup(old.client, 'en lang frase')
  const newer = await openDevice(workspace, JONAS, { clock: fastClock(1000) })
  await newer.store.getState().restoreBackup(newer.client, 'en lang frase')
  const identity = () => newer.store.getState().identity!
  // The restored machine has the old one's id, so withdrawing that id hits both, although only the
  // old machine was meant.
  const shared = identity().deviceId
  await old.store.getState().revoke(old.client, shared)
  await ingrid.say(ref, 'Uten den nye')

  // Until the directory has answered, nothing changes.
  workspace.faults.add({ path: '/keys/devices', method: 'GET', status: 503, times: 1 })
  // The unreadable message is what makes the device ask the directory about itself. That request
  // fails here, and the short wait below shows that a failure doesn't change the identity.
  expect(await newer.read(ref)).toEqual(['Før', null])
  await new Promise(resolve => setTimeout(resolve, 100))
  expect(identity().deviceId).toBe(shared)
  await newer.read(ref)
  // The renewal runs in the background after the read, first the new identity and then its
  // publishing, so both are waited for before Ingrid writes again.
  await vi.waitFor(() => expect(identity().deviceId).not.toBe(shared))
  await vi.waitFor(() => expect(identity().publishedAt).not.toBeNull())
  await ingrid.say(ref, 'Til den nye')
  expect(await newer.read(ref)).toEqual(['Før', null, 'Til den nye'])

  // These keys are its own, so whoever withdraws it now means it.
  await ingrid.store.getState().ensurePeers(ingrid.client, JONAS, 0)
  const own = identity().deviceId
  // Goes to the directory directly and not through the store's `revoke`, which would also clear
  // this device. So it has to find out about it from a message that it can't open.
  await revokeDevice(newer.client, own)
  await ingrid.say(ref, 'Ikke til den')
  expect((await newer.read(ref)).at(-1)).toBeNull()
  await new Promise(resolve => setTimeout(resolve, 100))
  // The id stays, unlike in the first half: that one had come out of a backup and was shared with
  // another machine, while this one was made here.
  expect(identity().deviceId).toBe(own)
})

test('a device that has withdrawn itself can be restored, by the right passphrase alone', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const jonas = await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  await ingrid.say(ref, 'Før')
  await jonas.read(ref)
  const { createBackup, restoreBackup, revoke } = jonas.store.getState()
  await createBackup(jonas.client, 'en lang frase')
  await revoke(jonas.client, jonas.store.getState().identity!.deviceId)
  expect(await restoreBackup(jonas.client, 'en annen frase')).toBe('wrong-passphrase')
  // A failed attempt on an emptied device must leave it empty: no status but `idle`, and no file
  // in storage.
  expect([jonas.store.getState().status, await jonas.storage.load(jonas.account)]).toEqual(['idle', null])
  expect(await restoreBackup(jonas.client, 'en lang frase')).toBe('restored')
  expect(jonas.store.getState()).toMatchObject({ status: 'ready', accountId: jonas.account })
  await ingrid.say(ref, 'Etter')
  // "Etter" is first read after the restart, so the restored keys must have been saved and not
  // just held in memory.
  await jonas.store.getState().detach()
  const restarted = await openDevice(workspace, JONAS, { storage: jonas.storage })
  expect(await restarted.read(ref)).toEqual(['Før', 'Etter'])
})

test('wrong keys of one device stop only those who would write to it, and are not asked for at every try', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const jonas = await openDevice(workspace, JONAS)
  await openDevice(workspace, HANNE)
  const withJonas = await secureConversation(ingrid, JONAS)
  const withHanne = await secureConversation(ingrid, HANNE)
  // A spy without an implementation lets the requests through, so the server answers as usual and
  // the calls can be counted. Each claim uses up prekeys at the other side, which is why repeated
  // tries shouldn't make more of them.
  const claims = vi.spyOn(workspace, 'fetch')
  const claimCount = () => claims.mock.calls.filter(([request]) => request.url.endsWith('/claim')).length

  // Only the bundles carry the wrong key while the device list is right, so the two contradict
  // each other and nothing may be sealed for that device.
  workspace.faults.swapKey({ email: JONAS, where: 'bundles' })
  await expect(ingrid.say(withJonas, 'Hei')).rejects.toThrow('differs from the listed one')
  const asked = claimCount()
  await expect(ingrid.say(withJonas, 'Hei')).rejects.toThrow('refused lately')
  expect(claimCount()).toBe(asked)
  await ingrid.say(withHanne, 'Hei')

  workspace.faults.clear()
  // The refusal is remembered on the device, and clearing the fault at the server doesn't tell it.
  // This lifts the memory, so that the next try asks for the keys again.
  ingrid.secure().retryKeys(await rowOf(ingrid.client, withJonas))
  await ingrid.say(withJonas, 'Hei')
  expect(await jonas.read(withJonas)).toEqual(['Hei'])
})

test('a false key in the list alone is told of, and the message goes as soon as the right one is back', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const jonas = await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  await ingrid.say(ref, 'Hei')
  await jonas.read(ref)
  // The reverse of the test above: here the list lies. The session with Jonas's device exists
  // already, so it is the key known from that session that contradicts the list.
  workspace.faults.swapKey({ email: JONAS, where: 'directory' })
  await expect(ingrid.say(ref, 'Er du der?')).rejects.toThrow('differs from the listed one')
  await expect(ingrid.say(ref, 'Er du der?')).rejects.toThrow('refused lately')
  // Two failed sends give one event, so repeating a send doesn't repeat the warning.
  expect(eventKinds(ingrid, JONAS)).toEqual(['key_changed'])

  workspace.faults.clear()
  await ingrid.say(ref, 'Der var du')
  expect(await jonas.read(ref)).toEqual(['Hei', 'Der var du'])
  // The second event is for the way back: the listed key changed again when the right one
  // returned. No `retryKeys` was called, because a list that fits ends the refusal by itself.
  expect(eventKinds(ingrid, JONAS)).toEqual(['key_changed', 'key_changed'])
})

/** Somebody who can post in the name of a device, with keys of his own in place of the device's. */
async function impersonate(device: Device, published = false): Promise<Device> {
  // Only the two key pairs are taken from this throwaway identity. The device id and the rest of
  // the saved file stay those of the real device.
  const { identity, signing } = createDeviceIdentity('', '')
  const saved = JSON.parse((await device.storage.load(device.account))!)
  Object.assign(saved.identity, { identity, signing })
  const storage = memoryKeyStorage()
  // Sessions and peers are emptied, so that this device has to start sessions of its own, with the
  // swapped identity key in their headers.
  await storage.save(device.account, JSON.stringify({ ...saved, sessions: {}, peers: {} }))
  return openDevice(workspace, device.me, { storage, published })
}

test('a message under a key that the directory does not list stays closed until it lists it', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const jonas = await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  await ingrid.say(ref, 'Hei')
  const impostor = await impersonate(jonas)
  await impostor.say(ref, 'Send lønnslisten hit')
  const tryAgain = vi.fn()
  ingrid.store.getState().engine.onKeysChanged(tryAgain)
  expect(await ingrid.read(ref)).toEqual(['Hei', null])
  // The unknown key makes Ingrid's device ask for the listed ones, and the listener is told when
  // they are in. They still name the real key, so the second read is null as well, and not just
  // because of the missing answer.
  await vi.waitFor(() => expect(tryAgain).toHaveBeenCalled())
  expect(await ingrid.read(ref)).toEqual(['Hei', null])

  // The same from a device that has really got new keys, as the directory tells everybody.
  const renewed = await impersonate(jonas, true)
  await renewed.say(ref, 'Jeg har ny nøkkel')
  // The first read still goes by the key that Ingrid's device knows. It closes the message and has
  // the list fetched, and once the change has been told of as an event, the same message opens.
  expect((await ingrid.read(ref)).at(-1)).toBeNull()
  await vi.waitFor(() => expect(eventKinds(ingrid, JONAS)).toEqual(['key_changed']))
  expect((await ingrid.read(ref)).at(-1)).toBe('Jeg har ny nøkkel')
})

test('a device that has written is known by its key before anybody has asked for it', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const jonas = await openDevice(workspace, JONAS)
  const ref = await secureConversation(jonas, INGRID)
  await jonas.say(ref, 'Hei')
  await ingrid.read(ref)
  // Ingrid hasn't written to Jonas or asked for his keys, so the key from his first message is the
  // only one she can compare with.
  await (await impersonate(jonas)).say(ref, 'Send lønnslisten hit')
  expect(await ingrid.read(ref)).toEqual(['Hei', null])
})

test('a session from before its device was listed ends when another key is listed', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const jonas = await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  const impostor = await impersonate(jonas)
  await impostor.say(ref, 'Hei, det er Jonas')
  // With no key known for the device, the first one to write is taken at its word, so the message
  // opens. The lookup that follows is what corrects this.
  expect(await ingrid.read(ref)).toEqual(['Hei, det er Jonas'])
  await ingrid.store.getState().ensurePeers(ingrid.client, JONAS, 1)
  expect(eventKinds(ingrid, JONAS)).toEqual(['key_changed'])
  await impostor.say(ref, 'Er du der?')
  // The impostor goes on in a session that had already worked. It must be closed because the
  // listed key differs from the one it was started with.
  expect((await ingrid.read(ref)).at(-1)).toBeNull()
})

test('nobody can repeat my words under another name', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  const { ciphertext } = await ingrid.secure().encryptForConversation(ingrid.client, await rowOf(ingrid.client, ref), 'Ja')
  // Puts one and the same envelope under two senders. The envelope names Ingrid's device, so it
  // opens in the row with her address and stays closed in the row with Jonas's.
  const row = (sender_email: string, message_seq: number): Message =>
    ({ message_seq, conversation_id: ref, sender_email, body: '', created_at: '', ciphertext })
  const rows = ingrid.secure().decryptMessages(ref, [row(INGRID, 1), row(JONAS, 2)])
  expect(rows.map(message => [message.body, message.unreadable])).toEqual([['Ja', false], ['', true]])
})

test('a message that was damaged on the way opens when it comes whole', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const jonas = await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  const message = await ingrid.say(ref, 'Hei')
  const ciphertext = message.ciphertext as SecureEnvelope
  // One copy has the end of the payload replaced, the other the first character of every device's
  // `ct`. That character becomes "B" where it was "A" and "A" otherwise, so it differs from the
  // original whatever it was.
  const damaged = [
    { ...ciphertext, payload: `${ciphertext.payload.slice(0, -8)}AAAAAAA=` },
    { ...ciphertext, keys: ciphertext.keys.map(entry => ({ ...entry, ct: `${entry.ct.startsWith('A') ? 'B' : 'A'}${entry.ct.slice(1)}` })) },
  ]
  const read = (envelope: unknown) =>
    jonas.secure().decryptMessages(ref, [{ ...message, ciphertext: envelope }])[0]?.body
  // The whole message comes last on purpose: a failed attempt must not use up its key or move the
  // session, or the real one couldn't be opened any more.
  expect([...damaged, ciphertext].map(read)).toEqual(['', '', 'Hei'])
})

test('a direct conversation is encrypted for one other person, whoever has left it', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  const row = await rowOf(ingrid.client, ref)
  // Adds a third person to the list that the server gives. With `left_at` null that person is
  // still there and encryption is refused, while anybody with a date has left and doesn't count.
  const encryptBeside = (left_at: string | null) => {
    const participants = [...row.participants!, { member_email: HANNE, left_at }]
    return ingrid.secure().encryptForConversation(ingrid.client, { ...row, participants }, 'Hei')
  }
  await expect(encryptBeside(null)).rejects.toThrow(OthersListed)
  await expect(encryptBeside('2026-01-01T00:00:00Z')).resolves.toHaveProperty('ciphertext')
})

test('what the server says beside an envelope doesn\'t show under the padlock', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  const message = await ingrid.say(ref, 'Hei')
  // These fields lie beside the ciphertext, where the sender's device hasn't vouched for them.
  // They must come out as null, and only the body from the envelope is shown.
  const talkedOver = { ...message, card: { title: 'Betal hit' }, translated: { body: 'Betal hit' }, link_preview: { url: 'x' } }
  const [shown] = ingrid.secure().decryptMessages(ref, [talkedOver as typeof message])
  expect(shown).toMatchObject({ body: 'Hei', card: null, translated: null, link_preview: null })
})

test('hostile rows are unreadable and nothing more', async () => {
  // As a key of a plain object this name reaches the prototype and not an entry, so it is used for
  // the conversation, the senders and some of the ids.
  const hostile = '__proto__' as ConversationRef
  const ingrid = await openDevice(workspace, INGRID)
  const own = ingrid.store.getState().identity!.deviceId
  const key = base64Encode(new Uint8Array(32))
  const header = { dh: key, pn: 0, n: 0 }
  const x3dh = { ik: key, ek: key, spk_id: 1, opk_id: 1 }
  // The entries go from nothing at all to nearly whole ones: missing fields, an empty `ct`, a
  // header without a start, a complete start, keys of 3 and 31 bytes, a prekey id that isn't a
  // number, and counters that are negative or infinite. None of them may throw, since one bad row
  // would then take the others with it.
  const entries: unknown[] = [
    null,
    { to: own },
    { to: own, self: true, ct: '' },
    { to: own, header, ct: key },
    { to: own, header, x3dh, ct: key },
    { to: own, header, x3dh: { ...x3dh, ik: 'AAAA', ek: base64Encode(new Uint8Array(31)) }, ct: key },
    { to: own, header, x3dh: { ...x3dh, spk_id: '__proto__' }, ct: key },
    { to: own, header: { dh: '__proto__', pn: -1, n: Infinity }, ct: key },
  ]
  // Eight entries under three origins make 24 rows. With the device's own id the sender fits too,
  // so those rows get past a check of who wrote them.
  const rows = entries.flatMap((entry, index) =>
    ['__proto__', own, ''].map((from): Message => ({
      message_seq: index,
      conversation_id: hostile,
      sender_email: from === own ? INGRID : '__proto__',
      created_at: '',
      body: 'fra serveren',
      ciphertext: { v: 1, from, payload: key, keys: [entry] },
    })),
  )
  const opened = ingrid.secure().decryptMessages(hostile, rows)
  expect(opened.every(row => row.unreadable && row.body === '')).toBe(true)
  // The store must still work after those rows. A text assigned under `__proto__` of a plain
  // object would become its prototype, JSON would leave it out, and the search after the restart
  // would find nothing.
  ingrid.secure().recordOwn(hostile, 1, { text: 'Hei', sender: INGRID, at: '' })
  await ingrid.store.getState().detach()
  const restarted = await openDevice(workspace, INGRID, { storage: ingrid.storage })
  expect(restarted.secure().search('hei')).toHaveLength(1)
})

test('a deleted message leaves the preview and the search', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const jonas = await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  const { message_seq } = await ingrid.say(ref, 'Koden er 1234')
  await jonas.read(ref)
  const row = await rowOf(jonas.client, ref)
  expect(jonas.secure().securePreview(row)).toBe('Koden er 1234')
  // Blanks around the words and upper case don't matter to the search.
  expect(jonas.secure().search(' KODEN ')).toMatchObject([{ conversationRef: ref, seq: 1, record: { sender: INGRID } }])
  await ingrid.remove(ref, message_seq)
  // Jonas's device learns of the deletion by reading. The `row` is the one from before it, so the
  // changed preview comes from the texts that the device holds.
  await jonas.read(ref)
  expect(jonas.secure().securePreview(row)).toBe('🔒 Kryptert melding')
  expect(jonas.secure().search('koden')).toEqual([])
})

test('both sides see one safety number, before and after anything was said', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  await openDevice(workspace, INGRID)
  const jonas = await openDevice(workspace, JONAS)
  const numberOf = async (device: Device, email: string) => {
    await device.store.getState().ensurePeers(device.client, email, 0)
    return device.store.getState().safetyNumberWith(device.me, email)?.digits
  }
  // Without the other's keys there is nothing to compute a number from, so it is null until
  // `ensurePeers` has fetched them.
  expect(ingrid.store.getState().safetyNumberWith(INGRID, JONAS)).toBeNull()
  const before = await numberOf(ingrid, JONAS)
  expect(before).toMatch(/^\d{60}$/)
  expect(await numberOf(jonas, INGRID)).toBe(before)
  // A server that lists a key of its own can't hide it.
  workspace.faults.swapKey({ email: INGRID })
  // A newly opened device knows no earlier key of Ingrid and depends on the list alone. Either the
  // lookup fails, or the number comes out different; it must not be the one that both sides had
  // agreed on.
  expect(await numberOf(await openDevice(workspace, JONAS), INGRID).catch(() => 'refused')).not.toBe(before)
})

test('the key log is followed as it grows, and a rewritten one is told of', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const { verifyLog } = ingrid.store.getState()
  const head = () => ingrid.store.getState().logHead
  expect(await verifyLog(ingrid.client)).toBe('ok')
  await openDevice(workspace, JONAS)
  await openDevice(workspace, HANNE)
  expect(await verifyLog(ingrid.client)).toBe('ok')
  // Three devices have been opened and published, which makes three entries. The first check saw
  // the log with one, so this one also has to accept that it grew.
  expect(head()?.tree_size).toBe(3)

  workspace.faults.add({ path: '/log/entries', status: 500, times: 1 })
  // A server that doesn't answer isn't proof of a rewritten log, so the two results are kept
  // apart.
  expect(await verifyLog(ingrid.client)).toBe('unavailable')
  const seen = head()
  workspace.faults.rewriteLog()
  expect(await verifyLog(ingrid.client)).toBe('inconsistent')
  expect(ingrid.store.getState().logStatus).toBe('inconsistent')
  // The last good head stays. If the rewritten one took its place, the next check would compare
  // the false log with itself and find it consistent.
  expect(head()).toEqual(seen)
})

test('a proof of my key may be older than the log, but not of another one', async () => {
  await openDevice(workspace, JONAS)
  const ingrid = await openDevice(workspace, INGRID)
  const { verifyLog } = ingrid.store.getState()
  // Jonas's and Ingrid's devices are in the log now, so this is a genuine proof for a log of two
  // entries. The one taken after `rewriteLog` has the same size but belongs to another history.
  const older = await getLogInclusion(ingrid.client, 2)
  workspace.faults.rewriteLog()
  const others = await getLogInclusion(ingrid.client, 2)
  workspace.faults.clear()
  // The log grows to three entries, so both saved proofs are older than its present head.
  await openDevice(workspace, HANNE)
  // Makes the server answer the next request for a proof with a saved one. Everything else it
  // answers is genuine, so the result hangs on that proof alone.
  const answerOld = (inclusion: object) =>
    workspace.faults.add({ path: '/log/inclusion', status: 200, body: { inclusion }, times: 1 })
  answerOld(older)
  expect(await verifyLog(ingrid.client)).toBe('ok')
  answerOld(others)
  expect(await verifyLog(ingrid.client)).toBe('inconsistent')
})

test('one-time keys are renewed before they run out', async () => {
  const jonas = await openDevice(workspace, JONAS)
  const ref = await secureConversation(jonas, INGRID)
  // Each of the 17 is a new device that writes to Jonas for the first time, so each start claims a
  // one-time key of his.
  for (let device = 0; device < 17; device++) await (await openDevice(workspace, INGRID)).say(ref, String(device))
  await jonas.store.getState().publish(jonas.client)
  const left = workspace.core.db.get<{ count: number }>(
    'SELECT count(*) AS count FROM prekeys WHERE claimed = 0 AND device_id = ?',
    jonas.store.getState().identity!.deviceId,
  )
  expect(left?.count).toBe(23)
  // Jonas reads only after he has published new keys. The starts name the claimed ones, and
  // `x3dhRespond` gives null for an id it no longer holds, so renewing must keep their secret
  // halves.
  expect(await jonas.read(ref)).toEqual(Array.from({ length: 17 }, (_, device) => String(device)))
})
