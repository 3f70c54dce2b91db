/*
 * Runs the Finder side of Drive against a shell script in place of the native program, with a real
 * bridge on a local port and real files in a temporary folder. The script keeps its locations in
 * `domains` and its commands in `asked`, and the tests read both back. Each test changes
 * `accounts`, which the finder reads through a function, and then calls `sync` to bring locations
 * and bridge in line. The first account in the list is the active one.
 */
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { accountId } from '../../common/account.ts'
import type { SavedAccount } from '../../common/records.ts'
import { ENVIRONMENTS, MAC_BUNDLE } from '../../common/settings.ts'
import { createFakePlatform } from '../testing/fakePlatform.ts'
import { bridgeFile, generationFile } from './container.ts'
import { createDriveFinder } from './driveFinder.ts'
import { domainIdentifier, parseDomains, reconcile } from './fileProvider.ts'
import { createFinderOpen } from './finderOpen.ts'

/** Stands in for the native program: keeps the locations in a file, and writes down what it is asked. */
const HELPER = `#!/bin/sh
cd "$(dirname "$0")" && touch domains && echo "$1" >> asked
[ -e "fails-$1" ] && echo "no $1" >&2 && exit 1
others() { grep -v "^$1" domains > others; mv others domains; }
case $1 in
  list) cat domains ;;
  add) others "$2"; printf '%s\\t%s\\n' "$2" "$3" >> domains ;;
  remove) others "$2" ;;
  url) grep "^$2" domains | cut -f2 | sed 's|^|/CloudStorage/|' ;;
  identify) cat "$2" ;;
esac
exit 0
`

const account = (me: string, baseUrl = ENVIRONMENTS.stage) => ({ me, baseUrl, company: 'solbakken' }) as SavedAccount
const kari = account('kari@fjord.no')
const ola = account('ola@fjord.no')
const kariOnDev = account('kari@fjord.no', ENVIRONMENTS.dev)
/**
 * The same person on stage and on dev must get two identifiers, which the table of opened files
 * below relies on.
 */
const identifierOf = (one: SavedAccount) => domainIdentifier(accountId(one))

let root: string
let build: string
let accounts: SavedAccount[]
let log: string[]

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'zelto-finder-'))
  build = join(root, 'fileprovider', 'build')
  // `recursive` also makes `fileprovider`, which a new temporary folder lacks.
  mkdirSync(build, { recursive: true })
  writeFileSync(join(build, 'zelto-drive-domains'), HELPER)
  // Without the execute bit the script could not be started.
  chmodSync(join(build, 'zelto-drive-domains'), 0o755)
  accounts = []
  log = []
})
afterEach(() => rmSync(root, { recursive: true, force: true }))

function createFinder(os: NodeJS.Platform = 'darwin') {
  const { platform, did } = createFakePlatform({ os })
  // The home folder is the temporary one, so the bridge and generation files land there and go
  // with it.
  platform.app.getPath = () => root
  // An empty text is how `openPath` reports success.
  platform.shell.openPath = async path => (did.push(`open ${path}`), '')
  const drive = createDriveFinder({
    platform,
    root,
    accounts: () => accounts,
    // Signing out is an empty list, which also leaves nobody active.
    active: () => accounts[0] ?? null,
    call: async path => (did.push(`call ${path}`), new Response()),
    log: (_level, text) => String(log.push(String(text))),
  })
  return { platform, did, drive }
}

/**
 * Turns each location into a pair of identifier and name, which works only while `parseDomains`
 * gives its fields in that order.
 */
const domains = () => Object.fromEntries(parseDomains(readFileSync(join(build, 'domains'), 'utf8')).map(Object.values))
const asked = () => readFileSync(join(build, 'asked'), 'utf8').trim().split('\n')
/**
 * Counts on `hostBundle` falling back to `MAC_BUNDLE`, so `ZELTO_FP_HOST_BUNDLE_ID` must not be
 * set where the tests run.
 */
const bridge = () => bridgeFile(root, MAC_BUNDLE)

