import { expect, test } from 'vitest'
import { mentionsEmail, messagePreviewText, splitCodeFences, textToCopy, tokenizeInlineMarkup, type InlineToken } from './markup.ts'

/** Tokens as text, so that a case fits on a line. */
const write = (token: InlineToken) => {
  if (token.kind === 'text') return token.text
  if (token.kind === 'link') return `[${token.text}](${token.url})`
  return token.kind === 'mention' ? `<${token.email}>` : `{${token.kind} ${token.text}}`
}

test.each([
  ['', ''],
  ['se (https://x.no/a?b=1).', 'se ([https://x.no/a?b=1](https://x.no/a?b=1)).'],
  ['[https://x.no/a_(b)?c=[1]]', '[[https://x.no/a_(b)?c=[1]](https://x.no/a_(b)?c=[1])]'],
  ['www.x.no, og Https://x.no', '[www.x.no](https://www.x.no), og Https://x.no'],
  ['vaduzuzev-dev://mote/abc', '[vaduzuzev-dev://mote/abc](vaduzuzev-dev://mote/abc)'],
  ['sehttps://x.no', 'sehttps://x.no'],
  ['Hei @Kari.Nord@X.no. Hei@an', 'Hei <kari.nord@x.no>. Hei@an'],
  ['**fet** __kursiv__ *også* ~~vekk~~ ||hemmelig||', '{bold fet} {italic kursiv} {italic også} {strike vekk} {spoiler hemmelig}'],
  ['** fet** a**b** **b**c', '** fet** a**b** **b**c'],
  ['**fet **', '**fet **'],
  ['2*3*4 og fil_navn_her', '2*3*4 og fil_navn_her'],
  ['**https://x.no**', '{bold https://x.no}'],
  ['*en **to** tre*', '{italic en **to** tre}'],
  ['*en\n*to*', '*en\n{italic to}'],
  ['**a\nb** `a\nb`', '**a\nb** {code a\nb}'],
  ['`**kode**`, "*sitat*"', '{code **kode**}, "{italic sitat}"'],
  ['<img src=x onerror=alert(1)>', '<img src=x onerror=alert(1)>'],
])('%j reads %j', (text, tokens) => {
  expect(tokenizeInlineMarkup(text).map(write).join('')).toBe(tokens)
})

test('a long text of unclosed markers is read at once', () => {
  // The time that this process had itself: a busy machine makes it wait.
  const before = process.cpuUsage()
  tokenizeInlineMarkup('*a ||b **c `d '.repeat(20_000))
  tokenizeInlineMarkup(`${'*a\n'.repeat(50_000)}b*`)
  tokenizeInlineMarkup(`https://${'!'.repeat(100_000)}`)
  tokenizeInlineMarkup(`https://${'()'.repeat(50_000)}`)
  const { user, system } = process.cpuUsage(before)
  expect((user + system) / 1000).toBeLessThan(2000)
})

test.each([
  ['før\n\n```TS \nconst a = 1\n\n```\n\netter', [
    { kind: 'text', text: 'før' },
    { kind: 'code', code: 'const a = 1\n', language: 'ts' },
    { kind: 'text', text: 'etter' },
  ]],
  ['```\na\n```\n\n```\nb\n```', [{ kind: 'code', code: 'a' }, { kind: 'code', code: 'b' }]],
  ['```js\naldri lukket', [{ kind: 'text', text: '```js\naldri lukket' }]],
  ['``` js\na\n```', [{ kind: 'text', text: '``` js\na\n```' }]],
  [`\`\`\`${'x'.repeat(25)}\na\n\`\`\``, [{ kind: 'text', text: `\`\`\`${'x'.repeat(25)}\na\n\`\`\`` }]],
  ['```\r\na\n```', [{ kind: 'text', text: '```\r\na\n```' }]],
  [undefined, []],
])('%j has its parts', (body, parts) => expect(splitCodeFences(body)).toEqual(parts))

test.each([
  ['Se **her**:\n```kort\n{}\n```', 'Se her: · Kort'],
  ['Se her:\n```kort\n{"blocks": [', 'Se her: · Kort'],
  ['```\na\n```', 'Kode'],
  ['👤 Kari\nkari@x.no', '👤 Kari'],
  ['  to\n\nlinjer ', 'to linjer'],
])('%j is previewed as "%s"', (body, preview) => expect(messagePreviewText(body)).toBe(preview))

test('code is copied as it was written, and the words around it without their markup', () => {
  const code = 'if __name__ == "__main__":\n\n    *run*()'
  expect(textToCopy(`Prøv **dette**:\n\n\`\`\`python\n${code}\n\`\`\`\n__Takk__`))
    .toBe(`Prøv dette:\n\n\`\`\`python\n${code}\n\`\`\`\nTakk`)
  expect(textToCopy('```\n*aldri* lukket')).toBe('```\naldri lukket')
})

test('only the first blocks of a message are blocks when somebody wants no more', () => {
  const fence = '```\na\n```'
  const parts = splitCodeFences(`${fence}\n${fence}\n${fence}\nslutt`, 2)
  expect(parts).toEqual([{ kind: 'code', code: 'a' }, { kind: 'code', code: 'a' }, { kind: 'text', text: `${fence}\nslutt` }])
})

test('a mention is found whatever the case of the address', () => {
  expect(mentionsEmail('Hei @kari@x.no!', ' Kari@X.no ')).toBe(true)
  expect(mentionsEmail('Hei @kari@x.no.uk', 'kari@x.no')).toBe(false)
  expect(mentionsEmail('Hei', '')).toBe(false)
})
