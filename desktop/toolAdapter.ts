/**
 * The program as an outside agent starts it: tools on standard input and output, without window, log or instance lock,
 * on a profile of its own that goes when it ends.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { runAdapter } from './absent.ts'
import type { PlatformApp } from './platform.ts'

export async function runToolAdapter(app: PlatformApp): Promise<void> {
  const profile = mkdtempSync(join(tmpdir(), 'zelto-artifact-mcp-'))
  app.setPath('userData', profile)
  app.disableHardwareAcceleration()
  const forgetProfile = () => rmSync(profile, { recursive: true, force: true })
  app.on('quit', forgetProfile)
  process.once('exit', forgetProfile)
  try {
    await runAdapter()
    app.exit(0)
  } catch {
    // Nothing of the cause: it could name the connection file.
    process.stderr.write('Zelto artifact bridge could not start. Reconnect from Zelto.\n')
    app.exit(1)
  }
}
