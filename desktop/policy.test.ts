/*
 * Exercises the rules for addresses, redirects, saved sessions, file names and sign-in links as
 * tables, each row pairing an input with the answer expected. The rules are called directly with
 * plain values, and a callback over a list of taken names stands in for the disk, so nothing is
 * read, written or sent. Optional chaining with `?? null` reduces a refused target or link to
 * null, which lets accepted and refused rows share one assertion. The cases share only constant
 * fixtures and can run in any order.
 */
import { resolve } from 'node:path'
import { describe, expect, test } from 'vitest'
import { ENVIRONMENTS } from '../common/settings.ts'
import {
  assetPath,
  contentSecurityPolicy,
  downloadTarget,
  environmentKey,
  isAppUrl,
  isExternalUrl,
  isSessionCookie,
  normalizeSession,
  parseHandoff,
  proxyTarget,
  redirectDisposition,
} from './policy.ts'

const { stage, prod } = ENVIRONMENTS

// The lookup compares whole addresses strictly, so a trailing slash, other casing or the
// environment's key instead of its address is refused.
test.each([`${stage}/`, stage.toUpperCase(), 'stage', '', null, 7, {}])('%j is no environment', value => {
  expect(() => environmentKey(value)).toThrow('Ukjent Zelto-miljø')
})

// `zelto:` has no default port, so `:80` stays part of `host` and no longer equals `app`. Null is
// turned into the text "null", which doesn't parse as an address.
test.each([
  ['zelto://app/index.html', true],
  ['zelto://app.evil/index.html', false],
  ['zelto://app:80/', false],
  ['zelto://me@app/', false],
  ['https://app/', false],
  ['no address', false],
  [null, false],
])('%j is the app: %s', (url, ours) => expect(isAppUrl(url)).toBe(ours))

test.each([
  ['https://example.com/', true],
  ['mailto:a@b.no', true],
  ['tel:+4722334455', true],
  ['file:///etc/passwd', false],
  ['javascript:alert(1)', false],
  ['vaduzuzev://auth#t=1', false],
  ['', false],
])('%s may leave the app: %s', (url, may) => expect(isExternalUrl(url)).toBe(may))

// Without an `/env/<key>` prefix the request goes to the fallback, here stage. The backslash row
// passes the first path check, since `zelto:` keeps backslashes; once joined to the server's
// address it resolves to `/admin`, and the second check refuses it.
test.each([
  ['zelto://app/env/prod/api/chat?x=1#y', `${prod}/api/chat?x=1`],
  ['zelto://app/api/a%2Fb?q=%20', `${stage}/api/a%2Fb?q=%20`],
  ['zelto://app/backend/api/x', `${stage}/backend/api/x`],
  ['zelto://app/env/prod', null],
  ['zelto://app/env/qa/api/x', null],
  ['zelto://app/index.html', null],
  ['zelto://app/api/..\\..\\admin', null],
  ['zelto://app//evil.example/api/x', null],
  ['zelto://me@app/api/x', null],
  ['zelto://other/api/x', null],
])('%s goes to %s', (url, upstream) => expect(proxyTarget(url, stage)?.url ?? null).toBe(upstream))

// `/%2e%2e/bundle-other/x` resolves to `/bundle-other/x`, which begins with `/bundle` but not with
// `/bundle/`; the separator in the prefix test is what refuses it. `/.` is the folder itself, and
// `%E0%A4` is a cut-off UTF-8 sequence that can't be decoded.
test.each([
  ['/', 'index.html'],
  ['/assets/a%20b.js', 'assets/a b.js'],
  ['/../secret', null],
  ['/%2e%2e/secret', null],
  ['/%2e%2e/bundle-other/x', null],
  ['/a%5C..%5Cb', null],
  ['/a%00.js', null],
  ['/%E0%A4', null],
  ['/.', null],
])('file %s is %s', (path, file) => expect(assetPath('/bundle', path)).toBe(file && resolve('/bundle', file)))

test.each([
  ['/api/files/7/content?v=2', { location: 'zelto://app/env/stage/api/files/7/content?v=2' }],
  ['/login', null],
  ['https://storage.example/a?sig=1', { forwarded: 'https://storage.example/a?sig=1' }],
  ['http://storage.example/a', null],
  ['https://', null],
])('a redirect to %s becomes %j', (location, disposition) => {
  // The third argument is the address that was requested; relative locations such as `/login` are
  // resolved against it.
  expect(redirectDisposition(location, stage, `${stage}/api/files/7`)).toEqual(disposition)
})

