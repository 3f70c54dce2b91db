import { expect, test } from 'vitest'
import { mentionMatches } from './mentions.ts'

const people = ['Anna Vik', 'Bjørn Dal', 'Hanne Moe', 'Ola Ås', 'Kari Lie', 'Per Bø'].map(name => ({
  name,
  email: `${name.split(' ')[0]!.toLowerCase()}@firma.example`,
}))

test.each([
  ['Hei @', ['Anna Vik', 'Bjørn Dal', 'Hanne Moe', 'Ola Ås', 'Kari Lie']],
  ['@AN', ['Anna Vik', 'Hanne Moe']],
  ['Til @ola@firma.example og\n@per@', []],
  ['Til @ola@firma.example og\n@per', ['Per Bø']],
  ['Hei@an', []],
  ['Hei @an ', []],
  ['Hei @an og', []],
])('%j offers %j', (text, names) => {
  expect(mentionMatches(text, people).map(person => person.name)).toEqual(names)
})
