import { expect, test } from 'vitest'
import { tokenizeCodeLine } from './codeTokens.ts'
import { parseInlineMarkdown, parseMarkdownBlocks, type MarkdownSpan } from './markdown.ts'

/** Blocks and spans in short: `item1.0[x]`, `*bold*`. */
const short = (spans: readonly MarkdownSpan[]) =>
  spans.map(span => {
    if (span.kind === 'link') return `<${span.text} ${span.href}>`
    return span.kind === 'text' ? span.text : `${span.kind}{${span.text}}`
  }).join('')

const blocks = (text: string) =>
  parseMarkdownBlocks(text).map(block => {
    switch (block.kind) {
      case 'code':
        return `code ${block.language}: ${block.code}`
      case 'heading':
        return `h${block.level} ${short(block.inline)}`
      case 'item':
        return `${block.index ?? '-'}@${block.depth} ${short(block.inline)}`
      case 'table':
        return [block.header, ...block.rows].map(row => row.map(short).join('|')).join('/') + ` ${block.align.join()}`
      case 'quote':
      case 'paragraph':
        return `${block.kind} ${short(block.inline)}`
      default:
        return block.kind
    }
  })

test.each<[string, string[]]>([
  ['```JS\r\na\n\nb', ['code js: a\n\nb']],
  ['```c++\nx\n``` py\ny', ['code c++: x', 'paragraph y']],
  ['```js title\nx', ['paragraph ```js title x']],
  ['````\nx', ['paragraph ```` x']],
  ['## To\n#Tre\n####### sju', ['h2 To', 'paragraph #Tre ####### sju']],
  ['---\n***\n- - -\n* * x', ['rule', 'rule', '-@0 - -', '-@0 * x']],
  ['| a | b |\n---\n| 1 |\n|1|2|3|\nx', ['a|b/1|/1|2 left', 'paragraph x']],
  ['|a|b|\n|:-:|--:|', ['a|b center,right']],
  ['tekst\n| a | b', ['paragraph tekst', 'a|b ']],
  ['| a | b\n', ['paragraph | a | b', 'blank']],
  ['3) steg\n007. x\n  - y\n\t• z\n        * q\n-x', ['3@0 steg', '7@0 x', '-@1 y', '-@1 z', '-@3 q', 'paragraph -x']],
  ['> a\n> b\n\n>> c', ['quote a b', 'blank', 'quote > c']],
  ['en **linje\nog** en til', ['paragraph en bold{linje og} en til']],
  ['', ['blank']],
])('%j', (text, expected) => expect(blocks(text)).toEqual(expected))

test.each([
  ['**fet** og *skrå*', 'bold{fet} og italic{skrå}'],
  ['__fet__ _nei_ ~~bort~~ `**kode**`', 'bold{fet} _nei_ strike{bort} code{**kode**}'],
  ['[hjelp](/help) [nei](//x.no) [post](mailto:a@b.no) [ja](https://x.no/a?b)',
    '<hjelp /help> [nei](//x.no) [post](mailto:a@b.no) <ja https://x.no/a?b>'],
  ['2*3*4 brett, 5*2 ovner, 12 * 3 = 36, 4 * 5', '2*3*4 brett, 5*2 ovner, 12 * 3 = 36, 4 * 5'],
  ['*Gjelder 5*2 ovner* og *Gjelder 5*2 ovner', 'italic{Gjelder 5*2 ovner} og *Gjelder 5*2 ovner'],
  ['(*«a»*, *b*) **5*2 ovner** 2**3', '(italic{«a»}, italic{b}) bold{5*2 ovner} 2**3'],
  ['[mat](https://x.no/Brød_(mat)) [b](https://x.no/(b)', '<mat https://x.no/Brød_(mat)> <b https://x.no/(b>'],
  ['[x](javascript:alert(1)) [x](https://a b)', '[x](javascript:alert(1)) [x](https://a b)'],
  [`**${'a'.repeat(401)}**`, `**${'a'.repeat(401)}**`],
])('spans of %.40s', (text, expected) => expect(short(parseInlineMarkdown(text))).toBe(expected))

test.each([
  ['select 1 -- note', 'sql', ['keyword:select', 'plain: ', 'number:1', 'plain: ', 'comment:-- note']],
  ["a = '#'; // c", 'js', ['plain:a', 'plain: = ', "string:'#'", 'plain:; // ', 'plain:c']],
  ['None 1,5 x1 0x1F', 'py', ['keyword:None', 'plain: ', 'number:1,5', 'plain: ', 'plain:x1', 'plain: 0x1F']],
  ['"a\\"b" \'s bjørn', '', ['string:"a\\"b"', "plain: '", 'plain:s', 'plain: ', 'plain:bj', 'plain:ø', 'plain:rn']],
  ['x # y // z', '', ['plain:x', 'plain: ', 'comment:# y // z']],
])('colours of %s', (line, language, expected) => {
  const tokens = tokenizeCodeLine(line, language)
  expect(tokens.map(({ kind, text }) => `${kind}:${text}`)).toEqual(expected)
})

test('no text holds up the page', () => {
  // A pattern that starts again at each character would run far past the time of a test.
  for (const piece of ['\\"', '[', '*a', '*a ', '* ', '5*', '**5*5 ', '[a](/(b', '[a](/b)(', '`', '| - ', '  ', '__', '- ']) {
    const text = piece.repeat(20_000)
    parseMarkdownBlocks(`|\n${text}x\n\`\`\`${text}x`)
    expect(tokenizeCodeLine(text).map(token => token.text).join('')).toBe(text)
  }
})
