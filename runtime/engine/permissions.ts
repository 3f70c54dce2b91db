import type { DevToolsSession } from './devtools.ts'

/** The engine's names of what a page may ask for, under the names that the desktop process knows. */
const PERMISSIONS: Record<string, string[]> = {
  notifications: ['notifications'],
  'clipboard-sanitized-write': ['clipboard-write'],
  'clipboard-read': ['clipboard-read'],
  media: ['camera', 'microphone'],
  geolocation: ['geolocation'],
  midi: ['midi'],
}

/** Settles beforehand what pages of `origin` may do, so that the engine never asks the person. */
export async function decidePermissions(
  session: DevToolsSession,
  origin: string,
  allows: (permission: string) => boolean,
): Promise<void> {
  const decided = Object.entries(PERMISSIONS).map(([permission, names]) => {
    const setting = allows(permission) ? 'granted' : 'denied'
    return names.map(name => session.send('Browser.setPermission', { permission: { name }, setting, origin }))
  })
  await Promise.all(decided.flat())
}
