/** The artifact tools for agents outside, on the account that is active. */
import { dirname, join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { connectKiro } from '../artifacts/agentSetup.ts'
import { ADAPTER_SWITCH, CONNECTION_NAME, MAY_HAVE_ARRIVED } from '../artifacts/connection.ts'
import { createArtifactService, type ArtifactService, type ToolThread } from '../artifacts/service.ts'
import { accountId } from '../common/account.ts'
import type { Accounts } from './accounts/accounts.ts'
import { activeAccount } from './accounts/state.ts'
import type { Log } from './diagnostics/diagnostics.ts'
import { messageOf } from './errors.ts'
import type { Platform } from './platform.ts'
import { createFetchUpstream } from './proxy/upstream.ts'
import { replaceFile } from './replaceFile.ts'
import type { MainWindow } from './window/mainWindow.ts'

const LONGEST_CALL = 60_000

export type ArtifactTools = ReturnType<typeof createArtifactTools>

export function createArtifactTools({ platform, accounts, chat, profile, program, startThread, log }: {
  platform: Pick<Platform, 'app' | 'net' | 'os'>
  accounts: () => Pick<Accounts, 'jars' | 'state'>
  chat: () => Pick<MainWindow, 'send'>
  profile: string
  /** The built script that this program runs; a packaged app needs none. */
  program: string
  startThread: () => ToolThread
  log: Log
}) {
  const { app, os } = platform
  /** Electron hears nothing on its standard input on Windows, unless it runs as Node. */
  const asNode = os === 'win32'
  let service: ArtifactService | null = null
  /** Tells an account from the same one after another was active. */
  let generation = 0

  /** The script that an agent names to the program. A packaged app finds its own. */
  function entry(): string[] {
    if (asNode) return [join(dirname(program), 'agentTools.js')]
    return app.isPackaged ? [] : [program]
  }

  const active = () => activeAccount(accounts().state.session)
  function signedIn() {
    return active() ?? refuse()
  }

  async function request(path: string, { method, headers, body }: { method: string; headers: Headers; body?: ArrayBuffer }) {
    const account = signedIn()
    headers.set('origin', account.baseUrl)
    const fetchUpstream = createFetchUpstream(platform.net)
    try {
      return await fetchUpstream(accounts().jars.account(account), `${account.baseUrl}${path}`, {
        method,
        headers,
        body,
        signal: AbortSignal.timeout(LONGEST_CALL),
      })
    } catch (error) {
      log('warning', `artifact tools: ${method} failed: ${messageOf(error)}`)
      throw new Error(`Zelto svarte ikke. ${MAY_HAVE_ARRIVED}`, { cause: error })
    }
  }

  return {
    async install(): Promise<void> {
      service = await createArtifactService({
        startThread,
        request,
        context() {
          const account = active()
          return { key: account ? accountId(account) : undefined, company: account?.company, generation }
        },
        authorize: () => void signedIn(),
        notify: news => chat().send('zelto:artifact:event', news),
        command: process.execPath,
        adapter: [...entry(), ADAPTER_SWITCH],
      })
    },

    /** Answers the agent's name, as the person finds it in Kiro. */
    async connectKiro(): Promise<{ name: string }> {
      signedIn()
      const running = service
      if (!running) throw new Error('AI-tilkoblingen kom ikke i gang. Start Zelto Chat på nytt.')
      const { DISPLAY } = process.env
      return connectKiro({
        home: app.getPath('home'),
        userData: profile,
        name: CONNECTION_NAME,
        server: () => running.grant('external'),
        environment: {
          ...(asNode && { ELECTRON_RUN_AS_NODE: '1' }),
          // Electron wants a display there even when it opens no window, and agents hand on none.
          ...(os === 'linux' && process.versions['electron'] && DISPLAY && { DISPLAY }),
        },
        writeFile: replaceFile,
      })
    },

    /** The account or its company is another one: whatever agents began ends here. */
    reset(): void {
      generation += 1
      service?.revoke()
    },

    close(): void {
      generation += 1
      service?.close()
      service = null
    },
  }
}

/** The built thread, which lies beside the program. */
export const startToolThread = (file: string) => (): ToolThread => new Worker(file)

function refuse(): never {
  throw new Error('Logg inn i Zelto Chat først.')
}
