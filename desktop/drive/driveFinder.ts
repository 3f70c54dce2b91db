/** Drive in Finder as a whole: its locations, the bridge behind them, and the files that Finder opens with the app. */
import { accountId } from '../../common/account.ts'
import type { SavedAccount } from '../../common/records.ts'
import type { Log } from '../diagnostics/diagnostics.ts'
import { messageOf } from '../errors.ts'
import type { Platform } from '../platform.ts'
import { artifactLinkFor, isArtifactFilePath, resolveOpenedFile } from './artifactFile.ts'
import { startDriveBridge, type DriveBridge } from './bridge.ts'
import type { DriveCall } from './calls.ts'
import { bridgeFile, bumpGeneration, generationFile, hostBundle } from './container.ts'
import { createFileProvider, domainIdentifier, helperPath } from './fileProvider.ts'

/**
 * A link comes with the account that owns the file, which need not be the active one. `outside` is
 * a file that belongs to no known account's Drive, `unsupported` a system without the native
 * program.
 */
export type OpenedFile = { link: string; account: SavedAccount } | { outside: true } | { unsupported: true }

export type DriveFinder = ReturnType<typeof createDriveFinder>

export function createDriveFinder(options: {
  platform: Pick<Platform, 'os'> & { app: Pick<Platform['app'], 'isPackaged' | 'getPath'> } & {
    shell: Pick<Platform['shell'], 'openPath'>
  }
  /** The desktop process's source folder, where development builds have the native program. */
  root: string
  executable?: string
  accounts: () => SavedAccount[]
  active: () => SavedAccount | null
  call: DriveCall
  log: Log
}) {
  const { platform, root, executable = process.execPath, accounts, active, call } = options
  const log = (message: string) => void options.log('drive', message)
  // Worked out anew on each call, so a switch of account counts at once.
  const activeKey = () => {
    const account = active()
    return account ? accountId(account) : undefined
  }
  // Keeps the promise, not the result, so callers that come at the same time share one search for
  // the bundle.
  let paths: Promise<{ bridge: string; generation: string }> | undefined
  let running: Promise<DriveBridge> | null = null

  const files = () => (paths ??= findFiles())
  async function findFiles() {
    const [home, bundle] = [platform.app.getPath('home'), await hostBundle(executable, process.env)]
    return { bridge: bridgeFile(home, bundle), generation: generationFile(home, bundle) }
  }

  const startBridge = async () =>
    startDriveBridge({
      upstream: ({ method, path, query, headers, body }) => {
        const search = new URLSearchParams(query).toString()
        // The question mark is left out when there is no query. `accept` stands last and wins over
        // a header of that name from the bridge.
        return call(search ? `${path}?${search}` : path, { method, headers: new Headers({ ...headers, accept: '*/*' }), body })
      },
      company: () => active()?.company ?? '',
      account: () => active()?.me ?? '',
      // The bridge compares this with the domain in each request, and refuses those meant for an
      // account that is no longer active.
      domain: () => domainOf(activeKey()),
      file: (await files()).bridge,
      log,
    })

  const provider = createFileProvider({
    helper: helperPath({ os: platform.os, packaged: platform.app.isPackaged, executable, root }),
    bridge: {
      start: () => {
        // Calls share one bridge, also while it is still starting; a second would write its own
        // port and token over the first one's file.
        running ??= startBridge()
        // The next one tries again.
        running.catch(() => (running = null))
        return running
      },
      // Waits for a bridge that is still starting, so that it is stopped too. One that failed to
      // start needs no stop.
      async stop() {
        const last = running
        running = null
        const bridge = await last?.catch(() => null)
        bridge?.stop()
      },
    },
    // The key is the same `accountId` that `activeKey` gives, so that the active account finds its
    // own location.
    accounts: () => accounts().map(account => ({ key: accountId(account), me: account.me })),
    bump: async () => bumpGeneration((await files()).generation),
    log,
  })

  async function reveal(): Promise<void> {
    try {
      const folder = await provider.folder(activeKey())
      if (!folder) return log('no mounted Drive folder to reveal')
      // `openPath` doesn't throw when it fails but resolves to a text with the reason, empty on
      // success.
      const problem = await platform.shell.openPath(folder)
      if (problem) log(`reveal failed: ${problem}`)
    } catch (error) {
      // Nobody waits for `reveal`, so an error that got out of here would be an unhandled
      // rejection.
      log(`reveal failed: ${messageOf(error)}`)
    }
  }

  return {
    ...provider,
    /** Lets Finder show what has just come into the active account's Drive. */
    refreshActive: () => provider.refresh(activeKey()),
    /** Opens the Drive in Finder; undefined where there is none. */
    reveal: provider.available() ? () => void reveal() : undefined,
    /** What a file that the system hands over is in the app. */
    async opened(path: string): Promise<OpenedFile> {
      if (!provider.available()) return { unsupported: true }
      // Looks among all accounts, not just the active one, so that the caller can tell the person
      // to switch.
      const file = resolveOpenedFile(await provider.identify(path), accounts())
      if (file) return { link: artifactLinkFor(file.fileId, file.account.baseUrl), account: file.account }
      // The log says what kind of file it was but leaves out its path.
      log(`open-file: ${isArtifactFilePath(path) ? 'an artifact' : 'a file'} outside every mount, or not a file`)
      return { outside: true }
    },
  }
}

/**
 * Empty without an account, as the bridge expects it.
 */
const domainOf = (key: string | undefined) => (key ? domainIdentifier(key) : '')
