/*
 * Tests what is worked out between versions of a document: how two differ, what a new one would
 * lose, and whether the edits of two people can be joined. Most cases lay a few fields over one
 * plan, `base`, and normalise the result, so whole documents are compared. The merging of chapters
 * starts from a markdown text of its own, and its cases are mostly made by replacing words in it.
 * The templates are tested here too.
 */
import { expect, test } from 'vitest'
import { diffDocuments } from './diff.ts'
import { contentLosses } from './losses.ts'
import { mergeEdits } from './merge.ts'
import { normalizeArtifact } from './normalize.ts'
import { artifactTemplate } from './templates.ts'

/**
 * Counts from 0, so twenty lines end with «linje 19».
 */
const numbered = (count: number, name = 'linje') => Array.from({ length: count }, (_, index) => `${name} ${index}`)
const base = {
  title: 'Plan',
  format: 'plan',
  content: numbered(20).join('\n'),
  summary: `${'å'.repeat(79)}🙂 og mer`,
  tasks: numbered(8, 'Steg').map((title, index) => ({ id: `s${index}`, title })),
}
const document = normalizeArtifact(base)
/**
 * The spread is shallow: `tasks` in `more` replaces the whole list, so a case that changes one
 * step must bring the other seven along.
 */
const changed = (more: object) => normalizeArtifact({ ...base, ...more })

test('a diff names what differs, and nothing else', () => {
  // The same twenty lines in reverse, with a blank line in front and «linje 3» once more at the
  // end. The zeros expected show that order, blank lines and repeats don't count as a change of
  // the content.
  expect(diffDocuments(document, changed({ content: `\n${numbered(20).reverse().join('\n')}\nlinje 3` }))).toEqual({
    fields: {},
    steps: { added: [], removed: [], status: [], edited: [] },
    content: { added: 0, removed: 0 },
    progress: { before: { done: 0, total: 8 }, after: { done: 0, total: 8 } },
  })
  // The parts are given with as little as possible, so the differences expected below also show
  // what normalising fills in: `note` as the type of a section, `open` and `pending` for a change.
  const before = changed({
    sections: [{ id: 'a', title: 'A', text: 'a' }],
    decisions: [{ id: 'd', decision: 'D', evidence: ['x'] }],
    changes: [{ id: 'c' }],
    tabs: [{ id: 't', title: 'T', content: 't' }],
  })
  // Step `s0` is both renamed and finished, so it has to appear under `status` and under `edited`.
  // The seven other steps are gone and one is new, which makes the progress 1 of 2.
  const after = normalizeArtifact({
    ...before,
    owner: 'Kari',
    tags: ['ny'],
    tasks: [{ id: 's0', title: 'Nytt navn', status: 'done' }, { id: 'ny', title: 'Ny' }],
    sections: [{ id: 'b', title: 'B', text: 'b', type: 'design' }],
    decisions: [{ id: 'd', decision: 'D', evidence: ['y'] }],
    changes: [{ id: 'c', doc: 'manual' }],
    tabs: [{ id: 't', title: 'T', content: 'ny', updated_by: 'agent' }],
  })
  // `toMatchObject` looks only at what is named here, so the seven removed steps can be told by
  // their number alone.
  expect(diffDocuments(before, after)).toMatchObject({
    fields: { owner: { from: '', to: 'Kari' }, tags: { from: '', to: 'ny' } },
    steps: {
      added: [{ id: 'ny', title: 'Ny', status: 'todo' }],
      removed: { length: 7 },
      status: [{ id: 's0', title: 'Nytt navn', from: 'todo', to: 'done' }],
      edited: [{ id: 's0', title: 'Nytt navn' }],
    },
    sections: { added: [{ id: 'b', title: 'B', type: 'design' }], removed: [{ id: 'a', title: 'A', type: 'note' }], changed: [] },
    decisions: { added: [], removed: [], changed: [{ id: 'd', decision: 'D' }] },
    changes: { added: [], removed: [], documented: [{ id: 'c', from: 'pending', to: 'manual', state: 'open' }] },
    tabs: { added: [], removed: [], changed: [{ id: 't', title: 'T', by: 'agent' }] },
    progress: { before: { done: 0, total: 8 }, after: { done: 1, total: 2 } },
  })
  // With no earlier version, the title counts as changed from an empty text.
  expect(diffDocuments(null, after).fields).toMatchObject({ title: { from: '', to: 'Plan' } })
})

