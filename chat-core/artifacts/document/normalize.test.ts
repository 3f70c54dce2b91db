/*
 * Exercises the document rules through normalizeArtifact and then their helpers directly: hashes,
 * clipping, outside resources, the page policy, CSV, product names and the menu. The shared `page`
 * and `plan` samples are spread into new objects, so that one case does not change the input of
 * another. Expected values are mostly written out in full, down to field order and Norwegian
 * messages, so a change of wording or order fails here even when the logic is intact.
 */
import { expect, test } from 'vitest'
import { moduleLabels, productAliases, productRegistry } from '../../../common/products.ts'
import { randomDocument } from '../testing/randomDocument.ts'
import { normalizeArtifact } from './normalize.ts'
import { artifactCsp, outsideResources } from './outside.ts'
import { menuModules, normalizeProduct, productLabel, productOfPath } from './products.ts'
import { tableCsv } from './table.ts'
import { clipText, sectionHash } from './text.ts'

/**
 * It names no format, so it is checked as html.
 */
const page = { title: 'Mål', content: '<p>Vi åpner i mai.</p>' }
/**
 * About the least that a plan may hold: without a task it would be refused, and a task needs both
 * an id and a title.
 */
const plan = { title: 'Plan', format: 'plan', tasks: [{ id: 'a', title: 'A' }] }
/**
 * A fixed moment, so that times filled in by the check can be compared to the millisecond.
 */
const now = new Date('2026-05-04T10:00Z')

test('a page says little, and the rest is filled in', () => {
  // The title loses its spaces, `unknown` is dropped, and `language` and `columns` vanish because
  // only the code and table formats carry them.
  const document = normalizeArtifact({ ...page, title: ' Mål ', unknown: 1, language: 'ts', columns: ['a'] }, now)
  // Comparing the JSON text pins the order of the fields and the absence of empty ones, which
  // toMatchObject would let pass.
  expect(JSON.stringify(document)).toBe(JSON.stringify({
    schema: 'zelto.artifact/v1',
    title: 'Mål',
    kind: 'document',
    format: 'html',
    summary: '',
    content: page.content,
    tasks: [],
  }))
  expect(normalizeArtifact(plan, now)).toMatchObject({
    kind: 'plan',
    content: '',
    tasks: [{ id: 'a', title: 'A', status: 'todo', detail: '' }],
  })
  // ' HMS' and 'hms' are the same tag once trimmed and put in lower case, so three entries become
  // two. The archive block gives no time and gets that of `now`.
  const archived = { ...page, status: 'archived', archive: { reason: 'done' }, tags: [' HMS', 'hms', 'Åpen'] }
  expect(normalizeArtifact(archived, now)).toMatchObject({
    archive: { reason: 'done', at: '2026-05-04T10:00:00.000Z' },
    tags: ['hms', 'åpen'],
  })
})

test('a checked document is checked again without a change, with its JSON in between', () => {
  // The seed goes into the failing document, so a failure can be repeated by calling
  // randomDocument with the same number.
  for (let seed = 0; seed < 150; seed += 1) {
    const document = normalizeArtifact(randomDocument(seed), now)
    const json = JSON.stringify(document)
    // The second check gets another clock on purpose: a time that the first one filled in must be
    // kept, or the two texts would differ.
    expect(JSON.stringify(normalizeArtifact(document, new Date()))).toBe(json)
    expect(JSON.stringify(normalizeArtifact(JSON.parse(json), new Date()))).toBe(json)
  }
})

