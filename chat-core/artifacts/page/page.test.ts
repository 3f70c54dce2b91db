/*
 * Tests whole pages: that a page can be read back into its document, how large it may be, what
 * body each format gets, and where the live-data script lands. Most tests draw at the fixed `now`
 * and look only at what follows the opening body tag, so styles and head can't satisfy an
 * expectation by accident.
 */
import { expect, test } from 'vitest'
import { normalizeArtifact } from '../document/normalize.ts'
import { exampleArtifacts } from '../testing/examples.ts'
import { randomDocument } from '../testing/randomDocument.ts'
import { injectLiveDataScript } from './liveData.ts'
import { LARGEST_PAGE, readArtifactDocument, renderArtifactPage } from './page.ts'

const now = new Date('2026-05-04T10:00Z')
/**
 * Made for the same instant the pages are drawn at, so texts such as "i 26 min" come out alike in
 * every run.
 */
const examples = exampleArtifacts(now)
/** The body, as a list of its elements' beginnings. */
const bodyOf = (document: unknown) => renderArtifactPage(document, now).split('<body>\n')[1]!

test('a page reads back as the very same document', () => {
  for (let seed = 0; seed < 60; seed += 1) {
    const document = normalizeArtifact(randomDocument(seed), now)
    // Comparing JSON text makes the order of keys count too.
    expect(JSON.stringify(readArtifactDocument(renderArtifactPage(document, now)))).toBe(JSON.stringify(document))
  }
  // The title would end a script element early, and it also holds a private-use character, a line
  // separator and half a surrogate pair. All of it must come back unchanged.
  const title = '</script><b>& \ue000\u2028\ud83d'
  const page = renderArtifactPage({ title, content: 'x' })
  expect(readArtifactDocument(page)!.title).toBe(title)
  expect(page).toContain('<title>&lt;/script&gt;&lt;b&gt;&amp; ')
  // Without its type the data element isn't recognised, and the answer is null instead of an
  // error.
  expect(readArtifactDocument(page.replace('type="application/json" id=', 'id='))).toBeNull()
})

test('nothing larger than 8 MiB is drawn or read', () => {
  const page = renderArtifactPage({ title: 'Mål', content: 'x' })
  // The limit counts UTF-8 bytes, and `å` takes two, so the padding is worked out from the encoded
  // length. `filled` is exactly at the limit, and one more blank goes over it.
  const filled = page + ' '.repeat(LARGEST_PAGE - new TextEncoder().encode(page).length)
  expect(readArtifactDocument(filled)!.title).toBe('Mål')
  expect(() => readArtifactDocument(`${filled} `)).toThrow('Artifacten er for stor.')
  // Four million characters fit as written, but each becomes a four-character entity, and 16
  // million exceed 8 MiB.
  expect(() => renderArtifactPage({ title: 'Mål', format: 'markdown', content: '<'.repeat(4_000_000) }))
    .toThrow('Den ferdige artifacten er for stor.')
})

test('each format has its own body, with sections too', () => {
  const sections = [{ id: 'a', title: 'A', text: 'a' }]
  const page = { title: 'T', content: '<svg/># x' }
  expect(bodyOf({ ...page, format: 'svg', sections })).toContain('<h1>T</h1>\n<svg/># x\n<section class="section" id="section-a">')
  expect(bodyOf({ ...page, format: 'code', language: 'ts', sections }))
    .toContain('<pre><code class="language-ts">&lt;svg/&gt;# x</code></pre>\n<section')
  // The pattern ties the content to both ends of the body, so a drawn section would break it.
  expect(bodyOf({ ...page, sections })).toMatch(/^<svg\/># x\n<\/body>/)
  // The lookahead rules out a script anywhere after the section, since the `s` flag lets the dot
  // cross line breaks. The same example without content of its own does have one, as the next line
  // shows.
  expect(bodyOf({ ...examples.table, content: '# Om prisene', sections })).toMatch(/<h1>Om prisene<\/h1>\n<section(?!.*<script>)/s)
  expect(bodyOf(examples.table)).toMatch(/<table>.*<script>/s)
  expect(bodyOf({ ...examples.plan, sections })).toMatch(/class="task".*<footer>2 av 7 .*<section class="section"/s)
})

test('a plan tells who holds its steps', () => {
  const body = bodyOf(examples.plan)
  // The width is 2 / 7 × 100, unrounded.
  expect(body).toContain('<div class="progress" role="img" aria-label="2 av 7 fullført"><div style="width:28.571428571428573%">')
  expect(body).toContain('<p class="agents-line">1 steg er tatt av 1 agent · 1 feste er utløpt · 2 steg er ledige</p>')
  expect(body).toContain('<p class="holder">Innkjøp <code>innkjop-agent</code> · i 26 min · Sammenligner strømforbruk</p>')
  expect(body).toContain('<p class="holder stale"><code>rekruttering</code> · festet utløp 2 t siden</p>')
  expect(body).toContain('skrev <em>ovner</em>: Fikk svar fra <code>Steinovn AS</code>')
  // A note with a line break in it comes out as paragraphs, unlike the single-line note above,
  // which stays inline.
  const note = 'en\n\nto'
  expect(bodyOf({ ...examples.plan, activity: [{ note }] })).toContain('skrev: <p>en</p>\n<p>to</p></li>')
})

test('the live-data script comes first in the head, and only for names that exist', () => {
  // `header` begins like `head` but must not match, while the capitalised tag with an attribute
  // must. The `$&` would expand to the matched text if the script were put in by a string
  // replacement.
  const page = '<header>$&</header><HEAD lang="nb"><title>$&</title>'
  // A page without a head gets the script at its end, so an empty page yields the script alone.
  // Naming the same number twice below must give this very script.
  const [script] = injectLiveDataScript('', ['owner.sales']).match(/^<script>.*<\/script>$/s)!
  expect(injectLiveDataScript(page, ['owner.sales', 'owner.sales']))
    .toBe(`<header>$&</header><HEAD lang="nb">${script}<title>$&</title>`)
  expect(injectLiveDataScript(page, [])).toBe(page)
  expect(() => injectLiveDataScript(page, ['owner.salg'])).toThrow('«owner.salg» finnes ikke')
})
