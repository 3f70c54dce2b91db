import { useEffect, useState } from 'react'

const pauseMs = 120

/** The value once it has stayed for a moment: whoever holds an arrow key passes by much that nobody needs to fetch. */
export function useSettled<Value>(value: Value): Value {
  const [settled, setSettled] = useState(value)
  useEffect(() => {
    const timer = setTimeout(() => setSettled(value), pauseMs)
    return () => clearTimeout(timer)
  }, [value])
  return settled
}