// Each row breaks one rule, and some show which check comes first: 201 copies of one task fail on
// their number, not on their repeated id. In the last row, 2,100,000 times 'å' is within the limit
// for content, but takes 4,200,000 bytes in UTF-8, more than the 4,194,304 allowed for the whole
// document.
test.each<[unknown, string]>([
  [[], 'Artifact må være et objekt.'],
  [{ ...page, schema: 'zelto.artifact/v2' }, 'Ukjent artifact-format.'],
  [{ ...page, kind: 'plann' }, 'Ukjent artifact-type.'],
  [{ ...page, title: 'x'.repeat(301) }, 'title: forventet tekst på 1–300 tegn.'],
  [{ title: 'Tom', format: 'markdown', content: ' \n' }, 'content: forventet tekst på 1–8388608 tegn.'],
  [{ title: 'Plan', format: 'plan' }, 'En plan trenger minst én oppgave.'],
  [{ ...plan, tasks: Array(201).fill(plan.tasks[0]) }, 'En plan kan ha maksimalt 200 oppgaver.'],
  [{ ...plan, tasks: [{ id: 'a b', title: 'A' }] }, 'Oppgave-ID må være unik og bestå av bokstaver, tall, _ eller -.'],
  [{ ...plan, tasks: [plan.tasks[0], plan.tasks[0]] }, 'Oppgave-ID må være unik og bestå av bokstaver, tall, _ eller -.'],
  [{ ...plan, tasks: [{ id: 'a', title: 'A', updated_at: '2026-02-30' }] }, 'task.updated_at: forventet en ISO 8601-tid.'],
  [{ ...plan, tasks: [{ id: 'a', title: 'A', updated_at: 'mai 1' }] }, 'task.updated_at: forventet en ISO 8601-tid.'],
  [{ ...page, status: 'ferdig' }, 'status må være én av draft, active, superseded, archived.'],
  [{ ...page, status: 'archived' }, 'status «archived» trenger archive med en grunn (archive.reason).'],
  [{ ...page, archive: {} }, 'archive hører til status «archived». Sett status: archived, eller fjern archive.'],
  [{ ...page, status: 'archived', archive: { reason: 'done', superseded_by: 'https://x' } },
    'archive.superseded_by er en file_id eller en oppgavenøkkel, ikke en lenke.'],
  [{ ...page, tags: Array(13).fill('a') }, 'tags: maksimalt 12 merkelapper.'],
  [{ ...page, resource_links: [{ url: 'https://a:b@example.no' }] }, 'resource_links.url må være en http(s)-lenke.'],
  [{ ...page, script_hosts: ['HTTP://cdn.example.no'] }, 'script_hosts: bruk https-verter, én per oppføring.'],
  [{ ...page, script_hosts: ['a.no;connect-src', 'evil.example'] }, 'script_hosts: bruk https-verter, én per oppføring.'],
  [{ ...page, script_hosts: ['cdn.example.no/a.js'] }, 'script_hosts: bare vertsnavnet, ingen sti.'],
  [{ ...page, data: ['owner.salg'] }, 'data.bindings: «owner.salg» finnes ikke. Gyldige navn: owner.sources, owner.sales, '
    + 'owner.stock, owner.retention, owner.bestsellers, owner.channels, owner.finance, owner.ar_aging, owner.gl, '
    + 'owner.catalog, owner.logistics, owner.service.'],
  [{ ...page, area: 'a' }, 'area: et område hører til et produkt. Oppgi product også.'],
  [{ ...page, decisions: [{ id: 'b', decision: 'B', section_id: 's' }] },
    'decisions: «b» peker på seksjonen «s», som ikke finnes på siden.'],
  [{ ...page, relations: [{ target: 'Https://x' }] }, 'relations[0].target: oppgi en file_id eller en oppgavenøkkel, ikke en '
    + 'lenke. Lenker hører i resource_links.'],
  [{ ...page, sections: Array(1000).fill({}) }, 'sections: maksimalt 200 seksjoner.'],
  [{ ...page, sections: [{ id: 's', title: 'S', text: ' ' }] }, 'sections[0]: en seksjon trenger tekst eller innhold.'],
  [{ ...page, tabs: [{ id: 'doc', title: 'T', content: 'x' }] },
    'tabs[0].id: «doc» er reservert for sidens egen fane. Velg en annen ID.'],
  [{ ...page, tabs: [{ id: 't', title: 'Skisse', format: 'html', content: '<script src=https://a.no/x>' }] },
    'Fanen «Skisse» laster script fra a.no utenfra, og artifact-policyen blokkerer det — siden ville blitt tom. '
    + 'Legg ressursen inn i siden, eller oppgi verten i script_hosts.'],
  [{ ...page, format: 'code', language: 'c sharp' }, 'language må være et enkelt språknavn, som ts, python eller sql.'],
  [{ ...page, format: 'table' }, 'En tabell trenger 1–40 kolonner.'],
  [{ ...page, format: 'table', columns: ['a'], rows: [{ a: {} }] }, 'rows.a: forventet tekst på 1–2000 tegn.'],
  [{ ...page, format: 'markdown', content: 'å'.repeat(2_100_000) },
    'Artifacten er for stor. Bruk mindre innhold eller innebygde ressurser.'],
])('a document is refused in words that its writer can use: %#', (document, message) => {
  // An Error object makes toThrow compare the whole message; a plain string would also accept a
  // message that merely contains it.
  expect(() => normalizeArtifact(document)).toThrow(new Error(message))
})

