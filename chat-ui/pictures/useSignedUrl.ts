import { useCallback, useEffect, useState } from 'react'

/** Where an address comes from that soon stops working. Pass the same one for as long as the same file is shown. */
export type UrlSource = {
  /** What can be used without waiting, or null. */
  cached(): string | null
  resolve(): Promise<string>
  /** For an address that didn't work. */
  forget(url: string): void
}

/** A second failure this soon isn't the address running out. */
const RELOAD_MS = 60_000

/**
 * An address under which a stored file can be drawn or played, asked for once `wanted`. Addresses run out while a row
 * stays on the screen, so call `reload` when one doesn't work; it says `failed` when a new one doesn't either.
 */
export function useSignedUrl(source: UrlSource, wanted = true) {
  const [state, setState] = useState(() => ({ url: source.cached(), failed: false, reloadedAt: 0 }))
  const { url, failed } = state

  useEffect(() => {
    if (!wanted || url || failed) return
    let isCurrent = true
    source.resolve().then(
      found => isCurrent && setState(last => ({ ...last, url: found })),
      () => isCurrent && setState(last => ({ ...last, failed: true })),
    )
    return () => {
      isCurrent = false
    }
  }, [source, wanted, url, failed])

  const reload = useCallback(() => {
    setState(last => {
      if (!last.url) return last
      source.forget(last.url)
      const now = Date.now()
      return { url: null, failed: now - last.reloadedAt < RELOAD_MS, reloadedAt: now }
    })
  }, [source])

  return { url, failed, reload }
}
