import type { ApiClient } from '../api/client.ts'
import { sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { systemClock, type Clock } from '../clock.ts'

/** Addresses of stored files. The server signs them for a quarter of an hour; here they count for a little less. */
export type SignedLinks = {
  /** What can be used without waiting, or null. */
  cached(key: string): string | null
  /** `ask` is called when no address is known that still works. */
  resolve(key: string, ask: (client: ApiClient) => Promise<string>): Promise<string>
  /** For an address that didn't work. */
  forget(key: string, url: string): void
}

const LIFE_MS = 12 * 60_000
const MOST = 200

/** Keys name the account too, so that no account is served another's link. */
export function createSignedLinks(chat: ChatStore, clock: Clock = systemClock): SignedLinks {
  /** Oldest first. */
  const links = new Map<string, { url: string; at: number }>()
  const resolving = new Map<string, Promise<string>>()

  const cached = (key: string) => {
    const link = links.get(key)
    return link && clock.now() - link.at < LIFE_MS ? link.url : null
  }

  async function fetchLink(key: string, ask: (client: ApiClient) => Promise<string>): Promise<string> {
    const isCurrent = sameAccount(chat.getState)
    const url = await ask(chat.getState().client)
    if (!isCurrent()) throw new Error('Kontoen er endret')
    links.delete(key)
    makeRoom()
    links.set(key, { url, at: clock.now() })
    return url
  }

  function makeRoom(): void {
    if (links.size < MOST) return
    for (const [key, { at }] of links) if (clock.now() - at >= LIFE_MS) links.delete(key)
    for (const key of links.keys()) {
      if (links.size < MOST) return
      links.delete(key)
    }
  }

  return {
    cached,
    async resolve(key, ask) {
      const known = cached(key) ?? resolving.get(key)
      if (known) return known
      const resolution = fetchLink(key, ask).finally(() => {
        if (resolving.get(key) === resolution) resolving.delete(key)
      })
      resolving.set(key, resolution)
      return resolution
    },
    forget(key, url) {
      if (links.get(key)?.url === url) links.delete(key)
    },
  }
}
