/** A signal that ends after `ms`, or with `outer` if that comes first. */
export function endsAfter(ms: number, outer: AbortSignal): AbortSignal {
  const call = new AbortController()
  const end = () => call.abort(outer.reason)
  if (outer.aborted) end()
  outer.addEventListener('abort', end, { once: true })
  setTimeout(end, ms).unref()
  return call.signal
}
