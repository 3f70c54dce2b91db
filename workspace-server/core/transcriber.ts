/** Whoever understands speech here: while somebody speaks, hands over what they have said so far. */
export type TranscriberEngine = (speech: {
  /** The meeting's code, and the speaker's identity there. */
  code: string
  speaker: string
}) => Iterable<Heard> | AsyncIterable<Heard>

export type Heard = { text: string; final: boolean }

const SENTENCES = [
  'Da er alle her, så vi begynner.',
  'Ovn tre står fortsatt, men reparatøren kommer i ettermiddag.',
  'Vi trenger førti ekstra rundstykker til hotellet på lørdag.',
  'Hvem kan ta den tidlige vakta på fredag?',
  'Bilen til Fjordfrakt er forsinket en halv time.',
  'Skal vi prøve den nye oppskriften på kanelboller?',
  'Det høres bra ut for meg.',
  'Jeg skriver en liste og deler den etterpå.',
]
let next = 0

/** No recogniser runs here: whoever speaks is taken to say the next of some sentences, word by word. */
export const exampleTranscriber: TranscriberEngine = function* () {
  const words = SENTENCES[next++ % SENTENCES.length]!.split(' ')
  for (const count of words.keys()) {
    yield { text: words.slice(0, count + 1).join(' '), final: count === words.length - 1 }
  }
}
