import type { LobbyGuest } from '../api/meetings.ts'

/**
 * Who waits to be let in: the guests of the last answer, less those who were decided since it was asked for. An answer
 * that was on its way during the decision would bring them back.
 */
export function createLobby() {
  let asked = 0
  /** The latest question that was answered. */
  let newest = 0
  let answered: readonly LobbyGuest[] = []
  /** Until which question the answers may still name the guest. */
  const decided = new Map<string, number>()

  const waiting = () => answered.filter(({ guest_id: id }) => !decided.has(id))
  return {
    /** Call it when the server is asked; answers what to do with the answer. */
    ask(): (guests: readonly LobbyGuest[]) => LobbyGuest[] {
      const question = ++asked
      return guests => {
        if (question < newest) return waiting()
        newest = question
        answered = guests
        for (const [id, last] of decided) if (question > last) decided.delete(id)
        return waiting()
      }
    },
    decide(id: string): LobbyGuest[] {
      decided.set(id, Infinity)
      return waiting()
    },
    /** The server has heard of the decision, or has refused it. */
    settle(id: string, isDone: boolean): LobbyGuest[] {
      if (isDone) decided.set(id, asked)
      else decided.delete(id)
      return waiting()
    },
  }
}
