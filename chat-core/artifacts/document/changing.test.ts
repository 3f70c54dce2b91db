/*
 * Tries out the ways in which a page is read and changed piece by piece: sections, tabs, steps
 * with leases and the feed of code changes. Two pages, `notes` and `plan`, are built once and
 * shared by the tests, so every operation has to return a new document and leave the one it got
 * alone. Most times are given by hand on one fixed day, which makes leases and stamps predictable.
 * Refusals are compared with their code and fields, as callers act on these and not just on the
 * message.
 */
import { expect, test } from 'vitest'
import { boardOf } from './board.ts'
import { changeSummary, changeVerdict, markDocumented, upsertChange } from './changes.ts'
import { manifestWithTabs } from './manifest.ts'
import { normalizeArtifact } from './normalize.ts'
import { applySectionOperations, readSections, type SectionOperation } from './sections.ts'
import { claimStep, leaseState, nextFreeStep, progressStep, releaseStep } from './steps.ts'
import { applyTabOperations, readTabs, type TabOperation } from './tabs.ts'
import type { ArtifactDocument } from './types.ts'

/**
 * Takes hours and minutes in UTC, so the results don't depend on where the tests run.
 */
const at = (clock: string) => new Date(`2026-05-04T${clock}Z`)
/** What a refusal says, with its code and fields. */
function refusalOf(act: () => unknown): object {
  // The message of an error isn't enumerable and would be lost in a spread, so it is copied by
  // name; code, holder and the like come along by themselves.
  try {
    act()
  } catch (error) {
    return { message: (error as Error).message, ...(error as object) }
  }
  // Stands outside the `try`, or the `catch` would take it for the refusal that was looked for.
  throw new Error('Nothing was refused')
}

/**
 * Each part has its use: the `ø` takes two bytes, which keeps characters and bytes apart, `skisse`
 * has content but no text, and `kart` already carries the name of a writer.
 */
const notes = normalizeArtifact({
  title: 'Åpning',
  format: 'markdown',
  content: 'Alt om åpningen.',
  sections: [
    { id: 'maal', title: ' Mål ', text: 'Vi åpner i mai.', reviewed_at: '2026-05-01' },
    { id: 'skisse', type: 'prototype', title: 'Skisse', content: '<b>Hei</b>' },
    { id: 'lang', title: 'Lang', text: 'ø'.repeat(20_000), summary: 'Mye' },
  ],
  tabs: [
    { id: 'notater', title: 'Notater', content: '- a\n- b' },
    { id: 'kart', title: 'Kart', format: 'svg', content: '<svg/>', updated_by: 'agent/1', updated_at: '2026-05-04T09:30Z' },
  ],
})

test('sections are read within a budget, and never half a character', () => {
  // The budget of 3000 tokens cuts at 12,000 characters, four to a token, while the estimate goes
  // by bytes: 24,000 / 4 = 6000. An id that is asked for twice counts twice in `requested` but is
  // returned once.
  const { sections, citations, ...rest } = readSections(notes, { section_ids: ['lang', 'lang', 'borte'], revision: 4 })
  expect(sections).toEqual([{
    id: 'lang', type: 'note', title: 'Lang', hash: notes.sections![2]!.hash, text: 'ø'.repeat(12_000),
    truncated: true, bytes_total: 40_000, bytes_returned: 24_000,
  }])
  expect(citations).toEqual([{ section_id: 'lang', title: 'Lang', hash: sections[0]!.hash, revision: 4 }])
  expect(rest).toMatchObject({
    requested: 3, returned: 1, missing: ['borte'], truncated: true, next_cursor: 'lang', tokens_estimated: 6000, budget: 3000,
  })
  // Budgets are kept within 100 and 20,000 instead of being refused, and a text such as «500»
  // gives the usual 3000.
  const budgetOf = (tokens: unknown) => readSections(notes, { max_tokens: tokens }).budget
  expect([50, 99_999, 3000.5, '500'].map(budgetOf)).toEqual([100, 20_000, 3000, 3000])
  const all = readSections(notes)
  expect([all.returned, all.next_cursor]).toEqual([2, 'lang'])
  expect(refusalOf(() => readSections(notes, { section_ids: ['maal'], cursor: 'lang' })))
    .toEqual({ message: 'cursor: «lang» er ikke blant seksjonene som ble spurt om.' })
  // Each smile takes two code units. The `a` in front shifts them, so the limit of 400 falls in
  // the middle of the 200th: 1 + 199 × 2 = 399 fits, and one more would make 401.
  const smile = normalizeArtifact({ ...notes, sections: [{ id: 's', title: 'S', text: `a${'🙂'.repeat(300)}` }] })
  expect(readSections(smile, { max_tokens: 100 }).sections[0]!.text).toBe(`a${'🙂'.repeat(199)}`)
})

