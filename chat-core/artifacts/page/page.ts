/** The one HTML file of an artifact: drawn for people, with the document inside for everybody who writes. */
import { fail } from '../document/fields.ts'
import { checkArtifact, normalizeArtifact } from '../document/normalize.ts'
import { artifactCsp } from '../document/outside.ts'
import { isLarger } from '../document/text.ts'
import type { ArtifactDocument } from '../document/types.ts'
import { changeFeedCss, changesPanelHtml, changesTabInputs, changesTabLabel } from './changes.ts'
import { archivedBannerHtml, pageHeaderHtml } from './header.ts'
import { renderMarkdown } from './markdown.ts'
import { escapeHtml, joinLines } from './markup.ts'
import { planHtml } from './plan.ts'
import { agentsCss, archiveCss, pageBaseCss, typedBodyCss } from './styles.ts'
import { tableHtml, tableSortScript } from './table.ts'
import { tabBarCss, tabBarHtml } from './tabs.ts'
import { typedBodyHtml } from './typedBody.ts'

/** In bytes. Wherever pages are drawn, fetched or read. */
export const LARGEST_PAGE = 8_388_608

/** Readers look for exactly this. */
const DOCUMENT_START = '<script type="application/json" id="zelto-artifact">'

/** Checks the document, and draws it as it is at this moment. */
export function renderArtifactPage(value: unknown, now = new Date()): string {
  const { document, json } = checkArtifact(value, now)
  const typedBody = typedBodyHtml(document)
  const hasTable = document.format === 'table' && !typedBody
  const page = `<!doctype html>
<html lang="nb">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${escapeHtml(artifactCsp(document.script_hosts))}">
<meta name="viewport" content="width=device-width,initial-scale=1">
<title>${escapeHtml(document.title)}</title>
<style>${stylesOf(document, typedBody)}</style>
${DOCUMENT_START}${escapeJson(json)}</script>
</head>
<body>
${withTabs(document, bodyOf(document, typedBody, now))}
${hasTable ? `<script>${tableSortScript}</script>\n` : ''}</body>
</html>
`
  if (isLarger(page, LARGEST_PAGE)) fail('Den ferdige artifacten er for stor.')
  return page
}

/** The document inside a page; null for a page that was made elsewhere. */
export function readArtifactDocument(page: unknown): ArtifactDocument | null {
  if (typeof page !== 'string' || isLarger(page, LARGEST_PAGE)) fail('Artifacten er for stor.')
  const document = embeddedDocument(page)
  return document === null ? null : normalizeArtifact(document)
}

/** What a person can write on; null also when the document is broken: such a page is shown all the same. */
export function editableDocument(page: string): ArtifactDocument | null {
  try {
    return readArtifactDocument(page)
  } catch {
    return null
  }
}

/** The document as it stands in the page: nobody has checked it. */
export function embeddedDocument(page: string): unknown {
  const start = page.indexOf(DOCUMENT_START)
  const end = page.indexOf('</script', start)
  return start < 0 || end < 0 ? null : JSON.parse(page.slice(start + DOCUMENT_START.length, end))
}

/** No text of the document can end the element that it stands in. */
const escapeJson = (json: string) =>
  json.replaceAll('<', '\\u003c').replaceAll('>', '\\u003e').replaceAll('&', '\\u0026')

function stylesOf(document: ArtifactDocument, typedBody: string): string {
  const { format, changes, activity, tasks, status, tags } = document
  const hasAgents = activity || tasks.some(({ assignment }) => assignment)
  return [
    pageBaseCss,
    typedBody && format !== 'html' && typedBodyCss,
    changes && changeFeedCss,
    tabBarCss(document, { feed: Boolean(changes) }),
    hasAgents && agentsCss,
    (status === 'archived' || tags) && archiveCss,
  ].filter(Boolean).join('')
}

function bodyOf(document: ArtifactDocument, typedBody: string, now: Date): string {
  if (document.format === 'html') return archivedBannerHtml(document) + document.content
  return joinLines([
    '<main>', pageHeaderHtml(document), contentOf(document, typedBody !== '', now), typedBody, '</main>',
  ])
}

function contentOf(document: ArtifactDocument, hasTypedBody: boolean, now: Date): string {
  const { format, content, language } = document
  switch (format) {
    case 'plan':
      return planHtml(document, now)
    case 'svg':
      return content
    case 'code':
      return `<pre><code${language ? ` class="language-${language}"` : ''}>${escapeHtml(content)}</code></pre>`
    case 'table':
      // With sections the page is their text, and the table stays in the document.
      return hasTypedBody ? renderMarkdown(content) : tableHtml(document)
    default:
      return renderMarkdown(content)
  }
}

function withTabs(document: ArtifactDocument, body: string): string {
  const feed = document.changes && { label: changesTabLabel(document), panel: changesPanelHtml(document) }
  if (document.tabs) return tabBarHtml(document, body, feed)
  return feed ? joinLines([changesTabInputs(document), body, feed.panel]) : body
}
