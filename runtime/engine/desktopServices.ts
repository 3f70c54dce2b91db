import { spawn } from 'node:child_process'
import type { Engine } from './chromium.ts'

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
