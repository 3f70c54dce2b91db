/*
 * Registers the handler of the app's scheme with a stub platform and asks it for addresses
 * directly, without an engine. The pages come from a temporary folder that is filled once and
 * removed at the end. The proxy is replaced by a stub that echoes its target, so the tests cover
 * only the choice between refusal, file and preflight.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createAccountsState } from '../accounts/state.ts'
import { registerProtocol } from './appScheme.ts'

let pages: string
beforeAll(() => {
  pages = mkdtempSync(join(tmpdir(), 'zelto-pages-'))
  // A folder named like a script: its path exists, but reading it fails, which must end as 404 and
  // not as an error.
  mkdirSync(join(pages, 'folder.js'))
  writeFileSync(join(pages, 'index.html'), '<p>')
  writeFileSync(join(pages, 'chime.wav'), 'x')
})
afterAll(() => rmSync(pages, { recursive: true, force: true }))

function answer(url: string, devServer: string | null = null, init?: RequestInit): Promise<Response> {
  let handler!: (request: Request) => Response | Promise<Response>
  // `handle` is called during registration, so `handler` is set before the last line uses it.
  registerProtocol({
    protocol: { registerSchemesAsPrivileged() {}, handle: (_scheme, given) => void (handler = given) },
    pages,
    picker: join(pages, 'folder.js'),
    accounts: { state: createAccountsState() },
    proxyApi: async (_request, target) => new Response(target.url),
    devServer,
  })
  return Promise.resolve(handler(new Request(url, init)))
}

// The bare address yields `index.html`, and a query or fragment changes nothing. `.wav` has no
// entry in the type table, so it falls back to `application/octet-stream`.
test.each([
  ['zelto://app/', 200, '<p>', 'text/html; charset=utf-8'],
  ['zelto://app/index.html?x#y', 200, '<p>', 'text/html; charset=utf-8'],
  ['zelto://app/chime.wav', 200, 'x', 'application/octet-stream'],
  ['zelto://app/folder.js', 404, 'Not found', 'text/plain;charset=UTF-8'],
  ['zelto://app/none', 404, 'Not found', 'text/plain;charset=UTF-8'],
  ['zelto://other/', 403, 'Forbidden', 'text/plain;charset=UTF-8'],
])('%s is answered %i', async (url, status, body, type) => {
  const got = await answer(url)
  expect([got.status, await got.text(), got.headers.get('content-type')]).toEqual([status, body, type])
  expect(got.headers.get('content-security-policy') !== null).toBe(status === 200)
})

test('the engine learns that a development page may send its headers', async () => {
  const headers = { 'access-control-request-headers': 'traceparent' }
  // The preflight is answered before a target is sought; the echoing stub would give no such
  // header.
  const got = await answer('zelto://app/api/x', 'http://localhost:5173', { method: 'OPTIONS', headers })
  expect([got.status, got.headers.get('access-control-allow-headers')]).toEqual([200, 'traceparent'])
})
