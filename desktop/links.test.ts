import { expect, test, vi } from 'vitest'
import { ENVIRONMENTS, GROUP_INVITE_PAGE, STAGE_ALIAS } from '../common/settings.ts'
import { classifyLink, createLinks, linkFromArgv } from './links.ts'
import { DeepLinkQueue } from './window/pageQueue.ts'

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

test('only a link of the app counts in a command line', () => {
  expect(linkFromArgv([undefined, 'app', 'https://example.com', 'Vaduzuzev://mote/abcdef', 'vaduzuzev://x'])).toBe(
    'Vaduzuzev://mote/abcdef',
  )
  expect(linkFromArgv(['--link=vaduzuzev://x'])).toBeNull()
})

test('links go where they belong, and a hand-off that is clicked in a message goes nowhere', () => {
  const did: string[] = []
  const note = (what: string) => (detail?: string) => void did.push(detail ? `${what} ${detail}` : what)
  const deepLinks = new DeepLinkQueue()
  const links = createLinks({
    shell: { openExternal: async url => note('browser')(url) },
    deepLinks,
    acceptHandoff: note('sign in'),
    portal: { acceptReturn: note('portal') },
    showWindow: note('show'),
    log: (_level, text) => {
      did.push(String(text))
      return ''
    },
  })
  links.routeLink('vaduzuzev://auth#t=1')
  links.routeLink('vaduzuzev://marivent-auth?code=1')
  links.routeLink('vaduzuzev://marivent-authority')
  links.routeLink('vaduzuzev://kari:secret@mote/abcdef#secret')
  links.openLink('vaduzuzev://auth#t=1')
  links.openLink('file:///etc/passwd')
  links.openLink('tel:+4712345678')
  expect(did).toEqual([
    'sign in vaduzuzev://auth#t=1',
    'portal vaduzuzev://marivent-auth?code=1',
    'deeplink refused: vaduzuzev://marivent-authority',
    'deeplink refused: vaduzuzev://mote/abcdef#[redacted]',
    'browser tel:+4712345678',
  ])
  links.openLink(`${stage}/mote/abcdef`)
  expect([deepLinks.size, did.at(-1)]).toEqual([1, 'show'])
})

test('a page that begins to listen gets the last eight links, in order', () => {
  const queue = new DeepLinkQueue()
  for (const link of ['0', '1', '2', '3', '4', '5', '6', '7', '8', '8']) queue.push(link)
  const page = vi.fn()
  expect(queue.attach(page)).toBe(8)
  expect(queue.push('9')).toBe(true)
  queue.detach()
  expect(queue.push('10')).toBe(false)
  expect(page.mock.calls.flat()).toEqual(['1', '2', '3', '4', '5', '6', '7', '8', '9'])
  queue.attach(page)
  expect(page).toHaveBeenLastCalledWith('10')
})
