/** A way for the workspace to misbehave on the paths that hold `path`. */
export type Fault = {
  /** Part of the request's path, for example `/messages`. */
  path: string
  /** Only requests with this method; any without it. */
  method?: string
  /** Milliseconds to wait before the request is taken up. */
  delay?: number
  /** The work is done and stored, and then the connection is cut without an answer. */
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

export type Faults = {
  add(fault: Fault): void
  clear(): void
  /** The fault that meets this request, counted as used. */
  take(method: string, path: string): Fault | null
}

/** What a cut connection looks like to whoever carries the answer. */
export class ConnectionCut extends Error {
  override name = 'ConnectionCut'
}

export function createFaults(): Faults {
  let active: { fault: Fault; left: number }[] = []
  return {
    add(fault) {
      active.push({ fault, left: fault.times ?? Infinity })
    },
    clear() {
      active = []
    },
    take(method, path) {
      const hit = active.find(({ fault }) => path.includes(fault.path) && (!fault.method || fault.method === method))
      if (!hit) return null
      hit.left -= 1
      if (hit.left <= 0) active = active.filter(entry => entry !== hit)
      return hit.fault
    },
  }
}