const section = (index: number) => ({ id: `d${index}`, title: `Del ${index}`, text: 'x' })
/**
 * A step with an owner, and below it an event by the same agent on that step. Two cases use them
 * together: an owner who vanishes without a trace is a loss, but one who goes with a `released`
 * event in the log is not.
 */
const held = { ...base.tasks[0], assignment: { agent: 'lisa', claimed_at: '2026-05-04T10:00Z' } }
const event = { at: '2026-05-04T10:00Z', agent: 'lisa', step: 's0' }
/**
 * All the rows are alike, so two such tables differ in nothing but their number of rows.
 */
const table = (rows: number) => ({ format: 'table', columns: ['a'], rows: Array(rows).fill({ a: 1 }) })

// Each case gives what is laid over `base` before and after, and the messages expected; an empty
// list means nothing worth telling. Some cases stand on either side of a limit: 12 of 20 lines
// gone is told, 12 of 30 is not, and 13 of 25 rows is told, 12 of 25 is not. Names are listed up
// to five, and then comes «…».
test.each<[object, object, string[]]>([
  [{}, { tasks: base.tasks.slice(7) }, ['7 steg forsvinner: «Steg 0», «Steg 1», «Steg 2», «Steg 3», «Steg 4» …']],
  [{}, { content: numbered(8).join('\n') }, ['12 av 20 innholdslinjer forsvinner']],
  [{ content: numbered(30).join('\n') }, { content: numbered(18).join('\n') }, []],
  [table(25), table(12), ['13 av 25 tabellrader forsvinner']],
  [table(25), table(13), []],
  [{ owner: 'Kari' }, { summary: '' }, [`summary tømmes («${'å'.repeat(79)}…»)`, 'owner tømmes («Kari»)']],
  [{ data: ['owner.gl', 'owner.sales'] }, { data: ['owner.gl'] }, ['1 levende tall forsvinner: owner.sales']],
  [{ resource_links: [{ url: 'https://a.no' }] }, {}, ['1 lenker til bevis forsvinner']],
  [{ sections: [0, 1, 2, 3, 4, 5].map(section), product: 'lønn', open_questions: ['?'] }, {},
    ['6 seksjoner forsvinner: «Del 0», «Del 1», «Del 2», «Del 3», «Del 4» …', 'produkttilhørigheten tømmes («Lønn»)',
      '1 åpne spørsmål forsvinner']],
  [{ decisions: [{ id: 'd', decision: `${'x'.repeat(59)}🙂` }], relations: [{ target: 'a' }] }, {},
    [`1 beslutning forsvinner: «${'x'.repeat(59)}»`, '1 relasjon forsvinner']],
  [{ changes: [{ id: 'a' }], doc_sync: 'ai' }, {},
    ['1 endring forsvinner fra feeden: «a»', 'doc_sync tømmes (siden sto på «ai»)']],
  [{ tasks: [held], activity: [event] }, { tasks: [base.tasks[0]] },
    ['1 steg mister eieren sin: «s0» (lisa)', '1 av 1 hendelser forsvinner fra sporet']],
  [{ tasks: [held], activity: [event] }, { tasks: [base.tasks[0]], activity: [{ ...event, event: 'released' }, event] }, []],
  [{ tabs: [{ id: 'a', title: 'A', content: numbered(20).join('\n') }, { id: 'b', title: 'B', content: 'b' }] },
    { tabs: [{ id: 'a', title: 'A', content: numbered(9).join('\n') }] },
    ['1 fane forsvinner: «B»', 'fanen «A» mister 11 av 20 linjer']],
])('what a new version would lose: %#', (before, after, losses) => {
  // Lists are compared in order, so the order of the messages is tested along with their words:
  // the summary comes before the owner, and steps without an owner before lost events.
  expect(contentLosses(changed(before), changed(after))).toEqual(losses)
})

