type Numbers = { sequenceNumber: number; timestamp: number }

/**
 * Numbers packets for one receiver. They come from one source now and from another later; to the receiver they are one
 * stream without a gap, or its picture would stand still for good.
 */
export function createNumbering(clockRate: number) {
  let last: (Numbers & { at: number }) | undefined
  let shift: Numbers = { sequenceNumber: 0, timestamp: 0 }

  return {
    /** From this packet on they come from another source. */
    change(next: Numbers, now: number) {
      if (!last) return
      shift = {
        sequenceNumber: last.sequenceNumber + 1 - next.sequenceNumber,
        timestamp: last.timestamp + Math.round(((now - last.at) * clockRate) / 1000) - next.timestamp,
      }
    },
    number(packet: Numbers, now: number): Numbers {
      const sequenceNumber = (packet.sequenceNumber + shift.sequenceNumber) & 0xffff
      const timestamp = (packet.timestamp + shift.timestamp) >>> 0
      last = { sequenceNumber, timestamp, at: now }
      return { sequenceNumber, timestamp }
    },
  }
}
