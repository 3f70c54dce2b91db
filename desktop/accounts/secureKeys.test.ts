/*
 * Exercises the key store against a real temporary folder and a fake secure storage. Calling
 * `start` builds a new store over the same folder, so what an earlier store remembered in memory
 * is gone and only the files and the storage carry over. Between such runs the tests change the
 * storage's key, backend or availability, and then check which files remain.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, truncateSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createFakeStorage } from '../testing/fakeStorage.ts'
import { OWNER_ALONE } from '../testing/permissions.ts'
import { createProtectedFiles } from './protectedFiles.ts'
import { createSecureKeys } from './secureKeys.ts'

let folder: string
let storage: ReturnType<typeof createFakeStorage>
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'zelto-keys-'))
  storage = createFakeStorage()
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

/** A run of the app on the same profile. */
const start = () => createSecureKeys({ folder, files: createProtectedFiles(storage), log: () => '' })
const files = () => readdirSync(folder).toSorted()

test('keys come back, a file an account, readable by their owner alone', async () => {
  expect(await start().load('kari')).toBeNull()
  expect(await start().save('kari', 'keys')).toBe(true)
  expect(await start().load('kari')).toBe('keys')
  // The name is hashed exactly as given, so a capital letter leads to another file, which isn't
  // there.
  expect(await start().load('Kari')).toBeNull()
  const [name = ''] = files()
  expect(name).toMatch(/^e2ee-[0-9a-f]{24}\.bin$/)
  expect(statSync(join(folder, name)).mode & 0o777).toBe(OWNER_ALONE)
  await start().clear('kari')
  // Clearing twice is no error, because the removal is forced.
  await start().clear('kari')
  expect(files()).toEqual([])
})

test('saves at once end with the last one, whole', async () => {
  const keys = start()
  // The saves share one file name and so one queue; overlapping writes of a file are not allowed.
  await Promise.all(Array.from({ length: 20 }, (_, n) => keys.save('kari', `${n}`.repeat(10_000))))
  expect(await keys.load('kari')).toBe('19'.repeat(10_000))
  expect(files()).toHaveLength(1)
})

test.each(['locked', 'replaced', 'missing'])('with the keyring %s, keys can neither be read nor lost', async state => {
  await start().save('kari', 'keys')
  if (state === 'locked') storage.isEncryptionAvailable = () => false
  if (state === 'replaced') storage.key = 'b'
  if (state === 'missing') storage.backend = 'basic_text'
  await expect(start().load('kari')).rejects.toThrow('Krypteringsnøklene er låst')
  // An account without a file gets null before the keyring is even consulted.
  expect(await start().load('ola')).toBeNull()
  Object.assign(storage, createFakeStorage())
  expect(await start().load('kari')).toBe('keys')
})

test('damaged keys are set aside once the keyring has proved itself', async () => {
  await start().save('kari', 'keys')
  const [name = ''] = files()
  truncateSync(join(folder, name), 4)
  const damaged = readFileSync(join(folder, name))
  // No other file can vouch for the keyring yet, so damage counts as a locked keyring.
  await expect(start().load('kari')).rejects.toThrow()
  // This file opens, which proves the keyring; the next load of `kari` then renames the damaged
  // file and answers null.
  await start().save('ola', 'other')
  expect(await start().load('kari')).toBeNull()
  expect(await start().save('kari', 'new')).toBe(true)
  const kept = files().find(file => file.includes('unreadable')) ?? ''
  expect(readFileSync(join(folder, kept))).toEqual(damaged)
  expect(await start().load('kari')).toBe('new')
})

test('a save never replaces keys that nobody could read', async () => {
  await start().save('kari', 'keys')
  storage.key = 'b'
  // A new run has not read the file, so the save loads it first and fails there, before writing.
  await expect(start().save('kari', 'new')).rejects.toThrow('Krypteringsnøklene er låst')
  storage.key = createFakeStorage().key
  expect(await start().load('kari')).toBe('keys')
})
