import { setTimeout as delay } from 'node:timers/promises'
import type { DevToolsSession } from './devtools.ts'

/** Lets a window that a page has just opened tell where it leads, and fetch nothing. Whoever calls closes it then. */
export async function findDestination(session: DevToolsSession, found: (url: string) => void): Promise<void> {
  const navigates = new Promise<void>(resolve => {
    session.on('Page.frameStartedNavigating', ({ url }: { url: string }) => {
      found(url)
      resolve()
    })
  })
  await Promise.all([session.send('Page.enable'), session.send('Fetch.enable')])
  await session.send('Runtime.runIfWaitingForDebugger')
  // One that stays empty leads nowhere.
  await Promise.race([navigates, session.ended, delay(1000)])
}
