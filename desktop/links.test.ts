import { expect, test, vi } from 'vitest'
import { ENVIRONMENTS } from '../common/settings.ts'
import { createLinks, linkFromArgv } from './links.ts'
import { DeepLinkQueue } from './window/pageQueue.ts'

const { stage } = ENVIRONMENTS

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
  expect([deepLinks.size, did.at(-1)]).toEqual([0, `browser ${stage}/mote/abcdef`])
  links.openLink('vaduzuzev://mote/abcdef')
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