test('sections change one by one, each under the hash that its writer has read', () => {
  const [goal] = notes.sections!
  // Written out, so that a change in how hashes are made shows up here. Hashes that writers have
  // read earlier would no longer match after it.
  expect(goal!.hash).toBe('32048ef696023efc')
  // Without `op`, a known id is changed and an unknown one added. `changed` follows the order of
  // the operations, whereas the new section comes last on the page. Appending puts a blank line
  // between old and new text, but none where there was no text before.
  const { document, changed } = applySectionOperations(notes, [
    { op: 'append', id: 'maal', text: 'Nytt avsnitt', expected_hash: goal!.hash },
    { id: 'ny', title: 'Ny', text: 'Ny tekst' },
    { op: 'remove', id: 'lang' },
    { op: 'append', id: 'skisse', text: 'Tekst' },
  ])
  expect(document.sections!.map(({ id, text }) => [id, text])).toEqual([
    ['maal', 'Vi åpner i mai.\n\nNytt avsnitt'], ['skisse', 'Tekst'], ['ny', 'Ny tekst'],
  ])
  expect(document.sections![0]!.hash).toBe('cee5db4e5a0b1000')
  expect(changed.map(({ id, op }) => `${op} ${id}`)).toEqual(['append maal', 'add ny', 'remove lang', 'append skisse'])
  // The title is part of the hash, and fields that the operation doesn't name, such as
  // `reviewed_at`, are left as they were.
  const retitled = applySectionOperations(notes, [{ id: 'maal', title: 'Målet', expected_hash: goal!.hash }])
  expect(retitled.document.sections![0]).toEqual({ ...goal, title: 'Målet', hash: expect.not.stringMatching(goal!.hash) })
})

// The second and third case differ in the hash alone: with one, a section that is gone counts as
// changed since it was read; without one, the answer is how to make it. In the last case an empty
// text counts as given, and it is the finished section that is refused.
test.each<[SectionOperation, string]>([
  [{ id: 'maal', expected_hash: 'gammel' }, 'section_operations[0]: seksjonen «maal» har endret seg siden du leste den '
    + '(hash 32048ef696023efc). Les seksjonen igjen før du skriver.'],
  [{ id: 'borte', expected_hash: 'gammel' }, 'section_operations[0]: seksjonen «borte» har endret seg siden du leste den '
    + '(seksjonen finnes ikke). Les seksjonen igjen før du skriver.'],
  [{ id: 'borte', op: 'append', text: 'x' },
    'section_operations[0]: kan ikke legge til i «borte», som ikke finnes. Bruk op=set for en ny seksjon.'],
  [{ id: 'maal', text: '' }, 'sections[0]: en seksjon trenger tekst eller innhold.'],
])('a section is left alone: %j', (operation, message) => {
  // An Error as the expected value demands the whole message, where a plain string would settle
  // for a part of it.
  expect(() => applySectionOperations(notes, [operation])).toThrow(new Error(message))
})

