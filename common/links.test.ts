import { expect, test } from 'vitest'
import { classifyLink } from './links.ts'
import { ENVIRONMENTS, GROUP_INVITE_PAGE, STAGE_ALIAS } from './settings.ts'

const { stage } = ENVIRONMENTS
const on = (environment: string) => `?environment=${encodeURIComponent(environment)}`

test.each<[unknown, string]>([
  ['vaduzuzev://auth#t=1', 'handoff'],
  ['vaduzuzev://auth/#t=1', 'handoff'],
  ['VADUZUZEV://meldinger?doc=x', 'message'],
  ['vaduzuzev://meldinger/?doc=x', 'message'],
  ['vaduzuzev://meldinger/x?doc=y', 'junk'],
  ['vaduzuzev://meldinger?doc=', 'junk'],
  [`vaduzuzev://artifacts/a_1-B${on(STAGE_ALIAS)}`, 'artifact'],
  [`vaduzuzev://artifacts/a${on(`${stage}/`)}`, 'junk'],
  [`vaduzuzev://artifacts/../a${on(stage)}`, 'artifact'],
  [`vaduzuzev://artifacts/a/b${on(stage)}`, 'junk'],
  [`vaduzuzev://filer/a${on(stage)}`, 'file'],
  [`vaduzuzev://filer/a${on(stage)}#x`, 'junk'],
  [`vaduzuzev://filer/${'a'.repeat(129)}${on(stage)}`, 'junk'],
  ['vaduzuzev://mote/ABCDEF/', 'meeting'],
  ['vaduzuzev://mote/abcde', 'junk'],
  ['vaduzuzev://mote/abcdef/x', 'junk'],
  ['vaduzuzev://invite#x', 'invitation'],
  ['vaduzuzev://invite?x=1#x', 'junk'],
  ['vaduzuzev://invite', 'junk'],
  ['vaduzuzev://innstillinger/varsler', 'settings'],
  ['vaduzuzev://innstillinger/varsler/mer', 'junk'],
  ['vaduzuzev://kari@meldinger?doc=x', 'junk'],
  [`${GROUP_INVITE_PAGE}#x`, 'invitation'],
  [`${GROUP_INVITE_PAGE}?x#x`, 'junk'],
  [`${stage}/chat/invite#x`, 'invitation'],
  [`${stage}/meldinger?doc=x`, 'message'],
  [`${stage}/s/zelto-artifacts?file=a.b`, 'junk'],
  [`${stage}/s/zelto-artifacts?file=a`, 'artifact'],
  [`${stage}/mote/abcdef`, 'meeting'],
  [`${stage}/moteabcdef`, 'junk'],
  [`${stage}:444/mote/abcdef`, 'junk'],
  [stage.replace('https', 'http') + '/mote/abcdef', 'junk'],
  ['https://stage.zelto.localhost.example.com/mote/abcdef', 'junk'],
  ['file:///etc/passwd', 'junk'],
  ['javascript:alert(1)', 'junk'],
  ['', 'junk'],
  ['vaduzuzev:\u0000', 'junk'],
  [null, 'junk'],
  [{}, 'junk'],
  [Object.create(null), 'junk'],
])('%s is %s', (link, expected) => {
  const found = classifyLink(link)
  expect(found.kind === 'app' ? found.target : found.kind).toBe(expected)
})
