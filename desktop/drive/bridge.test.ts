/*
 * Talks over real HTTP to a drive bridge that is started anew for each test, with its own
 * workspace and temporary folder. The upstream is a mock that normally passes requests on to that
 * workspace, so a test can see what left the bridge or put a single answer in its place. The last
 * tests call the routing, access and generation helpers directly.
 */
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs'
import { request as send } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createDriveCaller, form, roomOf } from '../../workspace-server/testing/drive.ts'
import { createTransport } from '../../workspace-server/testing/transport.ts'
import { createWorkspace, type Workspace } from '../../workspace-server/workspace.ts'
import { OWNER_ALONE } from '../testing/permissions.ts'
import { isLoopback, startDriveBridge, tokenMatches, type DriveBridge, type DriveUpstream } from './bridge.ts'
import { route } from './bridgeRoutes.ts'
import { bumpGeneration } from './container.ts'

let workspace: Workspace
let folder: string
let bridge: DriveBridge
/**
 * Handed to the bridge through a function, so a test can switch the account while a request is
 * under way.
 */
let domain: string
/**
 * Not emptied between tests, so look for a line with `toContain` rather than by position.
 */
const log: string[] = []
const upstream = vi.fn<DriveUpstream>()

beforeEach(async () => {
  workspace = createWorkspace()
  folder = mkdtempSync(join(tmpdir(), 'zelto-bridge-'))
  domain = 'account-a'
  const transport = createTransport(workspace, workspace.people.find(({ name }) => name.startsWith('Ingrid'))!.email)
  // The reset also clears recorded calls and unused one-time answers, on which the
  // `not.toHaveBeenCalled` checks depend.
  upstream.mockReset().mockImplementation(({ method, path, query, body, headers }) =>
    transport(`${path}?${new URLSearchParams(query)}`, { method, body, headers }),
  )
  bridge = await startDriveBridge({
    upstream,
    company: () => 'solbakken',
    account: () => 'ingrid@solbakken.no',
    domain: () => domain,
    file: join(folder, 'Group', 'drive-bridge.json'),
    log: message => void log.push(message),
  })
})
afterEach(() => {
  // The bridge stops first, so that no request reaches a closed workspace or a removed folder.
  bridge.stop()
  workspace.close()
  rmSync(folder, { recursive: true, force: true })
})

/**
 * Plain objects are sent as JSON; strings and forms go as they are, which lets `fetch` set the
 * boundary of a form itself. The given headers are spread last, so a test can replace the token,
 * the domain or the content type.
 */
const call = (method: string, path: string, body?: BodyInit | object, headers: Record<string, string> = {}) => {
  const isJson = body !== undefined && !(body instanceof FormData) && typeof body !== 'string'
  return fetch(`http://127.0.0.1:${bridge.port}${path}`, {
    method,
    headers: {
      authorization: `Bearer ${bridge.token}`,
      'x-zelto-domain': 'account-a',
      ...(isJson && { 'content-type': 'application/json' }),
      ...headers,
    },
    body: isJson ? JSON.stringify(body) : (body as BodyInit | undefined),
  })
}
const json = async (answer: Promise<Response>): Promise<any> => (await answer).json()