test('tabs change one by one, with the name of who wrote them last', () => {
  const [list] = notes.tabs!
  expect(list!.hash).toBe('7d82cfbcfacccb14')
  // The result is normalized once more, so the tabs are compared in the form a stored page has.
  const change = (operations: TabOperation[], agent?: string) => {
    const { document, changed } = applyTabOperations(notes, operations, { agent, at: at('10:00') })
    return { tabs: normalizeArtifact(document).tabs!, changed }
  }
  // A list goes on with a single line break, so that it stays one list. Ordinary text after it
  // gets a blank line, and svg a single break again.
  const grown = change([{ op: 'append', id: 'notater', content: '- c', expected_hash: list!.hash }], 'agent/2').tabs[0]!
  expect(grown).toEqual({
    ...list, content: '- a\n- b\n- c', hash: '0553304c953bb8c0', updated_by: 'agent/2', updated_at: '2026-05-04T10:00:00.000Z',
  })
  expect(change([{ op: 'append', id: 'notater', content: 'Slutt' }]).tabs[0]!.content).toBe('- a\n- b\n\nSlutt')
  expect(change([{ op: 'append', id: 'kart', content: '<g/>' }]).tabs[1]).toMatchObject({ content: '<svg/>\n<g/>' })
  // A write without an agent takes the old name away, or `agent/1` would be named for something it
  // didn't write.
  expect(change([{ op: 'append', id: 'kart', content: '<g/>' }]).tabs[1]).not.toHaveProperty('updated_by')
  expect(change([{ op: 'remove', id: 'kart' }, { id: 'ny', title: 'Ny', content: 'x' }]).changed)
    .toEqual([{ id: 'kart', op: 'remove' }, { id: 'ny', op: 'add' }])
  // Both operations carry the hash that was read before the call, and the second passes although
  // the first has changed the tab: a writer isn't stopped by its own guarded change.
  expect(change([{ op: 'append', id: 'notater', content: 'x', expected_hash: list!.hash },
    { id: 'notater', content: 'y', expected_hash: list!.hash }]).tabs[0]!.content).toBe('y')
  expect(refusalOf(() => change([{ id: 'kart', expected_hash: 'gammel' }]))).toEqual({
    message: 'Fanen «Kart» ble endret av agent/1 2026-05-04 09:30 etter at du leste den. '
      + `Les fanen på nytt (hash ${notes.tabs![1]!.hash}) før du skriver.`,
    code: 'tab_moved',
    tab: 'kart',
    holder: { id: 'agent/1' },
  })
  // The counterpart: here the first operation has no hash, and the guarded one after it is refused
  // even though the content was set to what it already was.
  expect(refusalOf(() => change([{ id: 'notater', content: '- a\n- b' }, { op: 'append', id: 'notater', content: 'x',
    expected_hash: list!.hash }]))).toMatchObject({ code: 'tab_moved' })
  expect(refusalOf(() => change([{ id: 'ny', title: 'Ny' }])))
    .toEqual({ message: 'tab_operations[0]: en ny fane trenger title og content.' })
  expect(readTabs(notes, { tab_ids: ['kart', 'borte'] })).toMatchObject({
    tabs: [{ id: 'kart', bytes: 6, content: '<svg/>' }], requested: 2, returned: 1, missing: ['borte'],
  })
})

test('the manifest tells what there is without its texts', () => {
  // Sizes are in bytes: «Vi åpner i mai.» has 15 characters but 16 bytes, hence 4 tokens. For
  // `skisse` the content is counted.
  const manifest = manifestWithTabs(notes, { revision: 3 })
  expect(manifest).toMatchObject({
    contract: 2,
    revision: 3,
    sections: [{ id: 'maal', bytes: 16, tokens_estimated: 4 }, { id: 'skisse', bytes: 10 }, { id: 'lang', bytes: 40_000 }],
    body: 'sections',
    body_tab: 'Dokument',
    tabs: [{ id: 'notater', bytes: 7 }, { id: 'kart', updated_by: 'agent/1' }],
  })
  // The long section alone has 20,000 characters, so this fails if its text slips in under any
  // field, also one not listed above.
  expect(JSON.stringify(manifest).length).toBeLessThan(1500)
})

const plan = normalizeArtifact({
  title: 'Plan',
  format: 'plan',
  tasks: [{ id: 'a', title: 'Leie lokale' }, { id: 'b', title: 'Kjøpe ovn', status: 'blocked' }, { id: 'c', title: 'Ansette' }],
})
/**
 * `more` is spread last, so a test can replace any of the usual values.
 */
const claim = (document: ArtifactDocument, agent: string, clock: string, more = {}) =>
  claimStep(document, { step: 'a', agent, at: at(clock), ...more })
const newest = ({ activity = [] }: ArtifactDocument) => `${activity[0]!.event} ${activity[0]!.agent!.id}: ${activity[0]!.note ?? ''}`

