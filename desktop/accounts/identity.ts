import type { PlatformSession } from '../platform.ts'

/** Whom the server takes the owner of these cookies for: the address in lower case, empty for nobody. */
export async function readIdentity(jar: PlatformSession, baseUrl: string, signal: AbortSignal) {
  const answer = await jar.fetch(`${baseUrl}/api/auth/session`, { credentials: 'include', cache: 'no-store', signal })
  const identity = answer.ok
    ? ((await answer.json()) as { actorType?: unknown; user?: { email?: unknown } } | null)
    : null
  return { email: String(identity?.user?.email ?? '').toLowerCase(), isGuest: identity?.actorType !== 'staff_user' }
}
