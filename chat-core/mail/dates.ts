/*
 * Turns the time of a mail into Norwegian text, short for lists and longer for an open or quoted
 * mail. The exported formatters read the time through `parseMailDate`, so a bad value ends as ''
 * and never reaches a formatter.
 */
import { daysBetween, formatClock, inNorwegian } from '../text/dates.ts'

/** Times of mails. One that is missing or unreadable gives ''. */
type Time = string | null | undefined

export function parseMailDate(time: Time): Date | null {
  // An unreadable text still makes a `Date`, but its time is NaN, so that has to be tested too.
  const date = time ? new Date(time) : null
  return date && !Number.isNaN(date.getTime()) ? date : null
}

/** The clock today, else the day. */
export function mailListDate(time: Time, now: Date = new Date()): string {
  const date = parseMailDate(time)
  if (!date) return ''
  // A result below zero also shows the clock.
  if (daysBetween(date, now) <= 0) return formatClock(date)
  return (date.getFullYear() === now.getFullYear() ? dayOfYear : dayOfOtherYear)(date)
}

/**
 * `full` is declared further down. It is read when somebody calls this, after the module has
 * loaded; read at once, it would throw.
 */
export const mailFullDate = (time: Time): string => formatWith(full, time)
export const mailLongDate = (time: Time): string => formatWith(long, time)

/** "tor. 3. des. 2026 kl. 10:12", in the line above a quoted mail. */
export function mailQuoteDate(time: Time): string {
  const date = parseMailDate(time)
  return date ? `${weekday(date)} kl. ${formatClock(date)}` : ''
}

const formatWith = (format: (date: Date) => string, time: Time) => {
  const date = parseMailDate(time)
  return date ? format(date) : ''
}

const time = { hour: '2-digit', minute: '2-digit' } as const
const dayOfYear = inNorwegian({ day: 'numeric', month: 'short' })
const dayOfOtherYear = inNorwegian({ day: '2-digit', month: '2-digit', year: 'numeric' })
const weekday = inNorwegian({ weekday: 'short', day: 'numeric', month: 'short', year: 'numeric' })
const full = inNorwegian({ day: 'numeric', month: 'short', year: 'numeric', ...time })
const long = inNorwegian({ weekday: 'long', day: 'numeric', month: 'long', year: 'numeric', ...time })
