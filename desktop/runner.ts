/** Runs the work of one key piece by piece, in the order of the calls. A failing piece leaves the next ones alone. */
export function createRunner() {
  const last = new Map<string, Promise<unknown>>()
  return function run<T>(key: string, work: () => T | Promise<T>): Promise<T> {
    const result = (last.get(key) ?? Promise.resolve()).then(work)
    last.set(key, result.catch(() => undefined))
    return result
  }
}
