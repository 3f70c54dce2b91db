import type { PlatformNet } from '../../desktop/platform.ts'
import type { HostMap } from './hosts.ts'

export function createNet(_hosts: HostMap): PlatformNet {
  throw new Error('Not built yet: low-level requests')
}
