/*
 * Keeps who is typing in each conversation, and signals through `events` when that changes. A mark
 * is a running timer: starting again replaces the timer without a new signal, while a stop, or
 * five seconds without another start, removes the mark and signals once.
 */
import type { Events } from './events.ts'

/** Clients never let a typing mark lapse by themselves, so it is taken back here. */
const TYPING_MS = 5_000

export type Typing = ReturnType<typeof createTyping>

export function createTyping(events: Events) {
  const typing = new Map<string, Map<string, ReturnType<typeof setTimeout>>>()

  const stop = (conversationId: string, email: string) => {
    const people = typing.get(conversationId)
    const timer = people?.get(email)
    // Without a mark there is nothing to take back, so a repeated stop sends no signal.
    if (!people || !timer) return
    clearTimeout(timer)
    people.delete(email)
    if (!people.size) typing.delete(conversationId)
    events.signal({ kind: 'typing', conversationId })
  }

  return {
    stop,
    start(conversationId: string, email: string) {
      const people = typing.get(conversationId) ?? new Map<string, ReturnType<typeof setTimeout>>()
      const running = people.get(email)
      // Otherwise the earlier timer would take the renewed mark back too soon.
      clearTimeout(running)
      const timer = setTimeout(() => stop(conversationId, email), TYPING_MS)
      // A mark that is still running doesn't keep the process alive.
      timer.unref()
      people.set(email, timer)
      typing.set(conversationId, people)
      if (!running) events.signal({ kind: 'typing', conversationId })
    },
    /** Who is typing, without the one who reads it. */
    who: (conversationId: string, reader: string) =>
      [...(typing.get(conversationId)?.keys() ?? [])].filter(email => email !== reader),
    close() {
      for (const people of typing.values()) for (const timer of people.values()) clearTimeout(timer)
    },
  }
}