test('every template is a whole document', () => {
  // A title of nothing but spaces counts as none, so the template's own is kept.
  expect(artifactTemplate('plan', ' ')).toMatchObject({ title: 'Ny oppgaveplan', kind: 'plan', tasks: { length: 3 } })
  expect(artifactTemplate('html', 'Kasse')).toMatchObject({ title: 'Kasse', kind: 'design', format: 'html' })
  expect(artifactTemplate('table')).toMatchObject({ title: 'Ny tabell', kind: 'data', rows: [{ navn: 'Første rad', verdi: 1 }] })
  // An inherited property name must be treated as any other unknown kind.
  expect(artifactTemplate('constructor')).toMatchObject({ title: 'Nytt dokument', format: 'markdown' })
})

/**
 * `with` and `toSpliced` answer new lists. Changing the list in place would alter `base` for every
 * case after it.
 */
const withTask = (index: number, change: object) => ({ tasks: base.tasks.with(index, { ...base.tasks[index]!, ...change }) })
const without = (index: number) => ({ tasks: base.tasks.toSpliced(index, 1) })
const withNew = (id: string) => ({ tasks: [...base.tasks, { id, title: id }] })

// `mine` and `theirs` both start from `document`, and `both` is the joined result, or null when
// they clash. Steps are joined field by field: a title from one and a status from the other fit
// together, two different statuses don't. A step changed by one and removed by the other clashes.
// New steps from both are kept, theirs before mine.
test.each<[what: string, mine: object, theirs: object, both: object | null]>([
  ['different fields', { summary: 'Min' }, { content: 'Din', owner: 'Kari' }, { summary: 'Min', content: 'Din', owner: 'Kari' }],
  ['the same field', { summary: 'Min' }, { summary: 'Din' }, null],
  ['the same field in the same way', { summary: 'Vår' }, { summary: 'Vår' }, { summary: 'Vår' }],
  ['different fields of a step', withTask(1, { title: 'Min' }), withTask(1, { status: 'done' }), withTask(1, { title: 'Min', status: 'done' })],
  ['the same field of a step', withTask(1, { status: 'doing' }), withTask(1, { status: 'done' }), null],
  ['a step that is gone', withTask(1, { title: 'Min' }), without(1), null],
  ['another step than the one that is gone', withTask(0, { title: 'Min' }), without(7), { tasks: withTask(0, { title: 'Min' }).tasks.slice(0, 7) }],
  ['new steps', withNew('min'), withNew('din'), { tasks: [...withNew('din').tasks, { id: 'min', title: 'min' }] }],
])('two people change %s', (_, mine, theirs, both) => {
  // The clashes expected in these cases carry an empty name, since none of them lies in a chapter
  // with a heading.
  expect(mergeEdits(document, changed(mine), changed(theirs))).toEqual(both ? { document: changed(both) } : { clash: '' })
})

/**
 * Has words before the first heading, two chapters at the top level and «Ovner» one level below
 * «Lokale». Each plain word stands here once, which matters because `replace` with a text changes
 * only the first place it finds.
 */
const begunText = 'Om planen\n\n# Lokale\n\nLeid\n\n## Ovner\n\nTo\n\n# Folk\n\nFire'
/** Each pair is a change of the text that both began with. */
const after = (...changes: [from: string, to: string][]) =>
  changes.reduce((text, [from, to]) => text.replace(from, to), begunText)
/**
 * «Fire» ends the text, so the new chapter comes last. Changes are made in turn, and a later one
 * can reach what an earlier one put in: ['Nytt', 'Gammelt'] after this one rewrites the new
 * chapter.
 */
const newChapter = (name: string): [string, string] => ['Fire', `Fire\n\n# ${name}\n\nNytt`]