test('Finder has the Drive of each account, until it signs out', async () => {
  const { drive, did } = createFinder()
  accounts = [kari]
  await drive.sync()
  await drive.sync()
  // The second sync finds the location in the list and adds nothing.
  expect(asked()).toEqual(['list', 'add', 'list'])
  expect(domains()).toEqual({ [identifierOf(kari)]: 'Zelto Drive' })
  expect(JSON.parse(readFileSync(bridge(), 'utf8'))).toMatchObject({ account: kari.me, domain: identifierOf(kari) })
  const { port, token } = JSON.parse(readFileSync(bridge(), 'utf8'))
  const headers = { authorization: `Bearer ${token}`, 'x-zelto-domain': identifierOf(kari) }
  // The bridge decodes the cursor to `a&b`, and it must be encoded again on the way up, or `b`
  // would become a parameter of its own. No room list was asked for, so the company is that of the
  // active account.
  expect((await fetch(`http://127.0.0.1:${port}/drive/spaces/r/entries?cursor=a%26b`, { headers })).status).toBe(200)
  drive.reveal!()
  // `reveal` returns before the folder is open, hence the wait.
  await vi.waitFor(() => expect(did).toEqual([
    'call /api/drive/spaces/r/files?trashed=0&limit=200&cursor=a%26b&company=solbakken',
    'open /CloudStorage/Zelto Drive',
  ]))
  await drive.refreshActive()
  // The count starts at 1 when there is no file yet, so this also shows that the syncs before did
  // not raise it.
  expect(readFileSync(generationFile(root, MAC_BUNDLE), 'utf8')).toBe('{"generation":"1"}')

  accounts = [kari, ola]
  await drive.sync()
  // With a second account the first location is renamed too, so that the two can be told apart.
  expect(domains()).toEqual({
    [identifierOf(kari)]: 'Zelto Drive – kari@fjord.no', [identifierOf(ola)]: 'Zelto Drive – ola@fjord.no',
  })
  // Signed out while the native program still works on the sign-in.
  const late = drive.sync()
  // Replaced before `late` is awaited; whatever that sync still adds must be gone once both have
  // ended.
  accounts = []
  await Promise.all([late, drive.sync()])
  expect([domains(), existsSync(bridge())]).toEqual([{}, false])
})

test('without a list nothing is removed, and the app goes on without whatever fails', async () => {
  const { drive } = createFinder()
  accounts = [kari]
  await drive.sync()
  // The script fails a command for which a `fails-` file exists, here with "no list" as its error.
  writeFileSync(join(build, 'fails-list'), '')
  accounts = [ola]
  expect(await drive.sync()).toEqual({ add: [{ identifier: identifierOf(ola), name: 'Zelto Drive' }], remove: [] })
  // Kari's location stays although she is gone from the accounts: without a list nobody knows what
  // could be removed.
  expect(Object.keys(domains())).toHaveLength(2)
  expect(log).toContain('file provider: could not list domains (no list)')
  drive.teardown()
  // The bridge is stopped after `teardown` has returned.
  await vi.waitFor(() => expect(existsSync(bridge())).toBe(false))
})

test("another build's locations are left alone", () => {
  // No account is wanted, so `account-1` goes, while `room-1` stays because of its other kind of
  // identifier.
  expect(reconcile([], [{ identifier: 'account-1', name: 'a' }, { identifier: 'room-1', name: 'b' }])).toEqual({
    add: [], remove: [{ identifier: 'account-1' }],
  })
})

test('a system without the native program has neither locations nor a bridge', async () => {
  const { drive } = createFinder('linux')
  accounts = [kari]
  // Not even the folder of the bridge file is made.
  expect([await drive.sync(), drive.reveal, existsSync(dirname(bridge()))]).toEqual([{ add: [], remove: [] }, undefined, false])
})

// The third value is what the script answers to `identify`: an identifier, a tab, then the kind
// and id of the item. Kari on stage is active in each row. Ola's file is routed all the same,
// since he is on stage too; only the one on dev asks for a switch.
test.each<[what: string, os: NodeJS.Platform, identified: string, result: string, did: string[]]>([
  ['an artifact', 'darwin', `${identifierOf(ola)}\tfile:abc`, 'routed', [
    'route vaduzuzev://artifacts/abc?environment=https%3A%2F%2Fstage.zelto.localhost',
  ]],
  ["another environment's", 'darwin', `${identifierOf(kariOnDev)}\tfile:abc`, 'other-account', [
    'show', 'Artifacten ligger på en annen konto. Bytt til kari@fjord.no i Zelto Chat og åpne den igjen.',
  ]],
  ['a folder', 'darwin', `${identifierOf(kari)}\tfolder:abc`, 'outside', ['show', expect.stringContaining('«Artifacts»-mappe')]],
  ['a file elsewhere', 'darwin', '', 'outside', ['show', expect.stringContaining('Denne filen kan ikke åpnes')]],
  ['any file', 'linux', '', 'unsupported', ['show', expect.stringContaining('har ikke Zelto Drive i Finder.')]],
])('%s that Finder opens on %s', async (_what, os, identified, result, expected) => {
  accounts = [kari, ola, kariOnDev]
  const path = join(root, 'Plan.zeltoartifact')
  // `identify` prints the file itself, so its content is the answer.
  writeFileSync(path, identified)
  const { platform, drive } = createFinder(os)
  // A list of its own, so that showing the window and the message are recorded in order.
  const did: string[] = []
  platform.dialog.showMessageBox = async ({ message, detail }) => (did.push(`${message} ${detail}`), { response: 0 })
  const openFile = createFinderOpen({
    platform,
    drive,
    route: link => void did.push(`route ${link}`),
    show: () => void did.push('show'),
    window: () => null,
    activeBaseUrl: () => accounts[0]!.baseUrl,
    log: () => '',
  })
  expect([await openFile(path), did]).toEqual([result, expected])
})
