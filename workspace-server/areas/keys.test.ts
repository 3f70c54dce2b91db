/*
 * Tests the key routes through the callers of two people, Ingrid and Jonas, and the tree functions
 * of the log directly. The route tests cover one-time keys, the signed log of key changes and the
 * stored backup. Every test gets a workspace of its own, so entry numbers, key counts and backup
 * versions start afresh and no test depends on another. Keys are derived from readable names,
 * which lets a test work out the key it expects.
 */
import { createHash, createPublicKey, verify } from 'node:crypto'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { KEY_LOG_PUBLIC_KEYS } from '../../common/settings.ts'
import { createCaller, type Caller } from '../testing/caller.ts'
import { createWorkspace, type Workspace } from '../workspace.ts'
import { consistencyProof, inclusionPath, rootHash } from './keyLog.ts'

let workspace: Workspace
let ingrid: Caller
let jonas: Caller
beforeEach(() => {
  workspace = createWorkspace()
  ingrid = createCaller(workspace, 'Ingrid')
  jonas = createCaller(workspace, 'Jonas')
})
afterEach(() => workspace.close())

/**
 * The same name always gives the same 32 bytes, so an expected key is simply computed again from
 * its name.
 */
const key = (name: string) => createHash('sha256').update(name).digest('base64')
/**
 * Builds what a device publishes. Passing another identity changes the identity and signing keys
 * but keeps the device id, which looks like the same device with new keys. One-time keys are
 * numbered from 1 by position.
 */
const device = (id: string, prekeys: string[], identity = id) => ({
  device_id: id.padEnd(24, '0'),
  device_name: 'Kontoret',
  platform: 'linux',
  identity_key: key(identity),
  signing_key: key(`${identity} signs`),
  signed_prekey: { id: 1, key: key(`${id} signed`), signature: 'c2lnbmVk' },
  one_time_prekeys: prekeys.map((name, index) => ({ id: index + 1, key: key(name) })),
})
/**
 * Ingrid claims a key for Jonas's only device. The result is undefined when no one-time key is
 * left.
 */
const claimedKey = async () => {
  const { bundles } = await ingrid.post('/keys/claim', { email: jonas.email })
  return bundles[0].one_time_prekey?.key
}

test('no one-time key is handed out twice, however often the device publishes it again', async () => {
  const published = device('a1', ['one', 'two'])
  expect(await jonas.post('/keys/devices', published)).toMatchObject({ device: { prekey_count: 2 } })
  expect(await claimedKey()).toBe(key('one'))
  // The same two keys are sent again, but 'one' has been handed out, so only 'two' counts. After
  // 'two' is claimed as well, a third round brings nothing back.
  expect(await jonas.post('/keys/devices', published)).toMatchObject({ device: { prekey_count: 1 } })
  expect(await claimedKey()).toBe(key('two'))
  await jonas.post('/keys/devices', published)
  expect(await claimedKey()).toBeUndefined()
})

test('the log grows with new and revoked keys alone, and its head is signed', async () => {
  await jonas.post('/keys/devices', device('a1', []))
  // New one-time keys under the same identity add nothing to the log, whereas the changed identity
  // on the next line does. That is why three publications give only two entries.
  await jonas.post('/keys/devices', device('a1', ['more']))
  await jonas.post('/keys/devices', device('a1', [], 'another'))
  // Ingrid can't revoke a device that belongs to Jonas, and her attempt must leave no entry
  // either.
  expect(await ingrid.status('DELETE', `/keys/devices/${'a1'.padEnd(24, '0')}`)).toBe(404)
  await jonas.call('DELETE', `/keys/devices/${'a1'.padEnd(24, '0')}`)
  const { entries } = await ingrid.get('/keys/log/entries')
  expect(entries.map((entry: any) => [entry.seq, entry.action])).toEqual([
    [1, 'publish'],
    [2, 'publish'],
    [3, 'revoke'],
  ])

  const { head } = await ingrid.get('/keys/log/head')
  // The settings hold the bare 32-byte key, but createPublicKey wants a complete DER structure, so
  // the fixed header is put in front. It is the reverse of what rawPublicKey does in the log.
  const publicKey = createPublicKey({
    key: Buffer.concat([
      Buffer.from('302a300506032b6570032100', 'hex'),
      Buffer.from(KEY_LOG_PUBLIC_KEYS.stage!, 'base64'),
    ]),
    format: 'der',
    type: 'spki',
  })
  // This must match, byte for byte, the text that the signer builds: the size, a colon and the
  // root as the head gives it.
  const signed = Buffer.from(`${head.tree_size}:${head.root_hash}`)
  expect(verify(null, signed, publicKey, Buffer.from(head.signature, 'base64'))).toBe(true)

  // Rewriting earlier entries has to show in the root, since that is what a client compares with
  // the head it saw before.
  workspace.faults.rewriteLog()
  expect((await ingrid.get('/keys/log/head')).head.root_hash).not.toBe(head.root_hash)
})

test('the tree has the published roots, and its proofs have the published shapes', () => {
  // Each item is a leaf's content in hex, the first one empty. The 00 put in front when hashing is
  // the leaf prefix that leafHash uses too, while inner nodes get 01.
  const data = ['', '00', '10', '2021', '3031', '40414243', '5051525354555657', '606162636465666768696a6b6c6d6e6f']
  const leaves = data.map(hex =>
    createHash('sha256')
      .update(Buffer.from(`00${hex}`, 'hex'))
      .digest(),
  )
  expect(rootHash(leaves).toString('hex')).toBe('5dc9da79a70659a9ad559cb701ded9a2ab9d823aad2f4960cfe370eff4604328')
  expect(rootHash(leaves.slice(0, 7)).toString('hex')).toBe(
    'ddb89be403809e325750d3d263cd78929c2942b7942a34b77e122c9594a74c8c',
  )
  const seven = leaves.slice(0, 7)
  // Seven leaves split into 4 and 3. Leaf 0 goes down through groups of 4, 2 and 1 and needs three
  // hashes; leaf 6 goes through 3 and 1 and needs two.
  expect([0, 3, 4, 6].map(index => inclusionPath(index, seven).length)).toEqual([3, 3, 3, 2])
  // The first 4 leaves are a complete subtree whose root the client already has, so one hash is
  // enough. For 3 the old tree's pieces must be sent along, which makes four, and for all 7 there
  // is nothing to prove.
  expect([3, 4, 6, 7].map(size => consistencyProof(size, seven).length)).toEqual([4, 1, 3, 0])
})

test('a backup is only written over by someone who has seen it', async () => {
  const backup = { device_id: 'a1', kdf: { alg: 'argon2id' }, ciphertext: 'c2VhbGVk' }
  expect((await jonas.get('/keys/backup')).backup).toEqual({ exists: false })
  await jonas.call('PUT', '/keys/backup', { ...backup, version: 1 })
  // Version 1 is already stored, so writing it again is a conflict: the writer hasn't taken
  // account of the backup that is there.
  expect(await jonas.status('PUT', '/keys/backup', { ...backup, version: 1 })).toBe(409)
  // The plain question tells about the backup without its contents; those come only with
  // full=true. Ingrid's question below shows that a backup belongs to one person.
  expect((await jonas.get('/keys/backup')).backup).not.toHaveProperty('ciphertext')
  expect((await jonas.get('/keys/backup?full=true')).backup).toMatchObject({ version: 1, ciphertext: 'c2VhbGVk' })
  expect((await ingrid.get('/keys/backup?full=true')).backup.exists).toBe(false)
})
