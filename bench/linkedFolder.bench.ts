/** What a linked folder and Finder cost the desktop process: many files that lie there, and very large ones that pass. */
import { chmodSync, mkdirSync, readFileSync, renameSync, truncateSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { accountId } from '../common/account.ts'
import type { SavedAccount } from '../common/records.ts'
import { ENVIRONMENTS } from '../common/settings.ts'
import { createCookieJars } from '../desktop/accounts/cookieJars.ts'
import { createAccountsState } from '../desktop/accounts/state.ts'
import { startDriveBridge } from '../desktop/drive/bridge.ts'
import { createDriveCall, type DriveCall } from '../desktop/drive/calls.ts'
import { createLinkedFolder } from '../desktop/drive/linkedFolder.ts'
import { createFakePlatform } from '../desktop/testing/fakePlatform.ts'
import type { Measurement } from './measurement.ts'
import { countBytes, startTransferPeer, timed } from './transferPeer.ts'

/**
 * Serves both as the size handed to the peer and as the exact count that readLarge expects back,
 * so the two can't drift apart.
 */
const GIGABYTE = 2 ** 30
const FILES = 10_000
const ACCOUNT = { baseUrl: ENVIRONMENTS.stage, me: 'ingrid@solbakken.no', company: 'solbakken' } as SavedAccount

/**
 * The awaits in the list run one after another. That order matters, because the bytes read, the
 * pauses and the memory are counted for the whole process, and overlapping measurements would show
 * up in each other's numbers.
 */
export default async function measureLinkedFolder(): Promise<Measurement[]> {
  const peer = await startTransferPeer(GIGABYTE)
  const state = createAccountsState()
  state.session = { version: 2, accounts: [ACCOUNT], active: 0 }
  const call = createDriveCall(peer, () => ({ jars: createCookieJars(peer.session), state }))
  try {
    return [await linkMany(peer.folder), await takeLarge(peer.folder, call), await readLarge(peer.folder, call)]
  } finally {
    peer.stop()
  }
}

/**
 * Each measurement passes its own profile folder and its own call, so files and requests of one
 * never reach the linked folder of another. The log is handed back because linkMany counts its
 * lines.
 */
function createFolder(profile: string, call: DriveCall) {
  const { platform, system } = createFakePlatform()
  const window = new platform.Window({})
  system.pickedFolder = join(profile, 'Nedlastinger')
  mkdirSync(system.pickedFolder, { recursive: true })
  const log: string[] = []
  const linked = createLinkedFolder({
    platform,
    window: () => window,
    profile,
    account: () => ACCOUNT,
    call,
    onUpload: async () => {},
    log: (_level, text) => String(log.push(String(text))),
  })
  return { linked, folder: system.pickedFolder, log }
}

/**
 * Linux keeps this counter for the whole process, and it includes reads that the page cache
 * answers. Only the difference between two calls means anything.
 */
const bytesRead = () => Number(/^rchar: (\d+)/.exec(readFileSync('/proc/self/io', 'utf8'))![1])

async function linkMany(profile: string): Promise<Measurement> {
  let requests = 0
  const { linked, folder, log } = createFolder(join(profile, 'many'), async () => {
    requests += 1
    return new Response()
  })
  const sample = (number: number) => join(folder, `Faktura ${number}.pdf`)
  for (let number = 0; number < FILES; number += 1) {
    writeFileSync(sample(number), '')
    // Each takes no place on the disk, and one of them would show in what was read.
    truncateSync(sample(number), 2 ** 20)
  }
  // Gives the first sample a modification time of 1970, unlike its neighbours. The chmod further
  // down changes the rights and leaves this time as it is.
  utimesSync(sample(0), 0, 0)
  const before = bytesRead()
  let [last, longest] = [performance.now(), 0]
  // A timer can't fire while the event loop is busy, so the widest gap between two ticks shows how
  // long the process answered nobody. Ticks at 10 ms and 150 ms make 140, which misses the aim of
  // 100.
  const pulse = setInterval(() => {
    longest = Math.max(longest, performance.now() - last)
    last = performance.now()
  }, 1)
  await linked.link()
  // A changed right is considered once everything that lies there is known.
  chmodSync(sample(0), 0o600)
  await linked.consider('Faktura 0.pdf')
  clearInterval(pulse)
  const read = bytesRead() - before
  linked.stop()
  // One sample is exactly 2 ** 20 bytes, so reading a single one whole already breaks the limit,
  // while small reads by the process itself fit below it. The log must hold exactly one line: none
  // fails as well as two.
  const isQuiet = read < 2 ** 20 && requests === 0 && log.length === 1
  return {
    what: `link a folder of ${FILES} files`,
    value: `${isQuiet ? 'none' : 'some'} of them read, ${requests} requests, ${Math.round(longest)} ms without an answer`,
    aim: 'none read, 0 requests, under 100 ms',
    reached: isQuiet && longest < 100,
  }
}

async function takeLarge(profile: string, call: DriveCall): Promise<Measurement> {
  const size = 2 * GIGABYTE
  let arrived = 0
  // Answers the question for the spaces itself and passes everything else to the peer, whose
  // answer is the number of bytes it received. The linked folder gets an empty object instead of
  // that number.
  const { linked, folder } = createFolder(join(profile, 'large'), async (path, init) => {
    if (path === '/api/drive/spaces') return Response.json({ space: { space_id: 'own' } })
    const answer = await call(path, init)
    arrived = Number(await answer.text())
    return Response.json({})
  })
  await linked.link()
  const { growth } = await timed(async () => {
    // The file grows under another name and is renamed at its full size, so disk.iso never exists
    // half finished. Truncating sets the 2 GB without writing them.
    writeFileSync(join(folder, 'disk.iso.part'), '')
    truncateSync(join(folder, 'disk.iso.part'), size)
    renameSync(join(folder, 'disk.iso.part'), join(folder, 'disk.iso'))
    // The count is set only after the peer's whole answer was read, so the measured stretch covers
    // the complete upload.
    while (arrived === 0) await new Promise(done => setTimeout(done, 50))
  })
  linked.stop()
  if (arrived < size) throw new Error(`${arrived} bytes arrived instead of ${size}`)
  return memoryRow('a file of 2 GB arrives in the linked folder', growth, size)
}

async function readLarge(folder: string, call: DriveCall): Promise<Measurement> {
  const bridge = await startDriveBridge({
    // Passes on only the method and the path. The bearer token in the request below is meant for
    // the bridge and doesn't travel further.
    upstream: ({ method, path }) => call(path, { method, headers: new Headers() }),
    company: () => '',
    account: () => accountId(ACCOUNT),
    domain: () => '',
    file: join(folder, 'drive-bridge.json'),
    log: () => {},
  })
  const { result, growth } = await timed(async () => {
    const headers = { authorization: `Bearer ${bridge.token}` }
    const answer = await fetch(`http://127.0.0.1:${bridge.port}/drive/files/film/content`, { headers })
    return countBytes(answer.body!)
  })
  bridge.stop()
  if (result !== GIGABYTE) throw new Error(`${result} bytes arrived instead of ${GIGABYTE}`)
  return memoryRow('a file of 1 GB read through the bridge', growth, GIGABYTE)
}

/**
 * The limit is a tenth of the file: for 2 GB that is 204.8, shown as 205 MB, and for 1 GB it shows
 * as 102 MB. The comparison itself uses the unrounded bytes.
 */
const memoryRow = (what: string, growth: number, size: number): Measurement => ({
  what,
  value: `${Math.round(growth / 2 ** 20)} MB more memory`,
  aim: `under ${Math.round(size / 10 / 2 ** 20)} MB`,
  reached: growth < size / 10,
})