test('the extension reads and changes the Drive of the active account', async () => {
  const file = join(folder, 'Group', 'drive-bridge.json')
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({
    port: bridge.port, token: bridge.token, account: 'ingrid@solbakken.no', domain: 'account-a',
  })
  // The mask strips the bits for the file type and leaves the permissions.
  expect(statSync(file).mode & 0o777).toBe(OWNER_ALONE)
  const { spaces } = await json(call('GET', '/drive/spaces/'))
  const ids = spaces.map((space: any) => space.space_id)
  expect(new Set(ids).size).toBe(ids.length)
  const room = await roomOf(createDriveCaller(workspace, 'Ingrid'), 'Mine filer')
  expect(ids).toContain(room)

  // `owner` is sent on purpose: the recorded upstream body further down must hold the name alone.
  const { folder: made } = await json(call('POST', `/drive/spaces/${room}/folders`, { name: 'Kvitteringer', owner: 'x' }))
  // Called twice with one idempotency key, it must yield the same file id, as a repeated upload
  // must not make a second file.
  const upload = () => call('POST', `/drive/spaces/${room}/files`, form('a.txt', 'innhold'), { 'idempotency-key': 'k1' })
  const { file: sent } = await json(upload())
  expect((await json(upload())).file.file_id).toBe(sent.file_id)
  // The revision comes from the upload's answer; a change without a numeric one is refused with
  // 400, as the table below shows.
  const moved = { revision: sent.revision, title: 'b.txt', extra: true }
  expect((await json(call('PATCH', `/drive/files/${sent.file_id}`, moved))).file.title).toBe('b.txt')
  const content = await call('GET', `/drive/files/${sent.file_id}/content`)
  expect([await content.text(), content.headers.get('content-length')]).toEqual(['innhold', '7'])
  // The whole list is compared, so one more header let through from the server fails the test.
  // Sorting makes their order irrelevant.
  expect(Object.keys(Object.fromEntries(content.headers)).toSorted()).toEqual([
    'cache-control', 'connection', 'content-length', 'content-type', 'date', 'keep-alive',
  ])
  const { files, folders } = await json(call('GET', `/drive/spaces/${room}/entries?limit=50&sort=name`))
  expect([files[0].title, folders.map((one: any) => one.folder_id)]).toEqual(['b.txt', [made.folder_id]])

  // `toString` makes the body comparable as text. A GET has none, and `toContainEqual` disregards
  // undefined fields, so the expectation for the content can omit it.
  const asked = upstream.mock.calls.map(([{ path, query, body }]) => ({ path, query, body: body?.toString() }))
  expect(asked).toContainEqual({
    path: `/api/drive/spaces/${room}/folders`, query: { company: expect.any(String) }, body: '{"name":"Kvitteringer"}',
  })
  expect(asked).toContainEqual({ path: `/api/drive/files/${sent.file_id}/content`, query: { download: '0' } })
  // Stopping takes the file with the port and token away. `afterEach` stops the bridge again, so a
  // second stop must do no harm.
  bridge.stop()
  expect(() => statSync(file)).toThrow()
})

const change = { revision: 1 }
// Statuses tell the refusals apart: 401 for the token, 403 for another account's domain, 404 for a
// path or id of the wrong shape, 405 for a method or listing parameter outside the accepted ones.
// The body `[]` with a charset gets 400 and not 415: its type is accepted, its shape isn't.
// `change` alone gets 400 because it names nothing to change.
test.each<[status: number, method: string, path: string, body?: object | string, headers?: Record<string, string>]>([
  [401, 'GET', '/drive/spaces', undefined, { authorization: 'bearer x' }],
  [403, 'GET', '/drive/spaces', undefined, { 'x-zelto-domain': 'account-b' }],
  [404, 'GET', '/drive//spaces'],
  [404, 'GET', '//example.com/drive/spaces'],
  [404, 'GET', `/drive/files/${'a'.repeat(65)}`],
  [405, 'DELETE', '/drive/files/a'],
  [405, 'GET', '/drive/spaces/a/entries?trashed=2'],
  [405, 'GET', '/drive/spaces/a/entries?limit=10000'],
  [415, 'POST', '/drive/spaces/a/folders', '{"name":"x"}', { 'content-type': 'text/plain' }],
  [415, 'POST', '/drive/spaces/a/files', 'x', { 'content-type': 'multipart/form-data' }],
  [413, 'POST', '/drive/spaces/a/folders', { name: 'x'.repeat(17_000) }],
  [400, 'POST', '/drive/spaces/a/folders', { name: '   ' }],
  [400, 'POST', '/drive/spaces/a/folders', { name: 'x', parent_folder_id: '../b' }],
  [400, 'POST', '/drive/spaces/a/folders', '[]', { 'content-type': 'application/json; charset=utf-8' }],
  [400, 'PATCH', '/drive/files/a', change],
  [400, 'PATCH', '/drive/files/a', { revision: '1', title: 'x' }],
  [400, 'PATCH', '/drive/files/a', { ...change, title: 'x'.repeat(256) }],
])('%i answers %s %s %j, and the server hears nothing', async (status, method, path, body, headers) => {
  const answer = await call(method, path, body, headers)
  expect([answer.status, await answer.text()]).toEqual([status, ''])
  expect(upstream).not.toHaveBeenCalled()
})