// `both` is the joined text, or the clash with the heading it is reported under; an empty name
// stands for the words before the first heading. A chapter doesn't include the ones below it, so
// «Lokale» and «Ovner» can be changed by one person each. When both add a chapter at the end,
// theirs comes before mine. Changing a chapter that the other has removed or renamed clashes, and
// so does an opened code block that would swallow a chapter the other has touched.
test.each<[what: string, mine: string, theirs: string, both: string | { clash: string }]>([
  ['different chapters', after(['Leid', 'Kjøpt']), after(['Fire', 'Fem']), after(['Leid', 'Kjøpt'], ['Fire', 'Fem'])],
  ['a chapter and one below it', after(['Leid', 'Kjøpt']), after(['To', 'Tre']), after(['Leid', 'Kjøpt'], ['To', 'Tre'])],
  ['the same chapter', after(['To', 'Tre']), after(['To', 'En']), { clash: 'Ovner' }],
  ['the words before the first heading', after(['Om', 'Vår']), after(['planen', 'butikken']), { clash: '' }],
  ['a chapter and the order', after(['Leid', 'Kjøpt']), '# Folk\n\nFire\n\n# Lokale\n\nLeid', '# Folk\n\nFire\n\n# Lokale\n\nKjøpt'],
  ['the order, and add a chapter', 'Om planen\n\n# Folk\n\nFire\n\n# Lokale\n\nLeid\n\n## Ovner\n\nTo', after(newChapter('Kafé')), { clash: 'Kafé' }],
  ['the end, each with a new chapter', after(newChapter('Kafé')), after(newChapter('Lager')),
    after(['Fire', 'Fire\n\n# Lager\n\nNytt\n\n# Kafé\n\nNytt'])],
  ['the end, with the same new chapter', after(newChapter('Kafé')), after(newChapter('Kafé'), ['Nytt', 'Gammelt']), { clash: 'Kafé' }],
  ['the last chapter, and add one after it', after(['Fire', 'Fem  ']), after(newChapter('Kafé')), after(newChapter('Kafé'), ['Fire', 'Fem'])],
  ['a chapter that the other has removed', after(['To', 'Tre']), after(['## Ovner\n\nTo\n\n', '']), { clash: 'Ovner' }],
  ['a chapter that the other has renamed', after(['To', 'Tre']), after(['## Ovner', '## Steinovner']), { clash: 'Ovner' }],
  ['where a paragraph stands, each to another place', after(['Leid\n\n', ''], ['To', 'To\n\nLeid']), after(['Leid\n\n', ''], ['Fire', 'Fire\n\nLeid']),
    { clash: 'Lokale' }],
  ['a chapter, and begin code that swallows the next', after(['To', '```\nTo']), after(['Fire', 'Fem']), { clash: 'Folk' }],
  ['a chapter, and begin code before a new one', after(['Fire', '```\nFire']), after(newChapter('Kafé')), { clash: 'Kafé' }],
  ['chapters of which two are called the same', after(['Leid', 'Kjøpt'], ['# Folk', '# Lokale']), after(['To', 'Tre']),
    after(['Leid', 'Kjøpt'], ['# Folk', '# Lokale'], ['To', 'Tre'])],
  ['the end, one below the last chapter', after(['Fire', 'Fire\n\n## Vakter\n\nNye']), after(newChapter('Kafé')),
    after(['Fire', 'Fire\n\n## Vakter\n\nNye\n\n# Kafé\n\nNytt'])],
  ['a name, and add a chapter above it', after(['# Folk', '# Kafé\n\nNytt\n\n# Folk']), after(['# Folk', '# Ansatte']),
    after(['# Folk', '# Kafé\n\nNytt\n\n# Ansatte'])],
  ['a name, and add a chapter below it', after(['# Folk', '# Ansatte']), after(newChapter('Kafé')), after(['# Folk', '# Ansatte'], newChapter('Kafé'))],
  ['a name, and the place of that chapter', after(['# Folk', '# Ansatte']), '# Folk\n\nFire\n\nOm planen\n\n# Lokale\n\nLeid\n\n## Ovner\n\nTo',
    { clash: 'Folk' }],
  ['a chapter into two, and add one after it', after(['Leid', '## Leie\n\nLeid']), after(['Leid', 'Leid\n\n## Pris\n\nHøy']), { clash: 'Pris' }],
  ['two chapters into one, and add one between them', after(['# Folk\n\n', '']), after(['# Folk', '# Kafé\n\nNytt\n\n# Folk']), { clash: 'Kafé' }],
  ['where a chapter stands, and remove it', after(['## Ovner', '# Ovner']), after(['## Ovner\n\nTo\n\n', '']), { clash: 'Ovner' }],
  ['a chapter, and begin one that has no name yet', after(['Leid', 'Leid\n\n## ']), after(['Fire', 'Fem']), after(['Leid', 'Leid\n\n## '], ['Fire', 'Fem'])],
  ['the same words, and a chapter each', after(['Om', 'Om hele'], ['Leid', 'Kjøpt']), after(['Om', 'Om hele'], ['Fire', 'Fem']),
    after(['Om', 'Om hele'], ['Leid', 'Kjøpt'], ['Fire', 'Fem'])],
  ['a chapter, and go on from that', after(['Leid', 'Kjøpt']), after(['Leid', 'Kjøpt'], ['Fire', 'Fem']).replaceAll('\n', '\r\n'),
    after(['Leid', 'Kjøpt'], ['Fire', 'Fem']).replaceAll('\n', '\r\n')],
  ['where a paragraph stands, and remove it', after(['Leid\n\n', ''], ['To', 'To\n\nLeid']), after(['Leid\n\n', '']), { clash: 'Lokale' }],
  ['line ends of another system', after(['Leid', 'Kjøpt']), after(['Fire', 'Fem']).replaceAll('\n', '\r\n'), after(['Leid', 'Kjøpt'], ['Fire', 'Fem'])],
])('two people change %s', (_, mine, theirs, both) => {
  // The expected text goes through the same normalising as the three versions, so whatever that
  // does to a text is the same on both sides of the comparison.
  const written = (content: string) => normalizeArtifact({ title: 'Plan', format: 'markdown', content })
  // A text stands for a merge that succeeds. An object is the clash itself and is compared as it
  // is.
  expect(mergeEdits(written(begunText), written(mine), written(theirs)))
    .toEqual(typeof both === 'string' ? { document: written(both) } : both)
})

