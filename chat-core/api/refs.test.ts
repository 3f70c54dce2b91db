/*
 * Checks refs and conversation links in both directions: a link built from a ref must match to the
 * letter, and reading it must give the ref back. A second table reads links written in other ways,
 * where null means that the link opens no conversation.
 */
import { expect, test } from 'vitest'
import { ENVIRONMENTS, STAGE_ALIAS } from '../../common/settings.ts'
import { sameEnvironment } from './environments.ts'
import { buildConversationLink, makeRef, parseConversationLink, parseRef } from './refs.ts'
import type { ConversationRef } from './types.ts'

test('a ref keeps the company that it names', () => {
  expect(makeRef('acme', 'direct:9')).toBe('direct:9')
  expect(makeRef('acme', '9')).toBe('acme:9')
  expect(() => makeRef('', '9')).toThrow('Selskap og samtale kreves')
  // A colon in first place names no company, so the default is taken and the whole text stays the
  // id.
  expect(parseRef(':9', 'acme')).toEqual({ company: 'acme', id: ':9' })
  expect(parseRef('a:b:c')).toEqual({ company: 'a', id: 'b:c' })
})

const { stage, dev } = ENVIRONMENTS

// 2.5 and 0 are no message numbers, so those links carry no `msg`.
test.each<[ConversationRef, number, string]>([
  ['acme:1', 7, `${stage}/meldinger?client=acme&scope=company%3Aacme&doc=acme%3A1&msg=7`],
  ['direct:1', 2.5, `${stage}/meldinger?doc=direct%3A1`],
  ['direct:1', 0, `${stage}/meldinger?doc=direct%3A1`],
])('the link to %s, message %s', (ref, seq, link) => {
  expect(buildConversationLink(stage, ref, seq)).toBe(link)
  expect(parseConversationLink(link, stage)?.ref).toBe(ref)
})

// An unreadable `msg` is dropped and the conversation still opens, but `doc=1` without a `client`
// has no company and gives null.
test.each([
  [`${STAGE_ALIAS}/meldinger?doc=acme:1&msg=7`, { ref: 'acme:1', seq: 7 }],
  [`${stage}/meldinger?doc=1&client=acme&msg=x`, { ref: 'acme:1' }],
  ['vaduzuzev://meldinger?doc=direct:1', { ref: 'direct:1' }],
  ['vaduzuzev://mote/abc123?doc=direct:1', null],
  [`${dev}/meldinger?doc=acme:1`, null],
  [`${stage}/meldinger/x?doc=acme:1`, null],
  [`${stage}/meldinger?doc=1`, null],
  ['meldinger', null],
])('%s opens %o', (link, target) => expect(parseConversationLink(link, stage)).toEqual(target))

test('an unknown base URL stands for itself, and addresses without a host have nothing in common', () => {
  expect(sameEnvironment('https://a.no/x', 'https://a.no')).toBe(true)
  expect(sameEnvironment('https://a.no.evil/x', 'https://a.no')).toBe(false)
  // Both addresses have the origin "null", so comparing origins alone would call them equal.
  expect(sameEnvironment('mailto:a@b.no', 'data:,x')).toBe(false)
})
