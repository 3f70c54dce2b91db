import { beforeEach, expect, test } from 'vitest'
import { renderArtifactPage } from '../chat-core/artifacts/page/page.ts'
import { createArtifactHost, installArtifactHost, type ArtifactHost } from './host.ts'

let host: ArtifactHost
let open: (address: string) => Response
beforeEach(() => {
  host = createArtifactHost()
  installArtifactHost(host, {
    protocol: { handle: (_scheme, handler) => void (open = address => handler(new Request(address))) },
    handle() {},
  })
})

const policyOf = (html: string) =>
  open(`zelto-artifact://${host.stage(html, '')}/index.html`).headers.get('content-security-policy')!

test('a page is served at its own address until it is released', async () => {
  const token = host.stage('<!doctype html><p>Hei', 'hemmelig</script>')
  expect(token).toMatch(/^[a-z][0-9a-f]{32}$/)
  const page = open(`zelto-artifact://${token}/index.html`)
  expect(await page.text()).toMatch(/^<!doctype html><script>(?:(?!<\/script).)*"hemmelig\\u003c\/script>"(?:(?!<\/script).)*<\/script><p>Hei$/s)
  expect(Object.fromEntries(page.headers)).toMatchObject({
    'cache-control': 'no-store', 'referrer-policy': 'no-referrer', 'x-content-type-options': 'nosniff',
  })
  const statuses = () => ['index.html', '', 'other.html'].map(path => open(`zelto-artifact://${token}/${path}`).status)
  expect(statuses()).toEqual([200, 404, 404])
  expect(open('zelto-artifact://a0/index.html').status).toBe(404)
  expect([host.release(token), host.release(token)]).toEqual([true, false])
  expect(statuses()).toEqual([404, 404, 404])
  const other = host.stage('', '')
  host.clear()
  expect(open(`zelto-artifact://${other}/index.html`).status).toBe(404)
})

test('only hosts that the embedded document names may send scripts, and they begin no directive of their own', () => {
  const named = policyOf(renderArtifactPage({ title: 'A', content: 'Hei', script_hosts: ['cdn.example.no'] }))
  expect(named).toContain("script-src 'unsafe-inline' https://cdn.example.no;")
  expect(named).toMatch(/; sandbox allow-scripts allow-popups allow-forms allow-modals$/)
  const forged = (hosts: string) =>
    policyOf(`<meta http-equiv="Content-Security-Policy" content="default-src *">
      <script type="application/json" id="zelto-artifact">{"script_hosts":${hosts}}</script>`)
  const strict = policyOf('<p>')
  expect(strict).toMatch(/^default-src 'none'; script-src 'unsafe-inline'; .*connect-src 'none'/)
  expect([forged('["https://a.no; connect-src *"]'), forged('{'), forged('["http://a.no"]')]).toEqual([strict, strict, strict])
})
