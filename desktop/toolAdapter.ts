/**
 * The program as an agent outside starts it: tools on standard input and output, without window, log or instance lock.
 * Nothing of the app is loaded for that.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ADAPTER_SWITCH } from '../artifacts/connection.ts'

export const startsToolAdapter = (argv: readonly string[]) => argv.includes(ADAPTER_SWITCH)

export async function runToolAdapter(exit: (code: number) => void): Promise<void> {
  try {
    const { runAdapter } = await import('../artifacts/adapter.ts')
    await runAdapter()
    exit(0)
  } catch {
    // Nothing of the cause: it could name the connection file.
    process.stderr.write('Zelto artifact bridge could not start. Reconnect from Zelto.\n')
    exit(1)
  }
}

/** For a platform that writes a profile whatever the program does: one of its own, which goes when it ends. */
export function takePassingProfile(app: { setPath(name: 'userData', path: string): void }): void {
  const profile = mkdtempSync(join(tmpdir(), 'zelto-artifact-mcp-'))
  app.setPath('userData', profile)
  process.once('exit', () => rmSync(profile, { recursive: true, force: true }))
}
