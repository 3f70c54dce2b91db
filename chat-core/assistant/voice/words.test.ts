/*
 * Runs a table of Norwegian utterances through both voice predicates and compares the two answers
 * with one expected outcome.
 */
import { expect, test } from 'vitest'
import { isConfirmUtterance, isDiscardUtterance } from './words.ts'

test.each([
  ['Ja, send den', 'sends'],
  ['send den nå takk', 'sends'],
  ['OK. Send meldingen!', 'sends'],
  ['send den ikke', 'discards'],
  ['ikke send', 'discards'],
  ['nei', 'discards'],
  ['send den til sjefen nå', 'nothing'],
  ['ja send den nå takk nuvra', 'nothing'],
  ['ja', 'nothing'],
  ['vent, send den', 'nothing'],
  ['', 'nothing'],
])('"%s" to a draft: %s', (words, outcome) => {
  // Both answers are compared together, so a phrase that counted as yes and no at once would fail.
  expect([isConfirmUtterance(words), isDiscardUtterance(words)]).toEqual([outcome === 'sends', outcome === 'discards'])
})
