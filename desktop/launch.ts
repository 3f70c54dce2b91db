/** What this launch was asked for: by its command line, and in development builds by its environment. */
import { accessSync, chmodSync, constants, mkdirSync } from 'node:fs'
import type { PlatformApp } from './platform.ts'
import { absoluteFolder, developmentOrigin } from './policy.ts'

export type Launch = {
  /** The folder of the page bundle. */
  pages: string
  /** The local server that serves the pages instead, in development runs. */
  devServer: string | null
  /** The folder of everything that this person's app remembers. */
  profile: string
  /** Whether that is the folder of an ordinary installation. */
  ownProfile: boolean
}

export function readLaunch(app: PlatformApp, builtPages: string, env: NodeJS.ProcessEnv): Launch {
  const { ZELTO_CHAT_DIST, ZELTO_CHAT_DEV_SERVER, ZELTO_CHAT_USER_DATA } = app.isPackaged ? {} : env
  const pages = ZELTO_CHAT_DIST
    ? absoluteFolder(ZELTO_CHAT_DIST, 'Renderer bundle directory must be absolute')
    : builtPages
  const devServer = ZELTO_CHAT_DEV_SERVER ? developmentOrigin(ZELTO_CHAT_DEV_SERVER) : null
  const override = app.commandLine.getSwitchValue('user-data-dir') || ZELTO_CHAT_USER_DATA || null
  configureRuntimeIdentity(app, override)
  return { pages, devServer, profile: app.getPath('userData'), ownProfile: override === null }
}

/**
 * Gives every build the name "Zelto Chat" and settles the profile folder.
 * A build packaged under another product name keeps the folder of that name, and with it an instance lock of its own.
 */
function configureRuntimeIdentity(app: PlatformApp, profileOverride: string | null): void {
  if (profileOverride) absoluteFolder(profileOverride, 'User data directory must be absolute')
  // Must be read before the new name changes what the platform derives from it.
  const packagedProfile = app.isPackaged ? app.getPath('userData') : null
  app.setName('Zelto Chat')
  const profile = profileOverride || packagedProfile
  if (profile) app.setPath('userData', profile)
}

/** Why the profile folder can't be used; null when it can. Nobody else on the machine may read it. */
export function profileProblem({ profile, ownProfile }: Pick<Launch, 'profile' | 'ownProfile'>): string | null {
  try {
    const isNew = mkdirSync(profile, { recursive: true, mode: PRIVATE }) !== undefined
    // A folder that the person has named may hold other things too.
    if (!isNew && ownProfile) closeToOthers(profile)
    accessSync(profile, constants.R_OK | constants.W_OK)
    return null
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    return (
      `Zelto Chat can't write its profile folder ${profile} (${code}). ` +
      'Make it writable, or name another with --user-data-dir=DIR.'
    )
  }
}

const PRIVATE = 0o700

function closeToOthers(folder: string): void {
  try {
    chmodSync(folder, PRIVATE)
  } catch {
    // Some network drives know no such rights, and the app works there all the same.
  }
}
