import { createHash, X509Certificate } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'

/**
 * Host names that answer on this machine. A workspace's addresses carry no port, since they are part of every
 * account's id, so whoever connects has to be told which loopback port stands behind them.
 */
export type LocalHosts = {
  /** All host names that end so are meant. */
  suffix: string
  /** Where they listen on 127.0.0.1, with TLS. */
  port: number
  /** The certificate authority that vouches for them (PEM). Nothing else trusts it. */
  certificate: string
}

/** Host names in none of the entries take the ordinary road. */
export type HostMap = readonly LocalHosts[]

export function findLocalHosts(hosts: HostMap, hostname: string): LocalHosts | undefined {
  return hosts.find(({ suffix }) => hostname.endsWith(suffix))
}

/** The hosts of the local workspace that runs on the data folder `workspace`; none without a folder. */
export function workspaceHosts(workspace: string | undefined): HostMap {
  if (!workspace) return []
  let port: unknown
  let certificate: string
  try {
    port = JSON.parse(readFileSync(join(workspace, 'server.json'), 'utf8')).port
    certificate = readFileSync(join(workspace, 'certificate.pem'), 'utf8')
  } catch (error) {
    throw new Error(`No workspace runs on ${workspace}. Start one: npm run workspace -- --data ${workspace}`, {
      cause: error,
    })
  }
  if (typeof port !== 'number') throw new Error(`${join(workspace, 'server.json')} names no port`)
  return [{ suffix: '.zelto.localhost', port, certificate }]
}

/** The hash under which a browser engine can be told to accept exactly this certificate's key. */
export function keyHash(certificate: string): string {
  const key = new X509Certificate(certificate).publicKey.export({ type: 'spki', format: 'der' })
  return createHash('sha256').update(key).digest('base64')
}
