/*
 * Builds the top of a page, from the archive banner and title down to the facts, tags and resource
 * links. `factsOf` gathers plain text that `pageHeaderHtml` escapes, while the banner escapes its
 * own note and name. Absent parts become falsy or empty, and `joinLines` leaves them out, so a
 * bare document gets just its eyebrow and title.
 */
import { productLabel } from '../document/products.ts'
import type { ArchiveReason, ArtifactDocument, DocumentStatus, ResourceLinkKind } from '../document/types.ts'
import { escapeHtml, joinLines } from './markup.ts'

const statusLabels: Readonly<Record<DocumentStatus, string>> = {
  draft: 'Utkast', active: 'Aktiv', superseded: 'Erstattet', archived: 'Arkivert',
}
const reasonLabels: Readonly<Record<ArchiveReason, string>> = {
  outdated: 'Utdatert', superseded: 'Erstattet', done: 'Fullført', duplicate: 'Duplikat', wrong: 'Feil', abandoned: 'Forlatt',
}
const linkLabels: Readonly<Record<ResourceLinkKind, string>> = {
  pr: 'Pull request', run: 'Kjøring', task: 'Oppgave', page: 'Side', doc: 'Dokument', other: 'Lenke',
}

export function pageHeaderHtml(document: ArtifactDocument): string {
  const { kind, title, summary, tags = [], resource_links: links = [] } = document
  // Facts are escaped here and not in `factsOf`; doing it in both places would escape them twice.
  const facts = factsOf(document).map(fact => `<li>${escapeHtml(fact)}</li>`)
  const tagItems = tags.map(tag => `<li class="tag">${escapeHtml(tag)}</li>`)
  // A list of one or none, so that it can be spread among the other items.
  const numbers = document.data ? [`<li>Levende tall: ${document.data.bindings.join(', ')}</li>`] : []
  const items = [...facts, ...tagItems, ...numbers].join('')
  const linkItems = links.map(link =>
    `<li><a href="${escapeHtml(link.url)}" rel="noopener noreferrer">${escapeHtml(link.label)}</a> `
    + `<span class="stamp">${linkLabels[link.kind]}</span></li>`)
  // An empty array is truthy, hence the length test for links; `items` is a string and is falsy
  // when empty.
  return joinLines([
    archivedBannerHtml(document),
    `<div class="eyebrow">Zelto Artifacts · ${kind}</div>`,
    `<h1>${escapeHtml(title)}</h1>`,
    summary && `<p class="summary">${escapeHtml(summary)}</p>`,
    items && `<ul class="meta">${items}</ul>`,
    linkItems.length > 0 && `<ul class="links">${linkItems.join('')}</ul>`,
  ])
}

function factsOf({ task_key, epic, product, area, owner, review_due, status, archive }: ArtifactDocument): string[] {
  // Area shows only together with a product, and the archive reason only behind a status, as in
  // "Arkivert · Utdatert". The review time keeps its first ten characters, the date of an ISO
  // timestamp.
  const facts = [
    task_key,
    epic && `Epos: ${epic}`,
    product && [productLabel(product), area].filter(Boolean).join(' · '),
    owner && `Ansvarlig: ${owner}`,
    review_due && `Kontrolleres ${review_due.slice(0, 10)}`,
    status && [statusLabels[status], archive && reasonLabels[archive.reason]].filter(Boolean).join(' · '),
  ]
  return facts.filter(fact => fact !== undefined)
}

/**
 * Goes by `archive` alone; the status plays no part in whether the banner appears.
 */
export function archivedBannerHtml({ archive }: ArtifactDocument): string {
  if (!archive) return ''
  const { reason, at, note, by, superseded_by: successor } = archive
  return '<div class="archived" role="note" aria-label="Arkivert side">'
    + `<strong>Arkivert · ${reasonLabels[reason]}</strong>${note ? ` — ${escapeHtml(note)}` : ''}<br>`
    + `<span class="stamp">Arkivert ${at.slice(0, 10)}${by ? ` av ${escapeHtml(by)}` : ''}.`
    + `${successor ? ` Erstattet av: <code>${successor}</code>.` : ''}</span></div>`
}
