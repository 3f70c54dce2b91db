/**
 * The engine refuses schemes that it doesn't know, so `zelto://app/x` is `https://app.zelto.internal/x` inside it.
 * These functions map the one to the other; all other addresses pass unchanged.
 */
export interface Addresses {
  /** Schemes declared so far. */
  readonly schemes: readonly string[]
  /** `isOpen`: what it serves is for whoever knows an address. No page calls it. */
  declare(scheme: string, options?: { isOpen?: boolean }): void
  isOpen(scheme: string): boolean
  /** Every address of our schemes in `text`, as the engine knows it. */
  toEngine(text: string): string
  /** Every address of ours that the engine named in `text`, under its own scheme. */
  fromEngine(text: string): string
  /** A content policy, whose sources may also name a whole scheme. */
  policyToEngine(policy: string): string
}

export function createAddresses(): Addresses {
  const schemes: string[] = []
  const open = new Set<string>()
  const anyScheme = () => `(${schemes.join('|')})`
  const toEngine = (text: string) =>
    schemes.length ? text.replace(new RegExp(`\\b${anyScheme()}://([\\w.-]+)`, 'gi'), 'https://$2.$1.internal') : text

  return {
    schemes,
    declare(scheme, { isOpen = false } = {}) {
      schemes.push(scheme)
      if (isOpen) open.add(scheme)
    },
    isOpen: scheme => open.has(scheme),
    toEngine,
    fromEngine: text =>
      schemes.length
        ? text.replace(new RegExp(`\\bhttps://([\\w.-]+)\\.${anyScheme()}\\.internal(?![\\w.-])`, 'gi'), '$2://$1')
        : text,
    policyToEngine: policy =>
      schemes.length
        ? toEngine(policy).replace(new RegExp(`(?<=\\s)${anyScheme()}:(?=[\\s;]|$)`, 'gi'), 'https://*.$1.internal')
        : policy,
  }
}
