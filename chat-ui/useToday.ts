import { useEffect, useState } from 'react'

/** Changes at midnight, or when somebody comes back to a window that was left open overnight. */
export const useToday = () => useNow(dayOf)

/** Changes with every hour in the same way. */
export const useHour = () => useNow(hourOf)

/** Changes with every minute, for texts such as "for 5 min siden". */
export const useMinute = () => useNow(minuteOf)

/**
 * The time, by default twice a minute, for what ends while somebody looks at it. Stands still unless `isRunning`. `read`
 * tells it by another clock.
 */
export function useClock(isRunning = true, everyMs = 30_000, read = Date.now): number {
  const [now, setNow] = useState(read)
  useEffect(() => {
    if (!isRunning) return
    const timer = setInterval(() => setNow(read()), everyMs)
    return () => clearInterval(timer)
  }, [isRunning, everyMs, read])
  return now
}

const dayOf = (time: Date) => time.toDateString()
const hourOf = (time: Date) => `${time.toDateString()} ${time.getHours()}`
const minuteOf = (time: Date) => `${hourOf(time)}:${time.getMinutes()}`

/** The time, as exactly as `part` tells it. */
function useNow(part: (time: Date) => string): Date {
  const [shown, setShown] = useState(() => new Date())
  useEffect(() => {
    const look = () => {
      const now = new Date()
      setShown(last => (part(last) === part(now) ? last : now))
    }
    const timer = setInterval(look, 60_000)
    window.addEventListener('focus', look)
    return () => {
      clearInterval(timer)
      window.removeEventListener('focus', look)
    }
  }, [part])
  return shown
}
