import type { DevToolsSession } from './devtools.ts'

/** The engine's names of what a page may ask for, under the names that the desktop process knows. */
const PERMISSIONS: readonly { permission: string; name: string; mediaType?: 'audio' | 'video' }[] = [
  { permission: 'notifications', name: 'notifications' },
  { permission: 'clipboard-sanitized-write', name: 'clipboard-write' },
  { permission: 'clipboard-read', name: 'clipboard-read' },
  { permission: 'media', name: 'camera', mediaType: 'video' },
  { permission: 'media', name: 'microphone', mediaType: 'audio' },
  { permission: 'geolocation', name: 'geolocation' },
  { permission: 'midi', name: 'midi' },
]

/** Settles beforehand what pages of `origin` may do, so that the engine never asks the person. */
export async function decidePermissions(
  session: DevToolsSession,
  place: { origin: string; browserContextId?: string },
  allows: (permission: string, details: { mediaType?: string }) => boolean,
): Promise<void> {
  const decided = PERMISSIONS.map(({ permission, name, mediaType }) => {
    const setting = allows(permission, { mediaType }) ? 'granted' : 'denied'
    return session.send('Browser.setPermission', { permission: { name }, setting, ...place })
  })
  await Promise.all(decided)
}
