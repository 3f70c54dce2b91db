/** `node build/workspace.js --data DIR --port N`: the workspace as a server of its own. */
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo, Server } from 'node:net'
import { join, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { getRequestListener } from '@hono/node-server'
import { openCertificate } from './certificate.ts'
import { createControl } from './control.ts'
import { ConnectionCut } from './core/faults.ts'
import { serveGuestPage } from './guestPage/serve.ts'
import { serveMedia } from './media/mediaServer.ts'
import { createWorkspace, type TextMessage, type Workspace } from './workspace.ts'

try {
  const { values } = parseArgs({
    options: { data: { type: 'string', default: '.local/workspace' }, port: { type: 'string' } },
  })
  await start(resolve(values.data), readPort(values.port))
} catch (error) {
  console.error(`The workspace could not start: ${explain(error)}`)
  process.exit(1)
}

/**
 * The order matters: look for a running workspace before opening the data, listen before writing
 * down the ports.
 */
async function start(data: string, wantedPort: number | null) {
  const serverFile = join(data, 'server.json')
  if (await isRunning(serverFile)) throw new Error(`another one already runs on ${data}.`)
  const workspace = openWorkspace(data)
  const { cert, key } = openCertificate(data)

  const answer = getRequestListener(async (request, { incoming }) => {
    try {
      // Null from the guest page means that the address isn't one of its own, and the workspace
      // answers instead.
      return serveGuestPage(request, workspace.core.sessions) ?? (await workspace.fetch(request))
    } catch (error) {
      if (!(error instanceof ConnectionCut)) throw error
      // The client is to see a broken connection and no status. The empty response only gives the
      // listener something to return; the socket is gone by then.
      incoming.socket.destroy()
      return new Response(null)
    }
  })
  const timeouts = {
    // Longer than clients keep an idle connection: one that closes under a request loses that request.
    keepAliveTimeout: 65_000,
    // A large file takes its time on a slow line.
    requestTimeout: 24 * 3_600_000,
  }
  const server = createSecureServer({ cert, key, ...timeouts }, answer)
  serveMedia(server, workspace.core.media)
  const control = createServer(getRequestListener(createControl(workspace).fetch))
  // A port that was asked for must be free, or the start fails. Only the remembered one may give
  // way to another.
  const port = await (wantedPort === null ? listenAsBefore(server, data) : listen(server, wantedPort))
  // Unlike `server.json`, this file stays after a stop, for `listenAsBefore` to read next time.
  writeFileSync(join(data, 'port'), String(port))
  // Written once both servers listen, so whoever finds the file can reach both ports. The control
  // server takes any free port.
  writeFileSync(serverFile, JSON.stringify({ port, control: await listen(control, 0) }))

  const stop = () => {
    rmSync(serverFile, { force: true })
    workspace.close()
    // Open connections would otherwise keep the process running after the workspace is closed.
    process.exit(0)
  }
  process.once('SIGTERM', stop)
  process.once('SIGINT', stop)
  console.log(`The workspace listens on port ${port}. Who can sign in stands in ${join(data, 'people.json')}`)
}

function openWorkspace(data: string): Workspace {
  // No text message is sent; it is printed on the console, where a sign-in code can be read.
  const onSms = ({ phone, text }: TextMessage) => console.log(`SMS to ${phone}: ${text}`)
  try {
    return createWorkspace({ data, seed: 'full', onSms })
  } catch (error) {
    const { code = '', message } = error as NodeJS.ErrnoException
    // Only a damaged database gets the advice to delete the folder. Everything else is thrown on
    // as it is.
    if (!['SQLITE_CORRUPT', 'SQLITE_NOTADB'].includes(code)) throw error
    throw new Error(`${join(data, 'workspace.db')} is damaged (${message}). Delete ${data} to begin anew.`)
  }
}

/**
 * Asks the control port that `server.json` names. A missing or unreadable file, a refused
 * connection and two seconds of silence all count as not running.
 */
async function isRunning(serverFile: string): Promise<boolean> {
  try {
    const { control } = JSON.parse(readFileSync(serverFile, 'utf8')) as { control: number }
    return (await fetch(`http://127.0.0.1:${control}/`, { signal: AbortSignal.timeout(2000) })).ok
  } catch {
    // No file, or one that a killed workspace left behind; whatever has its port by now may say nothing.
    return false
  }
}

/** Takes the port of the last run while it is free, so that apps left open find the workspace again. */
async function listenAsBefore(server: Server, data: string): Promise<number> {
  const portFile = join(data, 'port')
  // With 0 the system picks a free port, as on the first start.
  const last = existsSync(portFile) ? Number(readFileSync(portFile, 'utf8')) : 0
  return listen(server, last).catch(() => listen(server, 0))
}

/**
 * Null means that no port was given, which is not the same as 0: null tries the last port first,
 * while 0 asks for any free one.
 */
function readPort(text: string | undefined): number | null {
  if (text === undefined) return null
  // The pattern lets through digits only, so '', '-1' and '80.5' are refused; 65535 passes and
  // 65536 doesn't.
  if (!/^\d+$/.test(text) || Number(text) > 65_535) throw new Error('--port takes a number from 0 to 65535.')
  return Number(text)
}

function listen(server: Server, port: number): Promise<number> {
  // Answers with the port that was really taken, which differs from `port` when that is 0. A taken
  // port arrives as an 'error' event and not as an exception, hence the promise.
  return new Promise((done, fail) => {
    server.once('error', fail)
    server.listen(port, '127.0.0.1', () => done((server.address() as AddressInfo).port))
  })
}

/**
 * Turns the failures that another port or folder would solve into advice; others show their own
 * message.
 */
function explain(error: unknown): string {
  const { code, message } = error as NodeJS.ErrnoException
  if (code === 'EADDRINUSE') return 'the port is taken. Choose another with --port, or none for a free one.'
  if (code === 'EACCES' || code === 'EPERM' || code === 'EROFS') return `${message}. Choose another folder with --data.`
  return message
}
