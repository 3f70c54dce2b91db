import { expect, test } from 'vitest'
import { openBackup, passphraseProblem, sealBackup } from './backup.ts'

const cheap = { alg: 'argon2id', t: 1, m: 8, p: 1 }

test.each([
  ['syvtegn', 'Passordfrasen må ha minst 8 tegn.'],
  ['        ', 'Passordfrasen kan ikke være bare mellomrom.'],
  ['åttetegn', null],
])('the passphrase %j: %j', (passphrase, problem) => expect(passphraseProblem(passphrase)).toBe(problem))

test('a backup opens with its own passphrase, however its accents were typed', async () => {
  const { kdf, ciphertext } = await sealBackup('{"a":1}', 'kafé på hjørnet'.normalize('NFC'), cheap)
  expect(await openBackup(ciphertext, 'kafé på hjørnet'.normalize('NFD'), kdf)).toBe('{"a":1}')
  expect(await openBackup(ciphertext, 'kafe på hjørnet', kdf)).toBeNull()
  expect(await openBackup(ciphertext.slice(4), 'kafé på hjørnet', kdf)).toBeNull()
})

test('a server can not freeze the page with the cost of a backup', async () => {
  const { kdf, ciphertext } = await sealBackup('{}', 'passordfrase', cheap)
  for (const cost of [{ t: 1e9 }, { m: 2 ** 31 }, { p: 1000 }, { t: -1 }, { salt: '' }]) {
    expect(await openBackup(ciphertext, 'passordfrase', { ...kdf, ...cost })).toBeNull()
  }
})
