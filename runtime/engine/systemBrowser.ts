import { spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { connectDevTools, type DevToolsSession } from './devtools.ts'
import { prepareProfile } from './profile.ts'

/**
 * Stands in for the person's browser where that can't go: to a workspace on this machine, whose names and certificate
 * only the app knows. A link of `scheme` that is clicked there reaches `openLink`, as the system would bring it.
 */
export interface SystemBrowser {
  open(url: string): Promise<void>
  close(): Promise<void>
}

export function createSystemBrowser(world: {
  executable: string
  /** Its own profile folder. */
  profile: string
  flags: string[]
  scheme: string
  openLink: (url: string) => void
}): SystemBrowser {
  const { executable, profile, flags, scheme, openLink } = world
  let running: { browser: DevToolsSession; exited: Promise<void> } | null = null

  function start() {
    // The engine would ask the person which program a link of ours is for.
    prepareProfile(profile, { protocol_handler: { excluded_schemes: { [scheme]: true } } })
    const program = spawn(
      executable,
      [
        ...flags,
        `--user-data-dir=${profile}`,
        `--disk-cache-dir=${profile}`,
        '--remote-debugging-pipe',
        '--no-startup-window',
        '--keep-alive-for-test',
      ],
      { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] },
    )
    const exited = new Promise<void>(resolve => {
      program.once('exit', () => resolve())
      program.once('error', () => resolve())
    })
    void exited.then(() => (running = null))
    const browser = connectDevTools(program.stdio[3] as Writable, program.stdio[4] as Readable)
    browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      if (targetInfo.type === 'page') void watch(browser.session(sessionId))
    })
    return { browser, exited }
  }

  async function watch(session: DevToolsSession): Promise<void> {
    session.on('Page.frameRequestedNavigation', ({ url }: { url: string }) => {
      if (url.toLowerCase().startsWith(`${scheme}:`)) openLink(url)
    })
    try {
      await session.send('Page.enable')
      await session.send('Runtime.runIfWaitingForDebugger')
    } catch {
      // The person closed it at once.
    }
  }

  return {
    async open(url) {
      running ??= start()
      const { browser } = running
      await browser.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true })
      await browser.send('Target.createTarget', { url })
    },
    async close() {
      if (!running) return
      const { browser, exited } = running
      void browser.send('Browser.close').catch(() => {})
      await exited
    },
  }
}
