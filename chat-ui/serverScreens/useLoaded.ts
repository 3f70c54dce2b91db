import { useEffect, useState } from 'react'

export type Loaded<Value> = { value: Value } | { error: unknown }

/** What `load` answers; null until it does, and without one. Asks anew for another function, and drops late answers. */
export function useLoaded<Value>(load: (() => Promise<Value>) | null): Loaded<Value> | null {
  const [last, setLast] = useState<{ load: unknown; answer: Loaded<Value> } | null>(null)
  useEffect(() => {
    if (!load) return
    let isGone = false
    const keep = (answer: Loaded<Value>) => {
      if (!isGone) setLast({ load, answer })
    }
    load().then(value => keep({ value }), (error: unknown) => keep({ error }))
    return () => {
      isGone = true
    }
  }, [load])
  return last?.load === load ? last.answer : null
}
