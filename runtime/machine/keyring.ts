import type { ChildProcess } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { AsyncEntry } from '@napi-rs/keyring'
import { endCompanion, hasEnded, readyLine, startCompanion } from './companions.ts'

export type Keyring = {
  read(name: string): Promise<string | null>
  write(name: string, secret: string): Promise<void>
}

/** How long a keyring that doesn't answer may hold up the start of the app, in milliseconds. */
const TIME_LIMIT = 10_000

/**
 * Does `work` with the keyring that lives in `folder`, made at the first call. Its daemon and its session bus are ours
 * alone and end afterwards: two daemons on one folder lose secrets, and the person's own are left in peace. When the
 * daemon crashes, `work` is done once more from its beginning.
 */
export async function withKeyring<T>(folder: string, work: (keyring: Keyring) => Promise<T>): Promise<T> {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const sockets = socketFolder()
  const address = `unix:path=${join(sockets, 'bus')}`
  const settings = join(sockets, 'bus.conf')
  writeFileSync(settings, busSettings(address))
  // No display among these: with one, a daemon in doubt asks the person for a password and waits for ever.
  const env = {
    PATH: process.env.PATH,
    HOME: process.env.HOME,
    XDG_DATA_HOME: folder,
    XDG_RUNTIME_DIR: sockets,
    DBUS_SESSION_BUS_ADDRESS: address,
  }

  const bus = startCompanion('dbus-daemon', [`--config-file=${settings}`, '--nofork', '--print-address=3'], {
    env,
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  let daemon: ChildProcess | undefined
  const personsBus = process.env.DBUS_SESSION_BUS_ADDRESS
  try {
    await readyLine(bus, 'dbus-daemon')
    const attempt = async () => {
      daemon = startCompanion('gnome-keyring-daemon', ['--foreground', '--unlock', '--components=secrets'], {
        env,
        stdio: ['pipe', 'ignore', 'ignore'],
      })
      // One that doesn't start leaves the password unread; who waits for its answer is told.
      daemon.stdin?.on('error', () => {}).end(password(folder))
      await answering(daemon)
      return work(keyring)
    }
    process.env.DBUS_SESSION_BUS_ADDRESS = address
    const result = attempt().catch(async (error: unknown) => {
      // The bus may tell of a daemon's end before the system does.
      if (daemon) await endCompanion(daemon)
      if (daemon && hasCrashed(daemon)) return attempt()
      throw error
    })
    return await Promise.race([result, lateness()])
  } finally {
    if (personsBus === undefined) delete process.env.DBUS_SESSION_BUS_ADDRESS
    else process.env.DBUS_SESSION_BUS_ADDRESS = personsBus
    if (daemon) await endCompanion(daemon)
    await endCompanion(bus)
  }
}

const keyring: Keyring = {
  read: async name => (await entry(name).getPassword()) ?? null,
  write: (name, secret) => entry(name).setPassword(secret),
}

function entry(name: string): AsyncEntry {
  // Left to itself, the library falls back to a store that forgets everything when the machine restarts.
  return new AsyncEntry('Zelto Chat', name, { linux: { store: 'secret-service' } })
}

/** Waits until the daemon is on the bus. It joins only when its keyring is open, and no sooner can it be asked. */
async function answering(daemon: ChildProcess) {
  while (!hasEnded(daemon)) {
    const isThere = await keyring.read('ready').then(() => true, () => false)
    if (isThere) return
    await delay(10)
  }
  throw new Error('gnome-keyring-daemon is not installed, or does not start')
}

/** Now and then one does, on its way to the bus or when one who asked it leaves just as the next comes. */
const hasCrashed = ({ signalCode }: ChildProcess) => signalCode !== null && signalCode !== 'SIGTERM'

async function lateness(): Promise<never> {
  await delay(TIME_LIMIT, undefined, { ref: false })
  throw new Error('the keyring does not answer')
}

/** The password is as safe as the profile's other files; it keeps the keyring from asking for one. */
function password(folder: string): string {
  const file = join(folder, 'password')
  try {
    writeFileSync(file, randomBytes(32).toString('hex'), { mode: 0o600, flag: 'wx' })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  }
  return readFileSync(file, 'utf8')
}

let sockets: string | undefined

/**
 * One folder for the whole process, since the library remembers the first bus that it met; outside the profile, whose
 * path may be longer than a socket's may be.
 */
function socketFolder(): string {
  if (!sockets) {
    const folder = mkdtempSync(join(tmpdir(), 'zelto-keyring-'))
    process.once('exit', () => rmSync(folder, { recursive: true, force: true }))
    sockets = folder
  }
  return sockets
}

/** The usual session bus, without its habit of starting programs: it would start a second, locked keyring. */
function busSettings(address: string): string {
  return `<!DOCTYPE busconfig PUBLIC "-//freedesktop//DTD D-Bus Bus Configuration 1.0//EN"
 "http://www.freedesktop.org/standards/dbus/1.0/busconfig.dtd">
<busconfig>
  <type>session</type>
  <listen>${address}</listen>
  <policy context="default">
    <allow send_destination="*" eavesdrop="true"/>
    <allow eavesdrop="true"/>
    <allow own="*"/>
  </policy>
</busconfig>
`
}
