import { createHash } from 'node:crypto'
import { openSync, realpathSync, rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'

export type InstanceLock = {
  isHeld: boolean
  /** Settles when the running instance has this launch's command line; at once when this is the running one. */
  handedOver: Promise<void>
}

/**
 * Makes this process the only one on the profile `folder`. When another one is, it gets `argv` instead, through
 * `onLaunch`.
 */
export function lockProfile(folder: string, argv: string[], onLaunch: (argv: string[]) => void): InstanceLock {
  // A socket name without a file is taken by one process at a time, and free again however that one ends.
  const name = createHash('sha256').update(realpathSync(folder)).digest('hex')
  const lock = createServer().on('error', () => {})
  lock.listen(`\0instance-${name}`).unref()

  // Anybody on the machine can reach such a name, so command lines, which may hold a sign-in, go through a socket in
  // the profile folder. The detour keeps its path short enough however deep that folder lies.
  const socket = `/proc/self/fd/${openSync(folder, 'r')}/launches`
  if (!lock.listening) return { isHeld: false, handedOver: handOver(socket, argv) }

  rmSync(socket, { force: true })
  createServer(async connection => {
    connection.on('error', () => connection.destroy())
    let text = ''
    for await (const part of connection.setEncoding('utf8')) text += part
    onLaunch(JSON.parse(text))
  })
    .listen(socket)
    .unref()
  return { isHeld: true, handedOver: Promise.resolve() }
}

/** An app that has much to do answers later than at once. */
const HAND_OVER_MS = 5000

function handOver(socket: string, argv: string[]): Promise<void> {
  return new Promise(resolve => {
    const connection = connect(socket).end(JSON.stringify(argv))
    connection.setTimeout(HAND_OVER_MS, () => connection.destroy(new Error('it does not answer. End it, then start again.')))
    connection.on('error', error => console.error(`The running app can't be reached: ${error.message}`))
    connection.on('close', () => resolve()).resume()
  })
}
