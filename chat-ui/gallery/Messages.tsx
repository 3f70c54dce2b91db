/*
 * Shows a synthetic message thread whose length and start the buttons change while the list is on
 * screen. A range of sequence numbers is the state the rows come from: the rows are rebuilt from
 * it, and each row's content is computed from its number alone. Growing the range at either end
 * therefore leaves the rows already there with the same keys and content. Changing the thread
 * number remounts the list through its key.
 */
import { useMemo, useRef, useState } from 'react'
import { classes, PillButton, Row, VirtualList, type VirtualListHandle } from '../kit/index.ts'
import styles from './gallery.module.css'

type Message = { seq: number; text: string; mine: boolean; picture: number }

/** A thread of 10,000 rows of very uneven height, to try and measure the long list. */
export function Messages() {
  // The range is half open: `first` is included and `last` is not, so 0 to 10,000 gives 10,000
  // rows. `first` goes below zero as older rows are added, so whatever computes from a sequence
  // number must cope with negative ones.
  const [range, setRange] = useState({ thread: 0, first: 0, last: 10_000 })
  const rows = useMemo(
    () => Array.from({ length: range.last - range.first }, (_, index) => messageAt(range.first + index)),
    [range],
  )
  // Null until the list has mounted, and replaced when a new thread remounts it, hence the
  // optional calls in the buttons.
  const list = useRef<VirtualListHandle>(null)
  return (
    <main className={styles.messages}>
      <Row gap="sm" wrap style={{ padding: 8 }}>
        <PillButton label="Eldre" onPress={() => setRange({ ...range, first: range.first - 50 })} />
        <PillButton label="Ny" onPress={() => setRange({ ...range, last: range.last + 1 })} />
        <PillButton
          label="Begge veier"
          onPress={() => setRange({ ...range, first: range.first - 50, last: range.last + 20 })}
        />
        <PillButton label="Hopp" onPress={() => list.current?.scrollToRow('5000', { at: 0.5 })} />
        <PillButton label="Til bunnen" onPress={() => list.current?.scrollToEnd({ smooth: true })} />
        <PillButton
          label="Bytt samtale"
          onPress={() => setRange({ thread: range.thread + 1, first: 0, last: range.thread % 2 ? 10_000 : 50 })}
        />
        <PillButton label="Tom" onPress={() => setRange({ thread: range.thread + 1, first: 0, last: 2 })} />
      </Row>
      <VirtualList key={range.thread} ref={list} rows={rows} rowKey={keyOf} label="Meldinger">
        {drawMessage}
      </VirtualList>
    </main>
  )
}

/**
 * Keys are strings, so the jump button asks for row '5000' and not for the number. This function
 * and the one below stand outside the component to stay the same functions across renders.
 */
const keyOf = (message: Message) => String(message.seq)

const drawMessage = ({ seq, text, mine, picture }: Message) => (
  <div className={classes(styles.bubble, mine && styles.mine)} data-seq={seq}>
    {text}
    {picture > 0 && <div className={styles.picture} style={{ width: 240, height: picture }} />}
  </div>
)

/**
 * Pure in `seq`: the same number must give the same message, since all rows are rebuilt on each
 * change of range.
 */
function messageAt(seq: number): Message {
  // Hashes the number into a fraction from 0 up to but not including 1: the product is cut to 32
  // bits, the shift keeps the upper 24, and the divisor is 2 to the 24th. Neighbouring numbers
  // land far apart, which makes the heights uneven.
  const random = (Math.imul(seq + 100_000, 2_654_435_761) >>> 8) / 0x1000000
  // About a tenth of the rows are long, three tenths medium and the rest short. The repeated
  // phrase has three words, so 160 gives 54 repeats, 30 gives 10 and 5 gives 2.
  const words = random < 0.1 ? 160 : random < 0.4 ? 30 : 5
  return {
    seq,
    text: `${seq}: ${'ord og avtaler '.repeat(Math.ceil(words / 3))}`,
    mine: Math.floor(seq / 3) % 2 === 0,
    picture: seq % 10 === 0 ? 120 + Math.round(random * 160) : 0,
  }
}