// A date alone means midnight in UTC, but a date and time without an offset means the local time
// of the machine. That row therefore computes its expected value, where month 4 is May, and holds
// in whatever time zone the tests run. An offset is subtracted: 10:00:30,5 at -0130 becomes
// 11:30:30.500.
test.each([
  ['2026-05-04', '2026-05-04T00:00:00.000Z'],
  ['2026-05-04T10:00:30+02:00', '2026-05-04T08:00:30.000Z'],
  ['2026-05-04 10:00:30,5 -0130', '2026-05-04T11:30:30.500Z'],
  ['2026-05-04T10:00', new Date(2026, 4, 4, 10).toISOString()],
  ['20260504', '2026-05-04T00:00:00.000Z'],
  ['20260504T100030,5+0200', '2026-05-04T08:00:30.500Z'],
])('%s is the moment %s', (written, stored) => {
  expect(normalizeArtifact({ ...page, review_due: written }).review_due).toBe(stored)
})

// Writers return these as expected_hash, which applySectionOperations compares with the stored
// one. Another algorithm would make it refuse hashes that were handed out earlier.
test('hashes are those that writers send back', () => {
  expect(['', 'abc', '🙂'].map(sectionHash)).toEqual(['811c9dc501000193', '1a47e90bd08b9f87', '57a37a4b2c5b514b'])
})

test('a long text is cut before a character of two halves', () => {
  // The limit counts UTF-16 units, and the ellipsis comes on top of it. In 'aa🙂a' the third unit
  // is the first half of the emoji, so the cut moves back to two.
  expect(['aaa🙂', 'aa🙂a', '🙂🙂'].map(text => clipText(text, 3))).toEqual(['aaa…', 'aa…', '🙂…'])
})

// The port is part of the host, so a.no and a.no:8443 are listed apart. A `data-src` does not
// count, nor does a link whose rel is icon. The Norwegian sentence has the word import followed by
// a link, but the tag in between ends the statement. The last row shows scripts listed before
// style sheets, whatever their order in the markup.
test.each([
  ['<SCRIPT async src="https://a.no/x.js"></script><script src=//b.no></script>', 'script a.no'],
  ['<link href=\'https://a.no/x.css\' rel="preload stylesheet"><link rel=icon href=https://b.no/x>', 'stilark a.no'],
  ['<style>@import url( "https://a.no/x.css");@import "https://a.no:8443/y.css"</style>', 'stilark a.no, stilark a.no:8443'],
  ['import x from "https://a.no/x"\nimport "https://b.no/x"; fetch("https://c.no")', 'modul a.no, modul b.no'],
  ['<p>Vi driver import av fisk. <a href="https://a.no">Les mer</a>', ''],
  ['<script src="https://"></script><script data-src="https://a.no/x"></script>', ''],
  ['<link rel=stylesheet href=https://b.no/x><script src=https://a.no/x></script>', 'script a.no, stilark b.no'],
])('%s loads from outside: %s', (markup, expected) => {
  expect(outsideResources(markup).map(({ kind, host }) => `${kind} ${host}`).join(', ')).toBe(expected)
})