test('a step belongs to one agent at a time, until its lease runs out', () => {
  const held = claim(plan, 'lisa', '10:00', { note: 'Ringer utleier' })
  expect(held.tasks[0]).toMatchObject({ status: 'doing', assignment: { lease_until: '2026-05-04T10:45:00.000Z' } })
  // At 10:30 the lease of 45 minutes from 10:00 still runs. One minute after its end, at 10:46,
  // the same claim goes through as a handover.
  expect(refusalOf(() => claim(held, 'omar', '10:30'))).toEqual({
    message: '«Leie lokale» holdes av lisa siden 10:00 (festet varer til 10:45).',
    code: 'held',
    holder: { id: 'lisa' },
    step: 'a',
    lease_until: '2026-05-04T10:45:00.000Z',
  })
  expect(newest(claim(held, 'omar', '10:46'))).toBe('handover omar: Overtok fra lisa (festet var utløpt).')
  expect(newest(claim(held, 'omar', '10:30', { steal: true, note: 'Haster' })))
    .toBe('handover omar: Overtok fra lisa (overstyrt). Haster')
  // A holder who claims again keeps the first `claimed_at`, while the lease runs from now: 10:40 +
  // 30 minutes = 11:10. Minutes may come as text, and the earlier note is gone since no new one
  // was given.
  expect(claim(held, 'lisa', '10:40', { lease_minutes: '30' }).tasks[0]!.assignment).toEqual({
    agent: { id: 'lisa' }, claimed_at: '2026-05-04T10:00:00.000Z', lease_until: '2026-05-04T11:10:00.000Z',
  })
  // 0 and 721 lie just outside the range. Unlike the reading budget, a lease out of range is
  // refused and not adjusted.
  for (const minutes of [0, 721, 'abc']) {
    expect(refusalOf(() => claim(plan, 'lisa', '10:00', { lease_minutes: minutes })))
      .toEqual({ message: 'lease_minutes må være mellom 1 og 720.' })
  }
  expect(refusalOf(() => claimStep(plan, { step: 'd', agent: 'lisa' })))
    .toEqual({ message: 'Ukjent steg: «d». Stegene på siden er: a, b, c.' })
  // `a` is held and `b` is blocked, which leaves `c`.
  expect(nextFreeStep(held, { now: at('10:10') })?.id).toBe('c')
})

test('only its holder moves a held step, and anybody may say something', () => {
  const held = claim(plan, 'lisa', '10:00')
  // Each report starts from the same `held` page, so none of them builds on the one before.
  const report = (agent: string, clock: string, more: object) => progressStep(held, { step: 'a', agent, at: at(clock), ...more })
  expect(refusalOf(() => report('omar', '10:10', { status: 'done' }))).toMatchObject({
    message: '«Leie lokale» holdes av lisa; ta det over med claim --steal før du endrer status.', code: 'held',
  })
  // A note from somebody else changes neither holder nor lease; a report from the holder, even an
  // empty one, renews it: 10:30 + 45 minutes = 11:15.
  expect(report('omar', '10:10', { note: 'Ser bra ut' }).tasks[0]!.assignment).toEqual(held.tasks[0]!.assignment)
  // After 10:45 others may change the status as well, but that alone doesn't make the step theirs.
  expect(report('omar', '10:50', { status: 'todo' }).tasks[0]).toMatchObject({ status: 'todo', assignment: { agent: { id: 'lisa' } } })
  expect(report('lisa', '10:30', { detail: '' }).tasks[0]!.assignment!.lease_until).toBe('2026-05-04T11:15:00.000Z')
  const done = report('lisa', '10:30', { status: 'done' })
  expect(done.tasks[0]).not.toHaveProperty('assignment')
  expect(newest(done)).toBe('finished lisa: Status: done.')
  expect(refusalOf(() => claim(done, 'omar', '11:00'))).toMatchObject({ code: 'done' })
  // Taking over a finished step doesn't open it again.
  expect(claim(done, 'omar', '11:00', { steal: true }).tasks[0]!.status).toBe('done')

  expect(refusalOf(() => releaseStep(held, { step: 'a', agent: 'omar' }))).toMatchObject({ code: 'held' })
  expect(newest(releaseStep(held, { step: 'a', agent: 'omar', force: true, at: at('10:20') }))).toBe('released omar: Frigjort fra lisa.')
  // Without an agent there is nobody to compare with the holder, and the step is released.
  expect(releaseStep(held, { step: 'a' }).tasks[0]).toMatchObject({ status: 'todo' })
  expect(refusalOf(() => releaseStep(plan, { step: 'a' }))).toEqual({ message: '«Leie lokale» holdes ikke av noen.', code: 'free', step: 'a' })
})

