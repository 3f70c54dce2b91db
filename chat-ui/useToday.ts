import { useEffect, useState } from 'react'

/** Changes at midnight, or when somebody comes back to a window that was left open overnight. */
export function useToday(): Date {
  const [today, setToday] = useState(() => new Date())
  useEffect(() => {
    const look = () => {
      const now = new Date()
      setToday(last => (last.toDateString() === now.toDateString() ? last : now))
    }
    const timer = setInterval(look, 60_000)
    window.addEventListener('focus', look)
    return () => {
      clearInterval(timer)
      window.removeEventListener('focus', look)
    }
  }, [])
  return today
}
