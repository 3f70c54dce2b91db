/** Artifact pages, drawn as the app draws them, and one from another program. */
// oxlint-disable no-restricted-imports -- Only these examples know the engine; the server itself takes pages as they come.
import { renderArtifactPage } from '../../chat-core/artifacts/page/page.ts'
import { exampleArtifacts } from '../../chat-core/artifacts/testing/examples.ts'
// oxlint-enable no-restricted-imports
import type { Clock } from '../core/clock.ts'
import type { SampleFile } from './files.ts'

export type SamplePage = SampleFile & { title: string }

export function samplePage(name: string, clock: Clock): SamplePage {
  const now = new Date(clock.now())
  const page = name === 'imported' ? IMPORTED : renderArtifactPage(exampleArtifacts(now)[name], now)
  const title = /<title>([^<]+)/.exec(page)![1]!
  return { title, name: `${title}.html`, contentType: 'text/html', bytes: Buffer.from(page) }
}

const IMPORTED = `<!doctype html>
<html lang="nb">
<meta charset="utf-8">
<title>Veiviser for sjåfører</title>
<style>
  body { max-width: 42rem; margin: 3rem auto; padding: 0 1.25rem; font: 17px/1.6 Georgia, serif; color: #1d2b33; }
  h1 { font-size: 2rem; }
  li { margin: .5rem 0; }
  footer { margin-top: 60vh; color: #66757f; }
</style>
<h1>Veiviser for sjåfører</h1>
<p>Denne siden er laget i et annet program og lagt inn som den er.</p>
<ol>
  <li>Sjekk lasten før du kjører.</li>
  <li>Ring kunden når du er ti minutter unna.</li>
  <li>Ta bilde av pallene ved levering.</li>
</ol>
<p><a href="https://example.no/kjorehviletid">Regler for kjøre- og hviletid</a> · <a href="#kontakt">Kontakt</a></p>
<footer id="kontakt">Kjørekontoret svarer alle dager mellom 6 og 18.</footer>
</html>
`
