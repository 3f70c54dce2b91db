import { spawn } from 'node:child_process'
import { setTimeout as delay } from 'node:timers/promises'
import { connectSessionBus, type SessionBus } from '../machine/sessionBus.ts'
import { findTrayHost, type CreateTray } from '../machine/trayHost.ts'
import type { Engine } from './chromium.ts'
import { findNotificationService, type Presenter } from './notifications.ts'

/** What the person's desktop offers; null for each thing that it doesn't. */
export type Desktop = { bus: SessionBus | null; notifications: Presenter | null; createTray: CreateTray | null }

/** Looks what is on the session bus at `address`. A desktop that doesn't answer must not keep the app from starting. */
export async function findDesktop(address: string | null): Promise<Desktop> {
  const none: Desktop = { bus: null, notifications: null, createTray: null }
  if (!address) return none
  const look = async (): Promise<Desktop> => {
    const bus = await connectSessionBus(address)
    if (!bus) return none
    const [notifications, createTray] = await Promise.all([findNotificationService(bus), findTrayHost(bus)])
    return { bus, notifications, createTray }
  }
  try {
    return await Promise.race([look(), delay(2000, none, { ref: false })])
  } catch (error) {
    console.error(`The desktop's own services can't be used: ${(error as Error).message}`)
    return none
  }
}

/** Hands an address or a file to the program that the person's desktop has for it. */
export function openWithDesktop(target: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const opener = spawn('xdg-open', [target], { detached: true, stdio: 'ignore' })
    opener.once('error', () => reject(new Error('Nothing here opens addresses and files. Install xdg-utils.')))
    opener.once('spawn', () => {
      console.log(`Handed to the desktop: ${target.replace(/[?#].*/s, '')}`)
      opener.unref()
      resolve()
    })
  })
}

/** Tells the person of an error in a window of its own; without an engine, only in the terminal. */
export function showErrorBox(engine: Engine | undefined, title: string, text: string): void {
  console.error(`${title}: ${text}`)
  const page = `<title>${escape(title)}</title><meta name="color-scheme" content="light dark">
    <body style="font: 15px system-ui; padding: 1em; white-space: pre-wrap">${escape(text)}`
  engine
    ?.openPage()
    .then(({ session }) => session.send('Page.navigate', { url: `data:text/html,${encodeURIComponent(page)}` }))
    .catch(error => console.error(`The error could not be shown: ${error.message}`))
}

function escape(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
}
