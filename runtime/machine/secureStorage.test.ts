/*
 * Drives the secure storage with real bus and keyring daemons, on a fresh profile folder for each
 * test. Opening the same profile again plays a restart of the app. Between two openings the tests
 * damage or swap the `Keyring` folder, or change which programs PATH finds, and then check whether
 * the key is read again, replaced or refused.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { withKeyring } from './keyring.ts'
import { isRealStorage, openSecureStorage } from './secureStorage.ts'

let profile: string
beforeEach(() => {
  profile = mkdtempSync(join(tmpdir(), 'zelto-profile-'))
})
afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  rmSync(profile, { recursive: true, force: true })
})

test('a text can be read after a restart, with the key in the keyring alone', async () => {
  const storage = await openSecureStorage(profile)
  const encrypted = storage.encryptString('Blåbærsyltetøy')
  // Each text gets a random nonce, so equal texts encrypt differently.
  expect(storage.encryptString('Blåbærsyltetøy')).not.toEqual(encrypted)

  const reopened = await openSecureStorage(profile)
  expect(isRealStorage(reopened)).toBe(true)
  expect(reopened.decryptString(encrypted)).toBe('Blåbærsyltetøy')

  const changed = Buffer.from(encrypted)
  // Flips one bit of the cipher text, which stands last; the authentication tag then no longer
  // fits.
  changed[changed.length - 1]! ^= 1
  expect(() => reopened.decryptString(changed)).toThrow()
  expect(statSync(join(profile, 'Keyring/password')).mode & 0o777).toBe(0o600)
})

test.each([
  ['the keyring is empty', () => writeFileSync(join(profile, 'Keyring/keyrings/login.keyring'), '')],
  ['the keyring is gone', () => rmSync(join(profile, 'Keyring/keyrings'), { recursive: true })],
  ['its password is empty', () => writeFileSync(join(profile, 'Keyring/password'), '')],
])('when %s a new one takes its place, and the old folder stays', async (_what, lose) => {
  const sealed = (await openSecureStorage(profile)).encryptString('secret')
  // The first opening has ended its daemon by now, so nothing writes the files again after the
  // damage.
  lose()
  const said = vi.spyOn(console, 'error').mockReturnValue()
  const storage = await openSecureStorage(profile)
  expect(isRealStorage(storage)).toBe(true)
  expect(() => storage.decryptString(sealed)).toThrow()
  // Just one folder is set aside, and the only message names it.
  const [kept, ...more] = readdirSync(profile).filter(name => name.startsWith('Keyring.lost-'))
  expect([more, said.mock.calls]).toEqual([[], [[expect.stringContaining(kept!)]]])

  // Shows that the new key was really kept in the new keyring, and not just in memory.
  const again = await openSecureStorage(profile)
  expect(again.decryptString(storage.encryptString('next'))).toBe('next')
})

test('a keyring that is there but has no key never gets a new one, which would bury what the old one encrypted', async () => {
  await openSecureStorage(profile)
  const other = join(profile, 'other')
  // This keyring has a password and content, so it doesn't count as lost, but it has nothing under
  // the name of the profile's key.
  await withKeyring(other, keyring => keyring.write('another key', 'x'))
  rmSync(join(profile, 'Keyring'), { recursive: true })
  renameSync(other, join(profile, 'Keyring'))
  const said = vi.spyOn(console, 'error').mockReturnValue()

  const storage = await openSecureStorage(profile)
  expect(storage.getSelectedStorageBackend?.()).toBe('basic_text')
  expect(() => storage.encryptString('secret')).toThrow()
  expect(said).toHaveBeenCalledWith(expect.stringContaining(`remove ${join(profile, 'Keyring')}`))
})

test('a keyring that crashes is started again, on its way to the bus and at work', async () => {
  // `mkdir` succeeds only once, so only the first start kills itself. `exec` keeps the process id,
  // so the file names the real daemon. The first entry of PATH is cut off, or the script would
  // find itself again.
  const program = `#!/bin/sh
mkdir ${profile}/crashed && kill -TRAP $$
echo $$ >${profile}/daemon
PATH="\${PATH#*:}" exec gnome-keyring-daemon "$@"
`
  writeFileSync(join(profile, 'gnome-keyring-daemon'), program, { mode: 0o755 })
  vi.stubEnv('PATH', `${profile}:${process.env['PATH']}`)
  expect(isRealStorage(await openSecureStorage(profile))).toBe(true)
  expect(existsSync(join(profile, 'crashed'))).toBe(true)

  const daemons: string[] = []
  const work = withKeyring(join(profile, 'Keyring'), keyring => {
    daemons.push(readFileSync(join(profile, 'daemon'), 'utf8'))
    // SIGTRAP counts as a crash, whereas SIGTERM is taken for an ordinary end and brings no second
    // attempt.
    if (daemons.length === 1) process.kill(Number(daemons[0]), 'SIGTRAP')
    return keyring.read('profile key')
  })
  expect(await work).toBeTruthy()
  // Two process ids mean that the work began anew with a second daemon.
  expect(new Set(daemons).size).toBe(2)
})

test('on a machine without a keyring the app is told so', async () => {
  // With only the profile in PATH not even the bus daemon can be started, and that failure becomes
  // a storage without encryption.
  vi.stubEnv('PATH', profile)
  vi.spyOn(console, 'error').mockReturnValue()
  expect(isRealStorage(await openSecureStorage(profile))).toBe(false)
})
