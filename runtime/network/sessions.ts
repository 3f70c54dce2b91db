import type { PlatformSession, PlatformSessions, SecureStorage } from '../../desktop/platform.ts'
import type { HostMap } from './hosts.ts'

export type PermissionRequestHandler = Parameters<PlatformSession['setPermissionRequestHandler']>[0]
export type PermissionCheckHandler = Parameters<PlatformSession['setPermissionCheckHandler']>[0]

/** A session with what the engine needs to know of it. */
export interface NetworkSession extends PlatformSession {
  /** What the desktop process decides when a page asks for a permission. */
  readonly permissions: { readonly request: PermissionRequestHandler; readonly check: PermissionCheckHandler }
}

export interface NetworkSessions extends PlatformSessions {
  readonly defaultSession: NetworkSession
  fromPartition(partition: string): NetworkSession
}

export type SessionsOptions = {
  /** The session data folder (`app.getPath('sessionData')`). */
  dir: string
  secureStorage: SecureStorage
  hosts: HostMap
}

export function createSessions(options: SessionsOptions): NetworkSessions {
  throw new Error(`Not built yet: sessions in ${options.dir}`)
}
