import { randomUUID } from 'node:crypto'

export type Decision = 'admit' | 'deny'
type Guest = { guest_id: string; display_name: string; email: string | null }

export type Lobby = ReturnType<typeof createLobby>

/** Guests who wait at this moment. Whoever closes the page is gone. */
export function createLobby() {
  const waiting = new Map<string, Map<string, Guest & { decide(decision: Decision): void }>>()

  return {
    waiting: (code: string): Guest[] =>
      [...(waiting.get(code)?.values() ?? [])].map(({ guest_id, display_name, email }) => ({
        guest_id,
        display_name,
        email,
      })),
    /** Hears the host's decision through `decide`; answers how to stop waiting. */
    enter(code: string, name: string, email: string | null, decide: (decision: Decision, guestId: string) => void) {
      const guests = waiting.get(code) ?? new Map()
      waiting.set(code, guests)
      const guest_id = randomUUID()
      guests.set(guest_id, {
        guest_id,
        display_name: name,
        email,
        decide: (decision: Decision) => decide(decision, guest_id),
      })
      return () => {
        guests.delete(guest_id)
        if (!guests.size) waiting.delete(code)
      }
    },
    /** False when the guest isn't there any more. */
    decide(code: string, guestId: string, decision: Decision): boolean {
      const guest = waiting.get(code)?.get(guestId)
      guest?.decide(decision)
      return Boolean(guest)
    },
  }
}
