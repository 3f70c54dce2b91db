import { expect, test } from 'vitest'
import type { AssistantMessage } from '../api/assistant.ts'
import { joinMessages } from './joining.ts'

/** "a A" is a question and its answer, "A!" an answer that failed. A word behind a colon is the text. */
const read = (line: string): AssistantMessage[] => line.split(' ').filter(Boolean).map(word => {
  const [name = '', text = ''] = word.split(':')
  const id = name.replace('!', '')
  return { id, text, role: id === id.toLowerCase() ? 'user' : 'assistant', ...(name.endsWith('!') && { error: 'Brutt' }) }
})

test.each([
  ['what was asked there', { stored: 'a A', here: 'a A b B', there: 'a A c C' }, 'a A c C b B'],
  ['an answer that came after another question', { stored: 'a', here: 'a A', there: 'a b' }, 'a A b'],
  ['nothing that was asked again here', { stored: 'a A!', here: 'b', there: 'a A!', takenOut: 'a A' }, 'b'],
  ['no question that came without its answer and was asked again there', { stored: 'a:x', here: 'a:x', there: 'b:x B' }, 'b:x B'],
  ['no failure of a question that was asked again there', { stored: 'a:x', here: 'a:x A!', there: 'b:x B' }, 'b:x B'],
  ['an answer to a question that was asked again there', { stored: 'a:x', here: 'a:x A', there: 'b:x B' }, 'b:x B a:x A'],
  ['nothing that was asked again there', { stored: 'a:x A!', here: 'a:x A! c C', there: 'b:x B' }, 'b:x B c C'],
  ['a failed question that is nowhere else', { stored: 'a:x A!', here: 'a:x A! c C', there: 'b:y B' }, 'b:y B a:x A! c C'],
  ['what an older version has written over', { stored: 'a A', here: 'a A', there: 'b B' }, 'b B a A'],
  ['what is there, where nothing was changed here', { stored: 'a a', here: 'a a', there: 'a a c' }, 'a a c'],
  ['only this device, where messages have no ids of their own', { stored: 'a a', here: 'a a b', there: 'a a c' }, 'a a b'],
])('a save keeps %s', (_, { stored, here, there, ...rest }, whole) => {
  const takenOut = new Set('takenOut' in rest ? rest.takenOut?.split(' ') : [])
  expect(joinMessages(read(here), read(there), { stored: read(stored), takenOut })).toEqual(read(whole))
})

test('of one message, only what was changed here goes out', () => {
  const message = (fields: Partial<AssistantMessage>): AssistantMessage => ({ id: 'A', role: 'assistant', text: 'Ja', ...fields })
  const join = (before: Partial<AssistantMessage>, here: Partial<AssistantMessage>, there: Partial<AssistantMessage>) =>
    joinMessages([message(here)], [message(there)], { stored: [message(before)], takenOut: new Set() })[0]
  expect(join({ error: 'Ikke nå' }, { error: 'Ikke nå' }, { applied: true })).toEqual(message({ applied: true }))
  expect(join({}, { cancelled: true }, { ms: 5 })).toEqual(message({ cancelled: true, ms: 5 }))
  const outcomes = (state: string, id = 'x') => ({ operationOutcomes: { [id]: { state } } })
  expect(join({}, outcomes('expired'), outcomes('done'))).toEqual(message(outcomes('done')))
  expect(join({}, outcomes('done'), outcomes('done', 'y'))?.operationOutcomes).toHaveProperty('x')
})
