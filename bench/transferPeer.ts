/** A server in a process of its own that sends a file or counts what it is sent, and the runtime's own network to it. */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { SecureStorage } from '../desktop/platform.ts'
import { net } from '../runtime/network/request.ts'
import { createSessions } from '../runtime/network/sessions.ts'
import { openCertificate } from '../workspace-server/certificate.ts'

const noStorage: SecureStorage = {
  isEncryptionAvailable: () => false,
  encryptString: () => Buffer.alloc(0),
  decryptString: () => '',
}

/** `size` is that of the file. */
export async function startTransferPeer(size: number) {
  const folder = mkdtempSync(join(tmpdir(), 'zelto-bench-'))
  const certificate = openCertificate(folder)
  const server = fork(join(import.meta.dirname, 'transferServer.mjs'))
  server.send({ ...certificate, size })
  const [port] = (await once(server, 'message')) as [number]
  const hosts = [{ suffix: '.zelto.localhost', port, certificate: certificate.cert }]
  return {
    port,
    certificate: certificate.cert,
    folder,
    session: createSessions({ dir: folder, secureStorage: noStorage, hosts }),
    net,
    stop() {
      server.kill()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}

/** How long the work took, and by how many bytes this process grew meanwhile. */
export async function timed<T>(work: () => Promise<T>) {
  const before = process.memoryUsage.rss()
  let peak = before
  const watch = setInterval(() => (peak = Math.max(peak, process.memoryUsage.rss())), 10)
  const began = performance.now()
  const result = await work()
  const seconds = (performance.now() - began) / 1000
  clearInterval(watch)
  return { result, seconds, growth: peak - before }
}

export async function countBytes(body: AsyncIterable<Uint8Array>): Promise<number> {
  let bytes = 0
  for await (const chunk of body) bytes += chunk.length
  return bytes
}
