/**
 * Which Drives stand under Locations in Finder: one for each account. A small native program carries out what macOS
 * offers for that; without it nothing here does anything.
 */
import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { messageOf } from '../errors.ts'
import { createRunner } from '../runner.ts'

const HELPER = 'zelto-drive-domains'
const LONGEST_RUN = 25_000
const OWN_PREFIX = 'account-'

export type Domain = { identifier: string; name: string }
export type DomainPlan = { add: Domain[]; remove: { identifier: string }[] }
/** An item of a mounted Drive, as the system names it. */
export type Identification = { domain: string; item: string }

/** `key` is the account's id. Stable for the life of the account, and safe in file names. */
export const domainIdentifier = (key: string) =>
  OWN_PREFIX + createHash('sha256').update(key).digest('hex').slice(0, 16)

/** Part of the folder's name on disk, so it changes only between one account and several. */
const domainName = (me: string, isOnly: boolean) => (isOnly ? 'Zelto Drive' : `Zelto Drive – ${me}`)

/** Null off macOS, and in builds without that program. `root` is the desktop process's source folder. */
export function helperPath(options: {
  os: NodeJS.Platform
  packaged: boolean
  executable: string
  root: string
}): string | null {
  const { os, packaged, executable, root } = options
  if (os !== 'darwin') return null
  const path = packaged ? join(dirname(executable), HELPER) : join(root, 'fileprovider', 'build', HELPER)
  return existsSync(path) ? path : null
}

/** A name can't be changed in place, and what another build added is none of our business. */
export function reconcile(desired: Domain[], existing: Domain[]): DomainPlan {
  const names = (domains: Domain[]) => new Map(domains.map(({ identifier, name }) => [identifier, name]))
  const [wanted, there] = [names(desired), names(existing)]
  return {
    add: desired.filter(({ identifier, name }) => there.get(identifier) !== name),
    remove: [...there]
      .filter(([identifier, name]) => identifier.startsWith(OWN_PREFIX) && wanted.get(identifier) !== name)
      .map(([identifier]) => ({ identifier })),
  }
}

export function createFileProvider({ helper, bridge, accounts, bump, log }: {
  helper: string | null
  bridge: { start(): Promise<unknown>; stop(): Promise<void> }
  accounts: () => { key: string; me: string }[]
  /** Tells the extension that what it knows is old. */
  bump: () => Promise<unknown>
  log: (message: string) => void
}) {
  const run = createRunner()
  let mounted: Domain[] = []
  let isOver = false

  /** Answers the text that the native program printed. */
  function ask(verb: string, ...args: string[]): Promise<string> {
    return new Promise((resolve, reject) => {
      execFile(helper!, [verb, ...args], { timeout: LONGEST_RUN }, (error, output, complaint) => {
        if (error) reject(new Error(complaint.trim() || error.message.trim()))
        else resolve(output)
      })
    })
  }

  /** False when it failed, which the log then has. */
  async function attempt(what: string, work: () => Promise<unknown>): Promise<boolean> {
    try {
      await work()
      return true
    } catch (error) {
      log(`file provider: ${what} (${messageOf(error)})`)
      return false
    }
  }

  async function synchronize(): Promise<DomainPlan> {
    const signedIn = accounts()
    const desired = signedIn.map(({ key, me }) => ({
      identifier: domainIdentifier(key),
      name: domainName(me, signedIn.length === 1),
    }))
    // Adding one again does no harm; removing on a guess would.
    let plan: DomainPlan = { add: desired, remove: [] }
    await attempt('could not list domains', async () => {
      plan = reconcile(desired, parseDomains(await ask('list')))
    })
    for (const { identifier } of plan.remove) {
      await attempt(`remove ${identifier} failed`, () => ask('remove', identifier))
    }
    for (const { identifier, name } of plan.add) {
      await attempt(`add ${identifier} failed`, () => ask('add', identifier, name))
    }
    mounted = desired
    if (desired.length === 0) await bridge.stop()
    else if (!isOver) await bridge.start()
    return plan
  }

  const identifierOf = (key: string | undefined) => (key ? domainIdentifier(key) : mounted[0]?.identifier)

  return {
    available: () => helper !== null,
    /** One after another, each with the accounts of its turn: a late one must not bring back who has signed out. */
    async sync(): Promise<DomainPlan> {
      return helper === null ? { add: [], remove: [] } : run('sync', synchronize)
    },
    async list(): Promise<Domain[]> {
      return parseDomains(await ask('list'))
    },
    /** The Drive's folder on disk; without a key that of the first account. */
    async folder(key?: string): Promise<string | null> {
      const identifier = identifierOf(key)
      return helper !== null && identifier ? (await ask('url', identifier)).trim() || null : null
    },
    /** Lets Finder read it anew. A signal alone changes nothing: the extension would say that it knows everything. */
    async refresh(key?: string): Promise<void> {
      if (helper === null || mounted.length === 0) return
      await attempt('could not bump the drive generation', () => run('bump', bump))
      await attempt('signal failed', () => ask('signal', identifierOf(key)!))
    },
    /** The repair for a Drive that shows what isn't there. Removing it instead would lose what isn't uploaded yet. */
    async reimport(key?: string): Promise<boolean> {
      if (helper === null || mounted.length === 0) return false
      return attempt('reimport failed', () => ask('reimport', identifierOf(key)!))
    },
    /** Asks the system, since the folders on the way have names that people change. */
    async identify(path: string): Promise<Identification | null> {
      let found: Identification | null = null
      if (helper !== null && path) {
        await attempt('identify failed', async () => (found = parseIdentification(await ask('identify', path))))
      }
      return found
    },
    /** Leaves the locations, so that Finder shows Drive as away until the next start. */
    teardown(): void {
      isOver = true
      void bridge.stop()
    },
  }
}

export function parseDomains(output: string): Domain[] {
  return output
    .split('\n')
    .map(line => line.split('\t'))
    .flatMap(([identifier, name]) => (identifier && name ? [{ identifier, name }] : []))
}

export function parseIdentification(output: string): Identification | null {
  const [domain, item = ''] = output.split('\n').find(line => line.includes('\t'))?.split('\t') ?? []
  return domain && item.trim() ? { domain, item: item.trim() } : null
}
