/*
 * Pins the exact HTML of the markdown renderer, first for single lines, then for blocks, and last
 * for the depth of quotes. Both tables compare whole strings, so a change in escaping, attributes
 * or line breaks shows up as a failure.
 */
import { expect, test } from 'vitest'
import { renderInlineMarkdown, renderMarkdown } from './markdown.ts'

/**
 * Expects an address and label that are escaped already, which is why the cases write the
 * ampersand as an entity themselves.
 */
const link = (url: string, label = url) => `<a href="${url}" rel="noopener noreferrer">${label}</a>`

// The private-use characters must vanish, or the `0` between them could be taken for the place of
// the first kept piece. The last case has 401 opening brackets and an `a`: a label holds at most
// 300 characters, so the link takes 299 brackets and the `a`, the bracket before them opens it,
// and 101 stay as text.
test.each([
  ['**fet** og *skrå*, 2*3*4, ø*a*, _nei_', '<strong>fet</strong> og <em>skrå</em>, 2*3*4, ø*a*, _nei_'],
  ['12 * 3 = 36, og 4 * 5 = 20, *Gjelder 5*2 ovner, *3 * 4*', '12 * 3 = 36, og 4 * 5 = 20, <em>Gjelder 5*2 ovner, </em>3 * 4*'],
  ['Se https://a.no/Brød_(mat). (https://a.no/b_(c)) [x](https://a.no/Brød_(mat)) [y](https://a.no/(b) c)',
    `Se ${link('https://a.no/Brød_(mat)')}. (${link('https://a.no/b_(c)')}) ${link('https://a.no/Brød_(mat)', 'x')} ${link('https://a.no/(b', 'y')} c)`],
  ['`**<a>**` *a **b** c*', '<code>**&lt;a&gt;**</code> <em>a <strong>b</strong> c</em>'],
  ['[Se `kode` *her*](https://a.no/?b&c) .', `${link('https://a.no/?b&amp;c', 'Se <code>kode</code> *her*')} .`],
  ['![bilde](https://a.no/x.png)', `!${link('https://a.no/x.png', 'bilde')}`],
  ['Se https://a.no/x. (https://b.no)!', `Se ${link('https://a.no/x')}. (${link('https://b.no')})!`],
  ['[x](javascript:alert(1)) [x](https://a:b@c.no) [x](mailto:a@b.no)', '[x](javascript:alert(1)) [x](https://a:b@c.no) [x](mailto:a@b.no)'],
  ['[x](https://a.no/`b`)', `[x](${link('https://a.no/')}<code>b</code>)`],
  ['`a`\ue0000\ue001 <b onclick="x">\'&amp;', '<code>a</code>0 &lt;b onclick=&quot;x&quot;&gt;&#39;&amp;amp;'],
  [`[${'['.repeat(400)}a](https://a.no)`, `${'['.repeat(101)}${link('https://a.no', `${'['.repeat(299)}a`)}`],
])('one line: %.60s', (text, html) => expect(renderInlineMarkdown(text)).toBe(html))

// Entries are joined with a line break, as the renderer joins blocks, so a quote with two blocks
// inside spans two entries. Repeated numbers count on in "1. 1. 1.", but "17. mai" twice keeps 17
// both times, because a month follows.
test.each<[string, string[]]>([
  ['', []],
  ['\n \n', []],
  ['en\nto', ['<p>en</p>', '<p>to</p>']],
  ['## To ##\n#Tre\n####### sju', ['<h2>To ##</h2>', '<p>#Tre</p>', '<p>####### sju</p>']],
  ['---\n ***\n- - -', ['<hr>', '<hr>', '<ul class="list"><li>- -</li></ul>']],
  ['``` c++ {a}\n<b>\n\n``\n```\nx', ['<pre><code class="language-c++a">&lt;b&gt;\n\n``</code></pre>', '<p>x</p>']],
  ['```\nåpen', ['<pre><code>åpen</code></pre>']],
  ['1. a\n2) b\n  - c', ['<ol class="list"><li>a</li><li>b</li></ol>', '<ul class="list"><li>c</li></ul>']],
  ['1. a\n1. b\n1. c', ['<ol class="list"><li>a</li><li>b</li><li>c</li></ol>']],
  ['17. mai a\n17. mai b\n24. desember\n1. januar',
    ['<ol class="list"><li value="17">mai a</li><li value="17">mai b</li><li value="24">desember</li><li value="1">januar</li></ol>']],
  ['3. a\n4. b', ['<ol class="list"><li value="3">a</li><li>b</li></ol>']],
  ['> a\n>> b\nc', ['<blockquote><p>a</p>', '<blockquote><p>b</p></blockquote></blockquote>', '<p>c</p>']],
  ['a | b\n|:-:|-:|---|\n| 1 | *2* | 3 | 4 |\n5\n| x |', [
    '<div class="scroll"><table><thead><tr><th scope="col" style="text-align:center">a</th>'
    + '<th scope="col" style="text-align:right">b</th></tr></thead><tbody><tr><td style="text-align:center">1</td>'
    + '<td style="text-align:right"><em>2</em></td><td>3</td><td>4</td></tr></tbody></table></div>',
    '<p>5</p>', '<p>| x |</p>']],
])('%j', (text, blocks) => expect(renderMarkdown(text)).toBe(blocks.join('\n')))

test('quotes nest to a depth that every reader survives', () => {
  // Each level takes one sign off the line. After 100 levels no further quote is opened, and the
  // remaining 9900 signs come out as escaped text.
  const html = renderMarkdown('>'.repeat(10_000))
  expect(html.match(/<blockquote>/g)).toHaveLength(100)
  expect(html.match(/&gt;/g)).toHaveLength(9900)
})
