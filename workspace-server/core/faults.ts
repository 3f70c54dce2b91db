/** A way for the workspace to misbehave on the requests that it describes. */
export type Fault = {
  /** Part of the request's path, for example `/messages`. */
  path: string
  /** Part of its query, for example `company=fjordfrakt`. */
  query?: string
  /** Only requests with this method; any without it. */
  method?: string
  /** Milliseconds to wait before the request is taken up. */
  delay?: number
  /**
   * The work is done and stored, and then the connection is cut without an answer.
   * Streams that are already open on the path are cut at once.
   */
  cut?: boolean
  /** Answer this status and do nothing. */
  status?: number
  /** The body that goes with `status`. */
  body?: unknown
  /** Headers that go with `status`, for example `Retry-After`. */
  headers?: Record<string, string>
  /** How many requests it meets before it ends; without it every one. */
  times?: number
}

/** A false identity key: in what the key directory lists, in the bundles it hands out, or in both. */
export type KeySwap = { email: string; deviceId?: string; where?: 'directory' | 'bundles' }

export type Faults = {
  add(fault: Fault): void
  swapKey(swap: KeySwap): void
  /** The key log's first entry says something else from now on, under a new root. */
  rewriteLog(): void
  /** Ends every fault; keys and log are then the true ones again. */
  clear(): void

  /** The fault that meets this request, counted as used. */
  take(request: Request): Fault | null
  /** Notes an open stream, so that it can be cut; answers how to forget it. */
  watch(request: Request, cut: () => void): () => void
  swaps: readonly KeySwap[]
  logRewritten: boolean
}

/** What a cut connection looks like to whoever carries the answer. */
export class ConnectionCut extends Error {
  override name = 'ConnectionCut'
}

export function createFaults(): Faults {
  let active: { fault: Fault; left: number }[] = []
  const streams = new Set<{ request: Request; cut: () => void }>()
  let swaps: KeySwap[] = []
  let logRewritten = false

  const spend = (entry: { fault: Fault; left: number }) => {
    entry.left -= 1
    if (entry.left <= 0) active = active.filter(other => other !== entry)
  }
  return {
    add(fault) {
      const entry = { fault, left: fault.times ?? Infinity }
      active.push(entry)
      if (!fault.cut) return
      for (const stream of streams) {
        if (entry.left <= 0 || !meets(fault, stream.request)) continue
        spend(entry)
        stream.cut()
      }
    },
    swapKey: swap => void swaps.push(swap),
    rewriteLog: () => void (logRewritten = true),
    clear() {
      active = []
      swaps = []
      logRewritten = false
    },
    take(request) {
      const hit = active.find(({ fault }) => meets(fault, request))
      if (!hit) return null
      spend(hit)
      return hit.fault
    },
    watch(request, cut) {
      const stream = { request, cut }
      streams.add(stream)
      return () => void streams.delete(stream)
    },
    get swaps() {
      return swaps
    },
    get logRewritten() {
      return logRewritten
    },
  }
}

function meets({ path, query = '', method }: Fault, request: Request): boolean {
  const { pathname, search } = new URL(request.url)
  return pathname.includes(path) && search.includes(query) && (!method || method === request.method)
}
