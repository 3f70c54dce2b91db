import { foldForSearch, searchWords } from './fold.ts'

export type TextRun = { text: string; hit: boolean }

/** Cuts a text where the words of a search begin and end in it, found in the way in which the search itself finds them. */
export function highlightMatches(text: string, query: string): TextRun[] {
  const words = searchWords(query).filter(word => word.length > 1)
  if (words.length === 0) return [{ text, hit: false }]
  const { folded, places } = foldWithPlaces(text)
  const isHit = Array.from({ length: text.length }, () => false)
  for (const word of words) {
    for (let at = folded.indexOf(word); at >= 0; at = folded.indexOf(word, at + word.length)) {
      // A match may end within a letter that folds to two.
      const end = Math.max(places[at + word.length]!, places[at + word.length - 1]! + 1)
      isHit.fill(true, places[at], end)
    }
  }
  const runs: TextRun[] = []
  for (let from = 0, at = 1; at <= text.length; at += 1) {
    if (at < text.length && isHit[at] === isHit[from]) continue
    runs.push({ text: text.slice(from, at), hit: isHit[from]! })
    from = at
  }
  return runs
}

/** The folded text, and for each of its characters the place in `text` where it comes from. */
function foldWithPlaces(text: string): { folded: string; places: number[] } {
  let folded = ''
  const places: number[] = []
  let at = 0
  for (const character of text) {
    const piece = /\s/.test(character) ? ' ' : foldForSearch(character)
    folded += piece
    for (let index = 0; index < piece.length; index += 1) places.push(at)
    at += character.length
  }
  return { folded, places: [...places, text.length] }
}
