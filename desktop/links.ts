/** Links that arrive from outside, and links that leave the app. */
import { LINK_SCHEME } from '../common/settings.ts'
import type { Platform } from './platform.ts'
import { isExternalUrl } from './policy.ts'

/** The link that a launch carries in its command line, on Windows and Linux. A web address there is none. */
export function linkFromArgv(argv: readonly string[]): string | null {
  return argv.find(argument => argument.toLowerCase().startsWith(`${LINK_SCHEME}://`)) ?? null
}

/** Hands an address to the system; anything but a web, mail or telephone address opens nothing. */
export function openExternal(shell: Platform['shell'], url: string): void {
  if (isExternalUrl(url)) shell.openExternal(url).catch(() => {})
}
