import { ENVIRONMENTS } from '../../common/settings.ts'
import type { Platform } from '../platform.ts'

/**
 * Opens the share menu of macOS for one address of a workspace. It hands on whatever it is given, so nothing else is
 * taken. Answers whether it opened.
 */
export function shareLink({ os, ShareMenu }: Pick<Platform, 'os' | 'ShareMenu'>, url: unknown): boolean {
  if (os !== 'darwin' || typeof url !== 'string' || !URL.canParse(url)) return false
  const { origin, href, username, password } = new URL(url)
  if (!Object.values(ENVIRONMENTS).includes(origin) || username || password) return false
  new ShareMenu({ urls: [href] }).popup()
  return true
}
