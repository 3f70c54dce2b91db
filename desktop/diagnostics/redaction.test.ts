/*
 * Tables of inputs and expected texts pin down what `redact`, `maskAddresses` and `requestLabel`
 * hide and what they leave readable. The rows share no state, so each one stands as a separate
 * test. One further table measures how much processor time `redact` spends on long, repetitive
 * text.
 */
import { expect, test } from 'vitest'
import { maskAddresses, redact, requestLabel } from './redaction.ts'

// Rows that come back unchanged mark the edges: `atoken` lacks the `_` or `-` before `token`, and
// `localhost` has no dot, which the address pattern demands.
test.each([
  ['GET /api/x?code=abc&limit=5', 'GET /api/x?code=[redacted]&limit=5'],
  ['t=1 n=2', 't=[redacted] n=[redacted]'],
  ['wss://m.example/rtc?access_token=eyJ.a&x=1', 'wss://m.example/rtc?access_token=[redacted]&x=1'],
  ['?join-token=abc', '?join-token=[redacted]'],
  ['?atoken=abc', '?atoken=abc'],
  ['?X-Amz-Signature=12ab&se=1', '?X-Amz-Signature=[redacted]&se=1'],
  ['__Secure-authjs.session-token.0=abc; Path=/', '__Secure-authjs.session-token.0=[redacted]; Path=/'],
  ['a\nSet-Cookie: x=1; y=2\nb', 'a\nSet-Cookie: [redacted]\nb'],
  ['Authorization: Bearer eyJhb.c-d_e=', 'Authorization: Bearer [redacted]'],
  ['from kari.nordmann+x@fjord.example.no: hi', 'from [e-post]: hi'],
  ['DELETE /members/kari%2Bx%40fjord.no', 'DELETE /members/[e-post]'],
  ['root@localhost', 'root@localhost'],
  [undefined, ''],
])('%j is written as %j', (text, written) => expect(redact(text)).toBe(written))

// Each part repeats the beginning of a pattern that then fails to complete, the case in which a
// regular expression may retry from every position.
test.each(['a', 'cookie', 'authjs.', 'bearer ', 's=', 'a%40', '?a_token'])('a long text of %j takes no time to speak of', part => {
  // The processor's time: a busy machine lets any text wait.
  const before = process.cpuUsage()
  // `repeat` drops the fraction: 200,000 / 6 gives 33,333 times `cookie`.
  redact(part.repeat(200_000 / part.length))
  const { user, system } = process.cpuUsage(before)
  // `cpuUsage` counts microseconds, so the limit is one second.
  expect((user + system) / 1000).toBeLessThan(1000)
})

// The fragment `#a` disappears because only path and query are put back; quotes and brackets end
// an address.
test.each([
  ['zelto://app/env/stage/api/search?q=sykmelding&company=x#a', 'zelto://app/env/stage/api/search?q=[redacted]&company=x'],
  ["Access to 'zelto://app/api/rooms/AB-1?x=b' failed.", "Access to 'zelto://app/api/rooms/[code]?x=[redacted]' failed."],
  ['at open (zelto://app/assets/index-1.js:10:20)', 'at open (zelto://app/assets/index-1.js:10:20)'],
  ['no address: //x?q=1', 'no address: //x?q=1'],
])('the console line %j is logged as %j', (line, logged) => expect(maskAddresses(line)).toBe(logged))

// In `calls/rooms/x`, `rooms` has already become `[code]` when `x` is looked at, so `x` stays.
test.each([
  ['https://h/api/calls/ABC-123/join?q=hei&company=x', 'GET /api/calls/[code]/join?q=[redacted]&company=x'],
  ['https://h/api/calls/rooms/x', 'GET /api/calls/[code]/x'],
  ['https://h/api/chat', 'GET /api/chat'],
  ['not an address?token=1', 'GET not an address?token=[redacted]'],
])('a request of %s is labelled %s', (url, label) => expect(requestLabel('GET', url)).toBe(label))