test('a log with chapters of one name takes a new one from each, but not when one of the old ones goes', () => {
  // A text that starts with # is a heading by itself; any other is put under the heading «Notat».
  // Two plain texts thus give two chapters of the same name.
  const log = (...texts: string[]) =>
    normalizeArtifact({ title: 'Logg', format: 'markdown', content: texts.map(text => (text.startsWith('#') ? text : `# Notat\n\n${text}`)).join('\n\n') })
  const begun = log('Ovn', 'Mel')
  // Both old chapters are still there on each side, so the shared name does no harm: their change
  // of the first one is kept, and the new chapters follow, theirs before mine.
  expect(mergeEdits(begun, log('Ovn', 'Mel', '# Mai'), log('Ovner', 'Mel', '# Juni'))).toEqual({ document: log('Ovner', 'Mel', '# Juni', '# Mai') })
  // Mine has only one «Notat» left, and the name doesn't tell which of the two it is. The expected
  // answer is a clash at their new chapter, not a guess.
  expect(mergeEdits(begun, log('Mel', '# Mai'), log('Ovn', 'Mel', '# Juni'))).toEqual({ clash: 'Juni' })
})

test('what isn\'t markdown is one whole: half a change of it may draw nothing', () => {
  const written = (content: string) => normalizeArtifact({ title: 'Side', format: 'html', content })
  // In markdown these would be two chapters, changed by one person each, much like the cases above
  // that can be joined. As html the lines with # mean nothing, so two different edits of the
  // content clash, with no heading to name.
  const [begun, mine, theirs] = ['# A\na\n# B\nb', '# A\n1\n# B\nb', '# A\na\n# B\n2'].map(written)
  expect(mergeEdits(begun!, mine!, theirs!)).toEqual({ clash: '' })
})
