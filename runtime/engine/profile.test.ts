/*
 * Checks what `prepareProfile` removes from an existing profile and how it merges preferences.
 * Each test starts with saved logins, a cache and sessions in a temporary `Default` folder, but
 * without preferences, which the tests write themselves.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { prepareProfile } from './profile.ts'

let profile: string
const file = (name: string) => join(profile, 'Default', name)
const preferences = () => JSON.parse(readFileSync(file('Preferences'), 'utf8'))

beforeEach(() => {
  profile = mkdtempSync(join(tmpdir(), 'engine-profile-'))
  // Creates `Default` on the way, so the next lines need it to exist already and must come after.
  mkdirSync(file('Sessions'), { recursive: true })
  mkdirSync(file('Cache'))
  writeFileSync(file('Login Data'), 'hemmelig')
})
afterEach(() => rmSync(profile, { recursive: true, force: true }))

test('a profile of a former version loses what it kept of the person, and nothing else', () => {
  // The name has to survive the merge, while the setting has to flip from true to false.
  writeFileSync(file('Preferences'), '{"profile": {"name": "Meg"}, "credentials_enable_service": true}')
  prepareProfile(profile, { protocol_handler: { excluded_schemes: { zelto: true } } })
  expect(['Login Data', 'Cache', 'Sessions'].filter(name => existsSync(file(name)))).toEqual([])
  expect(preferences()).toMatchObject({
    profile: { name: 'Meg', password_manager_leak_detection: false },
    credentials_enable_service: false,
    protocol_handler: { excluded_schemes: { zelto: true } },
  })

  // From then on the cache saves time at every start.
  mkdirSync(file('Cache'))
  mkdirSync(file('Sessions'))
  prepareProfile(profile)
  // On the second run the cache stays and only the sessions go.
  expect([existsSync(file('Cache')), existsSync(file('Sessions'))]).toEqual([true, false])
})

test('a damaged file of preferences is written anew', () => {
  // Cut off in the middle, so `JSON.parse` throws on it; reading it back below works only if it
  // was replaced.
  writeFileSync(file('Preferences'), '{"profile": ')
  prepareProfile(profile)
  expect(preferences()).toMatchObject({ translate: { enabled: false } })
})
