import { useEffect, useState, type FunctionComponent } from 'react'

/** The code that hasn't come yet, in the order in which it is fetched. */
const waiting = new Set<() => Promise<unknown>>()

/**
 * A component whose code comes when it is first shown, or before that, once the window has been still: neither the
 * start of the app nor a press waits for it. `name` is what the module exports. `rarely`: large code that most days go
 * without, so it only comes when it is shown.
 */
export function later<Code, Name extends keyof Code>(
  load: () => Promise<Code>,
  name: Name,
  options?: { rarely?: boolean },
): Code[Name]
export function later(
  load: () => Promise<Record<string, FunctionComponent>>,
  name: string,
  { rarely = false } = {},
): FunctionComponent {
  let view: FunctionComponent | undefined
  const fetchView = async () => {
    waiting.delete(fetchView)
    return (view = (await load())[name])
  }
  if (!rarely) waiting.add(fetchView)

  return function Later(props) {
    const [View, setView] = useState(() => view)
    const [failure, setFailure] = useState<{ error: unknown } | null>(null)
    useEffect(() => {
      if (!View) fetchView().then(fetched => setView(() => fetched), (error: unknown) => setFailure({ error }))
    }, [View])
    // Whoever stands around it shows what happened, and tries again.
    if (failure) throw failure.error
    return View && <View {...props} />
  }
}

const STILL_MS = 1000

/** Fetches the code that is left, a piece whenever the page has nothing else to do. */
export function useRestOfCode(): void {
  useEffect(() => {
    const timer = setTimeout(async () => {
      for (const fetchView of waiting) {
        await new Promise(done => requestIdleCallback(done))
        // Whoever wants to see it hears of the failure then.
        await fetchView().catch(() => undefined)
      }
    }, STILL_MS)
    return () => clearTimeout(timer)
  }, [])
}
