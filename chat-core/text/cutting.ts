const segmenter = new Intl.Segmenter()

/** The beginning of a text, of at most so many characters. No emoji is cut in two. */
export function cutText(text: string, most: number): string {
  return text.length <= most ? text : text.slice(0, segmenter.segment(text).containing(most)!.index)
}
