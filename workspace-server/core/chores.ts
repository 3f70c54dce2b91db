/** What the workspace does by itself once its time has come. No timer runs: the next call has it done first. */
export function createChores() {
  const chores = new Set<() => void>()
  return {
    add: (chore: () => void) => void chores.add(chore),
    run() {
      for (const chore of chores) {
        try {
          chore()
        } catch (error) {
          // Whoever called wanted something else.
          console.error(error)
        }
      }
    },
  }
}