test('a named host widens the policy where scripts, styles, pictures and fonts come from', () => {
  // The content loads a script from the host, so this call would throw if script_hosts did not
  // allow it.
  const { script_hosts: hosts } = normalizeArtifact({
    ...page,
    content: '<script src="https://cdn.example.no/x.js"></script>',
    script_hosts: ['cdn.example.no'],
  })
  expect(artifactCsp(hosts)).toBe(
    "default-src 'none'; script-src 'unsafe-inline' https://cdn.example.no; style-src 'unsafe-inline' https://cdn.example.no; "
    + "img-src data: blob: https://cdn.example.no; font-src data: https://cdn.example.no; media-src data: blob:; "
    + "connect-src 'none'; worker-src 'none'; frame-src 'none'; object-src 'none'; base-uri 'none'; form-action 'none'",
  )
})

test('a table leaves as CSV that a spreadsheet reads', () => {
  // `annet` has no column and is left out, while the second row lacks a name and has a null price,
  // which leaves two empty cells and a lone comma.
  const table = normalizeArtifact({
    title: 'Priser',
    format: 'table',
    columns: ['navn', { key: 'pris', label: 'Pris, kr', numeric: true }],
    rows: [{ navn: 'Brød, "grovt"\nskivet', pris: 39.9, annet: 1 }, { pris: null }],
  })
  expect(tableCsv(table)).toBe('navn,"Pris, kr"\n"Brød, ""grovt""\nskivet",39.9\n,\n')
})

test('products and modules answer to their names, in whatever way somebody writes them', () => {
  // An entry added to or taken from one of these tables fails here until its number is updated.
  expect([productRegistry, productAliases, moduleLabels].map(table => Object.keys(table).length)).toEqual([16, 25, 23])
  for (const [key, label] of Object.entries({ ...moduleLabels, ...productRegistry })) {
    expect([key, label, label.toUpperCase(), ` ${label.replaceAll(' ', '-')} `].map(normalizeProduct)).toEqual(Array(4).fill(key))
    expect(productLabel(key)).toBe(label)
  }
  expect(Object.keys(productAliases).map(normalizeProduct)).toEqual(Object.values(productAliases))
  // The third spelling is an o followed by a separate combining mark, which must end up the same
  // as the ø in the second.
  expect(['customer_service', 'Lønn', 'Lo\u0308nn', '--Møter--'].map(normalizeProduct))
    .toEqual(['customerService', 'payroll', 'payroll', 'meetings'])
  // Plain objects inherit a `constructor`, so a lookup that did not ask for own keys would accept
  // this name.
  expect(() => normalizeProduct(' constructor ')).toThrow(
    `product: «constructor» finnes ikke i produktregisteret. Gyldige navn: ${Object.keys(productRegistry).join(', ')}, `
    + 'eller en menyseksjon fra artifacts_modules.',
  )
  // Blank folders are skipped, but the first one with a name decides alone: 'Diverse' is no
  // product, and 'Filer' after it is not tried.
  expect([[' ', 'Filer'], ['Diverse', 'Filer'], []].map(productOfPath)).toEqual(['drive', null, null])
})

test('the menu names the modules that it shows', () => {
  // The cast lets concat take an entry with a `hidden` field, which the type of the others lacks.
  const nav = ['sales', 'payroll', 'own', 'raw'].map(section => ({ section })).concat({ section: 'staff', hidden: true } as never)
  const sections = [
    { key: 'payroll' }, { key: 'sales', label: 'Salg Norge' }, { key: 'sales', label: 'To' }, { key: 'staff' }, {}, null,
    { key: 'own', labelKey: 'Egen' }, { key: 'raw', labelKey: 'nav.raw' },
  ]
  // The order is that of `sections`, not of `nav`. The first entry for a key wins, so 'To' is
  // ignored, and hidden or malformed entries are skipped. A labelKey serves as the name unless it
  // starts with 'nav.', which is an untranslated key.
  expect(menuModules({ nav, sections }).map(({ key, name }) => `${key}: ${name}`))
    .toEqual(['payroll: Lønn', 'sales: Salg Norge', 'own: Egen', 'raw: raw'])
  expect(() => menuModules({ nav })).toThrow('Zelto svarte uten en moduloversikt. Prøv å oppdatere.')
})
