import { useEffect, useState, useSyncExternalStore } from 'react'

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

/** The time, as exactly as `part` tells it. Hundreds of rows may ask, so one timer tells them all. */
function useNow(part: (time: Date) => string): Date {
  return useSyncExternalStore(watchTime, () => {
    const [known, now] = [told.get(part), new Date()]
    if (known && part(known) === part(now)) return known
    told.set(part, now)
    return now
  })
}

const told = new Map<(time: Date) => string, Date>()
const watchers = new Set<() => void>()
let timer: ReturnType<typeof setInterval> | undefined

function watchTime(watcher: () => void): () => void {
  if (watchers.size === 0) {
    timer = setInterval(tellTime, 60_000)
    window.addEventListener('focus', tellTime)
  }
  watchers.add(watcher)
  return () => {
    watchers.delete(watcher)
    if (watchers.size > 0) return
    clearInterval(timer)
    window.removeEventListener('focus', tellTime)
  }
}

function tellTime(): void {
  for (const watcher of watchers) watcher()
}