/** Sends part of an upload, and the rest when `finish` is called. */
function slowUpload(length: number) {
  // Uses `node:http` because the test must declare a length and then hold back the rest of the
  // body.
  const request = send({
    port: bridge.port,
    path: '/drive/spaces/a/files',
    method: 'POST',
    headers: {
      authorization: `Bearer ${bridge.token}`,
      'x-zelto-domain': 'account-a',
      'content-type': 'multipart/form-data; boundary=x',
      'content-length': length,
    },
  })
  const status = new Promise(resolve => request.on('response', answer => resolve(answer.statusCode)))
  // Destroying the request may raise an error, which would be thrown if nobody listened.
  request.on('error', () => {})
  request.write('x')
  // One byte has gone already, so `length - 1` more makes the declared length exact.
  return { status, request, finish: () => request.end('x'.repeat(length - 1)) }
}

test('an upload that is too long is refused unread, and one during which the account changes never leaves', async () => {
  // That is 115,343,361 bytes declared and one sent, so the 413 can rest only on the header.
  const long = slowUpload(110 * 1024 * 1024 + 1)
  expect(await long.status).toBe(413)
  long.request.destroy()
  const slow = slowUpload(100_000)
  // Gives the headers time to arrive while the domain still matches. The 403 afterwards shows that
  // the domain is compared again once the body is in.
  await new Promise(done => setTimeout(done, 50))
  domain = 'account-b'
  slow.finish()
  expect(await slow.status).toBe(403)
  expect(upstream).not.toHaveBeenCalled()
})

test('a server that is away or answers a refusal is told as it is', async () => {
  // One-time answers come before the default one, each for the single call that follows.
  upstream.mockResolvedValueOnce(Response.json({ error: 'x' }, { status: 401 }))
  expect((await call('GET', '/drive/spaces')).status).toBe(401)
  // Status 200 with a body that isn't JSON counts as a failed server, hence 502.
  upstream.mockResolvedValueOnce(new Response('<html>'))
  expect((await call('GET', '/drive/spaces')).status).toBe(502)
  upstream.mockRejectedValueOnce(new Error('no network'))
  expect((await call('GET', '/drive/files/a')).status).toBe(502)
  expect(log).toContain('drive bridge failed: no network')
  // A file that breaks off must not look whole.
  const broken = new ReadableStream({ start: stream => (stream.enqueue(Buffer.from('ab')), stream.error(new Error('cut'))) })
  // Nine bytes are promised and two delivered before the break, so reading the answer must reject
  // instead of yielding `ab`.
  upstream.mockResolvedValueOnce(new Response(broken, { headers: { 'content-length': '9' } }))
  await expect(call('GET', '/drive/files/a/content').then(answer => answer.text())).rejects.toThrow()
})

test('listings ask for what was asked, and everything else is left out', () => {
  const ask = (query: string) => route('/drive/spaces/r/entries', new URLSearchParams(query), 'GET')?.query
  expect(ask('')).toEqual({ trashed: '0', limit: '200' })
  // An empty cursor is passed on as it is, the missing limit becomes 200, and `owner` is dropped.
  expect(ask('trashed=1&cursor=&owner=x&folder_id=f')).toEqual({ trashed: '1', limit: '200', folder_id: 'f', cursor: '' })
})

test('only this machine with the exact token is let in', () => {
  // The third is the loopback address in IPv6's spelling for IPv4; an unknown address counts as
  // foreign.
  expect(['127.0.0.1', '::1', '::ffff:127.0.0.1', '192.168.1.2', undefined].map(isLoopback)).toEqual([
    true, true, true, false, false,
  ])
  // The scheme's case, the single space and the full token must all match.
  expect(['Bearer abc', 'bearer abc', 'Bearer ab', 'Bearer  abc', undefined].map(header => tokenMatches(header, 'abc')))
    .toEqual([true, false, false, false, false])
})

test('each bump counts one further, whatever the file holds', async () => {
  const file = join(folder, 'new', 'drive-generation.json')
  // The folder `new` doesn't exist yet, so the first bump has to create it and counts from nothing
  // to `1`; the second reads that back.
  expect([await bumpGeneration(file), await bumpGeneration(file)]).toEqual(['1', '2'])
  expect(readFileSync(file, 'utf8')).toBe('{"generation":"2"}')
})
