/*
 * Pins down which links `outsideAddress` lets through: allowed schemes unchanged, single-slash
 * paths joined to the base, and null for the rest.
 */
import { expect, test } from 'vitest'
import { outsideAddress } from './openLink.ts'

/**
 * Ends in a slash, so the joined path also proves that no double slash arises.
 */
const base = 'https://stage.zelto.localhost/'

test.each([
  ['https://x.no/a', base, 'https://x.no/a'],
  ['/s/mote?code=1', base, 'https://stage.zelto.localhost/s/mote?code=1'],
  ['/s/mote', undefined, null],
  ['//x.no/a', base, null],
  ['mailto:kari@x.no', base, 'mailto:kari@x.no'],
  ['vaduzuzev-dev://mote/abc', base, 'vaduzuzev-dev://mote/abc'],
  ['javascript:alert(1)', base, null],
  ['file:///etc/passwd', base, null],
  ['smb://server/share', base, null],
  ['not an address', base, null],
])('%s from %s opens %s', (url, baseUrl, address) => expect(outsideAddress(url, baseUrl)).toBe(address))
