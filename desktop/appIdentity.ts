import { absoluteFolder } from './policy.ts'
import type { PlatformApp } from './platform.ts'

/**
 * Gives every build the name "Zelto Chat" and settles the profile folder, which it answers when it set one.
 * A build packaged under another product name keeps the folder of that name, and with it an instance lock of its own.
 */
export function configureRuntimeIdentity(
  app: Pick<PlatformApp, 'isPackaged' | 'getPath' | 'setPath' | 'setName'>,
  profileOverride: string | null,
): string | null {
  if (profileOverride) absoluteFolder(profileOverride, 'User data directory must be absolute')
  // Must be read before the new name changes what the platform derives from it.
  const packagedProfile = app.isPackaged ? app.getPath('userData') : null
  app.setName('Zelto Chat')
  const profile = profileOverride || packagedProfile
  if (profile) app.setPath('userData', profile)
  return profile
}
