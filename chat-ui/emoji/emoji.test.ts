/*
 * Checks the emoji table, the category search and the memory of recent picks.
 */
import { expect, test } from 'vitest'
import { emojiCategories, quickReactionEmoji, recentEmoji, rememberEmoji, searchEmoji } from './emoji.ts'

test('each emoji is drawn as one sign and stands once', () => {
  const all = emojiCategories.flatMap(category => category.emoji)
  const signs = new Intl.Segmenter()
  expect(all.filter(emoji => [...signs.segment(emoji)].length !== 1)).toEqual([])
  expect(new Set(all).size).toBe(259)
  // Both ways of picking a heart must count as the same reaction.
  expect(all).toEqual(expect.arrayContaining([...quickReactionEmoji]))
})

test.each([
  ['ok', ['Hender']],
  [' MAT', ['Mat og natur']],
  ['xyz', []],
  ['', ['Smil', 'Hender', 'Hjerter', 'Ting', 'Mat og natur', 'Transport']],
])('searching "%s" shows %j', (query, labels) => {
  expect(searchEmoji(query).map(category => category.label)).toEqual(labels)
})

test('the last sixteen picks are remembered, each once', () => {
  // One more than is kept: the first pick falls out, and picking the sixth again moves it to the
  // front without a second entry.
  const picks = emojiCategories[0]!.emoji.slice(0, 17)
  picks.forEach(rememberEmoji)
  rememberEmoji(picks[5]!)
  expect(recentEmoji()).toEqual([picks[5], ...picks.slice(1).filter(emoji => emoji !== picks[5]).toReversed()])
})