describe('a saved session', () => {
  const account = { baseUrl: stage, me: 'Kari@Example.no', company: 'fjord', createdAt: '2027-01-01', cookie: 'secret' }
  const clean = { ...account, cookie: '', apiOrigin: 'zelto://app/env/stage' }

  test('is rebuilt without cookies or unknown fields', () => {
    const other = { baseUrl: prod, me: 'a', extra: 1 }
    // `active: 5` is clamped to the last index, 1.
    expect(normalizeSession({ accounts: [account, other], active: 5, token: 'x' })).toEqual({
      version: 2,
      accounts: [
        clean,
        { baseUrl: prod, me: 'a', company: '', createdAt: '', cookie: '', apiOrigin: 'zelto://app/env/prod' },
      ],
      active: 1,
    })
    // A bare account without an `accounts` list is read as a session of one.
    expect(normalizeSession(account)).toEqual({ version: 2, accounts: [clean], active: 0 })
  })

  // Only integers count: `'1'` and 1.5 fall back to 0, while -3 is clamped to it.
  test.each([
    [-3, 0],
    ['1', 0],
    [1.5, 0],
    [1, 1],
  ])('with %j active opens account %i', (active, index) => {
    expect(normalizeSession({ accounts: [account, account], active }).active).toBe(index)
  })

  // The environment is checked before the person, so an account wrong in both reports the
  // environment. A null account is read as an empty object and fails at the same check.
  test.each([
    [null, 'Ugyldig økt'],
    ['x', 'Ugyldig økt'],
    [{ accounts: [] }, 'Ugyldige kontoer'],
    [{ accounts: Array(21).fill(account) }, 'Ugyldige kontoer'],
    [{ accounts: [{ baseUrl: 'https://x', me: '' }] }, 'Ukjent Zelto-miljø'],
    [{ accounts: [{ baseUrl: stage, me: '' }] }, 'Ugyldig konto'],
    [{ accounts: [{ baseUrl: stage, me: ['a'] }] }, 'Ugyldig konto'],
    [{ accounts: [null] }, 'Ukjent Zelto-miljø'],
  ])('%j is refused', (value, message) => expect(() => normalizeSession(value)).toThrow(message))
})

// The limit is 255 bytes, not characters. `å` takes two, so `.pdf` leaves 251 bytes, or 125
// letters; adding ` (2)` leaves 247, or 123. An extension that alone exceeds the limit is cut like
// the rest of the name.
test.each([
  ['rapport.pdf', ['rapport.pdf', 'rapport (2).pdf'], 'rapport (3).pdf'],
  ['arkiv.tar.gz', ['arkiv.tar.gz'], 'arkiv.tar (2).gz'],
  ['../a/b:c\n.txt', [], '_a_b_c_.txt'],
  ['...', [], 'vedlegg'],
  ['.profil', [], 'profil'],
  [undefined, [], 'vedlegg'],
  ['faktura\u202egnp.exe', [], 'faktura_gnp.exe'],
  [`${'å'.repeat(200)}.pdf`, [], `${'å'.repeat(125)}.pdf`],
  [`${'å'.repeat(200)}.pdf`, [`${'å'.repeat(125)}.pdf`], `${'å'.repeat(123)} (2).pdf`],
  [`a.${'b'.repeat(300)}`, [], `a.${'b'.repeat(253)}`],
])('%j is saved beside %j as %s', (name, taken, file) => {
  // Taken names are resolved just as the code under test does it, so the paths compare equal on
  // any system.
  const at = (other: string) => resolve('/ned', other)
  expect(downloadTarget('/ned', name, path => taken.map(at).includes(path))).toBe(at(file))
})

test('pages connect to the app, the environments and the media servers, in that order', () => {
  // The separators on both sides prove that the directive holds these sources and no others.
  expect(contentSecurityPolicy({ stage: 'https://s', prod: 'https://p' }, ['wss://a', 'wss://b'])).toContain(
    "; connect-src 'self' zelto://app https://s https://p wss://a wss://b; ",
  )
})

// Values are decoded before they are checked: `%2B` arrives as a plus sign, while `%20` becomes a
// space and is refused, as is a semicolon.
test.each([
  ['vaduzuzev://auth#t=abc&n=authjs.session-token&s=nonce', 'abc'],
  ['vaduzuzev://auth/#t=a%2Bb%25&n=__Secure-next-auth.session-token&s=nonce', 'a+b%'],
  ['vaduzuzev://auth#t=abc&n=session&s=nonce', null],
  ['vaduzuzev://auth#t=abc&n=authjs.session-token&s=other', null],
  ['vaduzuzev://auth#t=a%20b&n=authjs.session-token&s=nonce', null],
  ['vaduzuzev://auth#t=a;b&n=authjs.session-token&s=nonce', null],
  ['vaduzuzev://auth/x#t=abc&n=authjs.session-token&s=nonce', null],
  ['vaduzuzev://me@auth#t=abc&n=authjs.session-token&s=nonce', null],
  ['https://auth#t=abc&n=authjs.session-token&s=nonce', null],
])('hand-off %s carries %s', (link, token) => expect(parseHandoff(link, 'nonce')?.value ?? null).toBe(token))

test('a hand-off needs somebody who waits for it', () => {
  // Both states are equal here, so comparing them would let the link through; an empty expected
  // state is refused on its own.
  expect(parseHandoff('vaduzuzev://auth#t=abc&n=authjs.session-token&s=', '')).toBeNull()
})

// Only a numeric suffix is stripped before the name is looked up, so `.12` counts as a piece of
// the session cookie and `.x` doesn't.
test.each([
  ['authjs.session-token', true],
  ['__Secure-authjs.session-token.12', true],
  ['authjs.csrf-token', false],
  ['authjs.session-token.x', false],
])('%s holds a session: %s', (name, holds) => expect(isSessionCookie(name)).toBe(holds))
