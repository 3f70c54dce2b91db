import { existsSync } from 'node:fs'
import { join } from 'node:path'

/** The address of the session bus; null on a machine without a desktop. */
export function busAddress(environment: NodeJS.ProcessEnv): string | null {
  const { DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: folder } = environment
  if (address) return address
  const usual = folder && join(folder, 'bus')
  return usual && existsSync(usual) ? `unix:path=${usual}` : null
}