test('the board counts a step whose lease ran out as stale, and as free when it still waits', () => {
  // Put together by hand, with a lease that ended long before the board's 10:30.
  const waiting = { ...plan.tasks[2]!, assignment: { agent: { id: 'omar' }, claimed_at: '2026-05-04T08:00:00.000Z', lease_until: '2026-05-04T08:45:00.000Z' } }
  const board = boardOf({ ...claim(plan, 'lisa', '10:00'), tasks: [...claim(plan, 'lisa', '10:00').tasks.slice(0, 2), waiting] }, { now: at('10:30') })
  // `c` counts as both stale and free, so held, stale, free and blocked add up to 4 for three
  // steps.
  expect(board).toMatchObject({ total: 3, done: 0, held: 1, stale: 1, free: 1, blocked: 1, agents: ['lisa'] })
  expect(board.steps.map(({ lease, held_minutes: minutes }) => [lease, minutes])).toEqual([['held', 30], ['free', undefined], ['expired', 150]])
  // A time that can't be read counts as run out, so that it can't keep a step held for good.
  expect(leaseState({ ...waiting.assignment, lease_until: 'x' })).toBe('expired')
})

test('a change keeps its documentation mark until its code moves on', () => {
  const pullRequest = { id: 'zelto/web#7', title: 'Kasse', sha: 'ABCDEF0', commits: [{ sha: 'abcdef0', message: 'Ny kasse\n\nMer' }] }
  const recorded = upsertChange(notes, pullRequest)
  expect(recorded.changes![0]).toMatchObject({ state: 'open', doc: 'pending', sha: 'abcdef0', commits: [{ message: 'Ny kasse' }] })
  const documented = markDocumented(recorded, 'zelto/web#7', { at: at('10:00') })
  expect(documented.changes![0]).toMatchObject({ doc: 'updated', documented_sha: 'abcdef0' })
  // Starts from the documented page each time, with only the id and what the case is about.
  const again = (change: object) => upsertChange(documented, { id: 'zelto/web#7', ...change }).changes![0]
  // The title is emptied because it is always written, while the commits, which are left out,
  // stay.
  expect(again({ sha: 'abcdef0' })).toMatchObject({ doc: 'updated', documented_sha: 'abcdef0', title: '', commits: [{}] })
  // The mark falls back to pending, but the sha that the page was last written for is still known.
  // A new state with the same sha is enough too, and a mark that is given wins over both.
  expect(again({ sha: 'abcdef1' })).toMatchObject({ doc: 'pending', documented_sha: 'abcdef0' })
  expect(again({ sha: 'abcdef0', state: 'merged' })).toMatchObject({ doc: 'pending' })
  expect(again({ sha: 'abcdef1', doc: 'skipped' })).toMatchObject({ doc: 'skipped' })
  expect(refusalOf(() => markDocumented(recorded, 'x'))).toEqual({ message: 'changes: «x» finnes ikke på siden.' })
})

test.each<[string[], string]>([
  [[], 'Ingen endringer er registrert på denne siden ennå.'],
  [['updated'], 'Dokumentet er à jour med den ene registrerte endringen.'],
  [['pending'], '1 av 1 endring er ikke skrevet inn i dokumentet ennå.'],
  [['pending', 'failed', 'updated'], '1 av 3 endringer kunne ikke dokumenteres automatisk.'],
  [['updated', 'skipped', 'manual'], 'Dokumentet er à jour med alle 3 registrerte endringer.'],
])('changes that are %j', (marks, verdict) => {
  // Marks are all that differ here; skipped and manual ones count as dealt with.
  const changes = marks.map((doc, index) => ({ id: `${index}`, doc }))
  expect(changeVerdict(changeSummary(normalizeArtifact({ ...notes, changes })))).toBe(verdict)
})
