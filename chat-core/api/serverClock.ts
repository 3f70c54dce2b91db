/**
 * What the server's clock says, for what ends there at a certain time. This machine's may be minutes off, and the answers
 * of the server bear its time.
 */
export class ServerClock {
  /** How far this machine's clock is ahead, in milliseconds. */
  private ahead = 0

  /** Takes the `Date` of an answer and when, on this machine's clock, it was asked for and had. */
  hear(date: string | null, asked: number, answered: number): void {
    const told = Date.parse(date ?? '')
    if (Number.isNaN(told)) return
    // The server has said it somewhere between the two, in whole seconds. What fits that is not corrected, so that a slow
    // line moves no clock.
    this.ahead = Math.min(Math.max(this.ahead, asked - told - 1000), answered - told)
  }

  /** The server's time at a time of this machine. */
  at(time: number): number {
    return time - this.ahead
  }
}

/** The clock of the page's servers. */
export const pageServerClock = new ServerClock()
