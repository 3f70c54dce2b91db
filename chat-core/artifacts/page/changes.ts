/*
 * Turns the change feed of a document into a tab label and a panel with one article for each
 * change. The label and the panel each take their numbers from `changeSummary`, so both speak of
 * the same state. Free text is escaped on its way into the markup, and optional parts drop out
 * when their value is missing. Switching needs no script: the rule built on `:checked ~` hides the
 * panel, which is why the tab inputs must stand before the panel, as its siblings.
 */
import { changeSummary, changeVerdict } from '../document/changes.ts'
import { stampOf } from '../document/text.ts'
import type {
  ArtifactChange, ArtifactDocument, ChangeKind, ChangeState, CheckState, DocumentationMark, SyncMode,
} from '../document/types.ts'
import { renderMarkdown } from './markdown.ts'
import { escapeHtml, joinLines } from './markup.ts'
import { changesCss, tabBaseCss, tabLabelCss, tabPanelCss } from './styles.ts'
import { BODY_TAB, CHANGES_TAB, tabInput, tabLabel } from './tabs.ts'

const kindLabels: Readonly<Record<ChangeKind, string>> = { pr: 'Pull request', push: 'Push', release: 'Release' }
const stateLabels: Readonly<Record<ChangeState, string>> = {
  draft: 'Utkast', open: 'Åpen', merged: 'Merget', closed: 'Lukket', pushed: 'Pushet', published: 'Publisert',
}
/**
 * `none` is empty on purpose: `changeHtml` filters empty details out, so a change without checks
 * gets no stray separator.
 */
const checkLabels: Readonly<Record<CheckState, string>> = {
  passing: 'Sjekker grønne', failing: 'Sjekker røde', pending: 'Sjekker kjører', none: '',
}
const markLabels: Readonly<Record<DocumentationMark, string>> = {
  pending: 'Ikke dokumentert', updated: 'Dokumentert', skipped: 'Hoppet over', failed: 'Dokumentering feilet',
  manual: 'Dokumentert manuelt',
}
const modeTexts: Readonly<Record<SyncMode, string>> = {
  off: 'Denne siden oppdateres ikke automatisk.',
  record: 'Endringene føres her; teksten skrives av et menneske.',
  ai: 'En AI skriver seksjonene på nytt når kode lander.',
}

/** The count warns when changes wait for their documentation. */
export function changesTabLabel(document: ArtifactDocument): string {
  const { total, pending, failed } = changeSummary(document)
  // Failed documentation waits as well. With 5 changes, 1 pending and 1 failed, the label shows 2
  // with the `warn` class; with neither, it shows the total, 5.
  const waiting = pending + failed
  const count = waiting > 0 ? `<span class="count warn">${waiting}</span>` : `<span class="count">${total}</span>`
  return `<label for="${CHANGES_TAB}">Endringer ${count}</label>`
}

/** The inputs and the bar of a page that has a change feed and no other tabs. */
export const changesTabInputs = (document: ArtifactDocument): string =>
  joinLines([
    tabInput(BODY_TAB),
    tabInput(CHANGES_TAB),
    `<nav class="zelto-tabbar" aria-label="Visninger">${tabLabel(BODY_TAB, 'Dokument')}${changesTabLabel(document)}</nav>`,
  ])

export function changesPanelHtml(document: ArtifactDocument): string {
  // A document without a feed still gets its verdict and mode text, followed by no articles.
  const { changes = [], doc_sync: sync } = document
  const summary = changeSummary(document)
  const sections = sync?.sections ? ` Seksjoner: ${sync.sections.map(escapeHtml).join(', ')}.` : ''
  return '<section class="zelto-changes" aria-label="Endringer"><main><div class="eyebrow">Endringer</div>'
    + `<p class="verdict${summary.up_to_date ? ' current' : ''}">${changeVerdict(summary)}</p>`
    + `<p class="stamp">${modeTexts[summary.mode]}${sections}</p>\n${joinLines(changes.map(changeHtml))}</main></section>`
}

function changeHtml(change: ArtifactChange): string {
  const { id, kind, state, checks, doc, title, url, repo, branch, author, at, commits, doc_note: note } = change
  // Each entry is finished HTML or falsy, so text must be escaped here and not when the entries
  // are joined. A pull request that has only the branch `main` and no checks reads "Pull request ·
  // main".
  const details = [
    repo && escapeHtml(repo),
    branch && `<code>${escapeHtml(branch)}</code>`,
    author && escapeHtml(author),
    at && stampOf(at),
    checkLabels[checks],
  ]
  // The last piece closes the article and the inner div that the first two open, so these three
  // must stay together. The note comes back as block elements and therefore sits in a div; a
  // paragraph would be closed by the first block inside it.
  return [
    `<article class="change"><span class="state ${state}">${stateLabels[state]}</span>`,
    `<div><h2>${linked(title || id, url)}</h2>`,
    `<p class="detail">${[kindLabels[kind], ...details].filter(Boolean).join(' · ')}</p>`,
    `<p class="doc doc-${doc}">${documentationOf(change)}</p>`,
    note && `<div class="detail">${renderMarkdown(note)}</div>`,
    commits && `<details><summary>${commits.length} commit-er</summary><ul class="list">${
      commits.map(({ sha, message, url: link }) => `<li><code>${sha.slice(0, 7)}</code> ${linked(message || sha, link)}</li>`).join('')
    }</ul></details>`,
    '</div></article>',
  ].filter(Boolean).join('')
}

function documentationOf({ doc, documented_sha: sha, documented_at: at }: ArtifactChange): string {
  // Only `updated` shows the commit, cut to seven characters. Without a hash it falls back to the
  // plain label, and the other marks ignore a hash they may carry.
  const mark = doc === 'updated' && sha ? `Dokumentert med <code>${sha.slice(0, 7)}</code>` : markLabels[doc]
  return at ? `${mark} · ${stampOf(at)}` : mark
}

/**
 * Takes raw text and escapes it itself. A caller that escaped first would make an ampersand show
 * up as an entity.
 */
const linked = (text: string, url: string | undefined) =>
  url ? `<a href="${escapeHtml(url)}" rel="noopener noreferrer">${escapeHtml(text)}</a>` : escapeHtml(text)

export const changeFeedCss = [
  tabBaseCss,
  changesCss,
  tabLabelCss(BODY_TAB),
  tabLabelCss(CHANGES_TAB),
  `#${BODY_TAB}:checked ~ .zelto-changes { display: none; }`,
  tabPanelCss(CHANGES_TAB, '.zelto-changes'),
].join('')
