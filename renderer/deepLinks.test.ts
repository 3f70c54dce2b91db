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
  [`${stage}/mote/ABC123`, stage, { kind: 'meeting', code: 'abc123' }],
  [`${stage}/mote/ABC123`, dev, { kind: 'nothing' }],
  [`${stage}/mote/abc`, stage, { kind: 'nothing' }],
  ['vaduzuzev://minnstillinger', stage, { kind: 'nothing' }],
  ['', stage, { kind: 'nothing' }],
])('%s, with %s open', (link, baseUrl, target) => expect(readDeepLink(link, baseUrl)).toEqual(target))

test.each<[string, boolean | undefined, boolean]>([
  [`${stage}/s/zelto-artifacts?file=plan`, undefined, true],
  [`${stage}/s/zelto-artifacts?file=plan`, false, false],
  [`${dev}/s/zelto-artifacts?file=plan`, true, false],
  [`${stage}/innstillinger`, true, false],
  ['https://example.com/mote/abcdef', true, false],
])('a press on %s, with Drive %s, is for the app: %s', (link, drive, isOurs) => {
  const opened: string[] = []
  const stores = {
    artifacts: { getState: () => ({ openShared: async (id: string) => opened.push(id) }) },
    capabilities: { getState: () => ({ drive }) },
    chat: { getState: () => ({ status: 'ready', session: { baseUrl: stage } }) },
    shell: { getState: () => ({ setTab() {} }) },
  }
  expect(openInApp(stores as never, link)).toBe(isOurs)
  expect(opened).toEqual(isOurs ? ['plan'] : [])
})
