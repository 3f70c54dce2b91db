import { randomUUID } from 'node:crypto'

export type Decision = 'admit' | 'deny'
type Guest = { guest_id: string; display_name: string; email: string | null }
type Waiting = { guest: Guest; decide(decision: Decision): void }

export type Lobby = ReturnType<typeof createLobby>

/** Guests who wait at this moment. Whoever closes the page is gone. */
export function createLobby() {
  const lobbies = new Map<string, Map<string, Waiting>>()

  return {
    waiting: (code: string): Guest[] => [...(lobbies.get(code)?.values() ?? [])].map(({ guest }) => guest),
    /** Hears the host's decision through `decide`; answers how to stop waiting. */
    enter(code: string, name: string, email: string | null, decide: (decision: Decision, guestId: string) => void) {
      const lobby = lobbies.get(code) ?? new Map<string, Waiting>()
      lobbies.set(code, lobby)
      const guest: Guest = { guest_id: randomUUID(), display_name: name, email }
      lobby.set(guest.guest_id, { guest, decide: decision => decide(decision, guest.guest_id) })
      return () => {
        lobby.delete(guest.guest_id)
        if (!lobby.size) lobbies.delete(code)
      }
    },
    /** False when the guest isn't there any more. */
    decide(code: string, guestId: string, decision: Decision): boolean {
      const found = lobbies.get(code)?.get(guestId)
      found?.decide(decision)
      return Boolean(found)
    },
  }
}
