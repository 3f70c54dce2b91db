/** For work that nobody waits for. One failed step must end neither the meeting nor the workspace. */
export function report(error: unknown) {
  console.error('The media room:', error)
}
