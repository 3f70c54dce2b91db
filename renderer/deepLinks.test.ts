import { expect, test } from 'vitest'
import { ENVIRONMENTS } from '../common/settings.ts'
import { buildGroupInviteLink } from '../chat-core/invitations/groupInvite.ts'
import { openInApp, readDeepLink } from './deepLinks.ts'

const { stage, dev } = ENVIRONMENTS
const invitation = buildGroupInviteLink({ baseUrl: stage, company: 'solbakken', conversationId: '1', token: 'a'.repeat(43) })

test.each<[string, string | null, object]>([
  [invitation, null, { kind: 'invite', link: invitation }],
  ['vaduzuzev://meldinger?doc=solbakken:1', null, { kind: 'later' }],
  ['vaduzuzev://meldinger?doc=solbakken:1&msg=7', stage, { kind: 'conversation', ref: 'solbakken:1', seq: 7 }],
  ['vaduzuzev://meldinger?doc=solbakken:1&msg=0', stage, { kind: 'conversation', ref: 'solbakken:1' }],
  [`${stage}/meldinger?doc=solbakken:1`, dev, { kind: 'nothing' }],
  ['vaduzuzev://innstillinger/varsler', stage, { kind: 'settings', section: 'varsler' }],
  ['vaduzuzev://innstillinger/ukjent', stage, { kind: 'settings' }],
  [`vaduzuzev://filer/leie?environment=${stage}`, stage, { kind: 'file', fileId: 'leie' }],
  [`vaduzuzev://filer/leie?environment=${stage}`, dev, { kind: 'nothing' }],
  [`vaduzuzev://artifacts/plan?environment=${stage}`, stage, { kind: 'artifact', fileId: 'plan' }],
  [`${stage}/s/zelto-artifacts?file=plan&client=a`, stage, { kind: 'artifact', fileId: 'plan' }],
  [`${stage}/mote/ABC123`, stage, { kind: 'meeting', code: 'abc123', guestLink: `${stage}/mote/abc123` }],
  [`${stage}/mote/ABC123#i=a-B`, stage, { kind: 'meeting', code: 'abc123', guestLink: `${stage}/mote/abc123#i=a-B` }],
  ['vaduzuzev://mote/abc123#i=a-B', stage, { kind: 'meeting', code: 'abc123', guestLink: `${stage}/mote/abc123#i=a-B` }],
  [`${stage}/mote/ABC123`, dev, { kind: 'nothing' }],
  [`${stage}/mote/abc`, stage, { kind: 'nothing' }],
  ['vaduzuzev://minnstillinger', stage, { kind: 'nothing' }],
  ['', stage, { kind: 'nothing' }],
])('%s, with %s open', (link, baseUrl, target) => expect(readDeepLink(link, baseUrl)).toEqual(target))

test.each([
  [`${stage}/mote/ABC123`, true],
  [`${dev}/mote/ABC123`, false],
  ['https://example.com/mote/abc123', false],
  [`${stage}/innstillinger`, false],
  // Whoever has no Drive has no artifacts.
  [`${stage}/s/zelto-artifacts?file=plan`, false],
])('a press on %s opens in the app: %s', (link, opens) => {
  const opened: object[] = []
  const stores = {
    capabilities: { getState: () => ({ drive: false }) },
    chat: { getState: () => ({ status: 'ready', session: { baseUrl: stage } }) },
    meetings: { getState: () => ({ stage: (meeting: object) => opened.push(meeting) }) },
  }
  expect(openInApp(stores as never, link)).toBe(opens)
  expect(opened).toEqual(opens ? [{ code: 'abc123', guestLink: `${stage}/mote/abc123` }] : [])
})
