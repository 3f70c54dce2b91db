/*
 * Pins down how automation settings are edited and how their channels, runs and failures are put
 * into words. The control helpers take a control with its present value and answer with the value
 * to send, where undefined means there is nothing to send. The channel lookups read one manifest,
 * and the text helpers turn run data into Norwegian sentences. Everything here is called directly
 * with plain objects, so the cases share no state and can run in any order.
 */
import { expect, test } from 'vitest'
import type { ServerControlSpec } from '../api/automations.ts'
import { ZeltoHttpError } from '../api/client.ts'
import { growthChannelFor, noticeChannelLabel, reportChannelFor } from './channels.ts'
import { addEntry, isChecked, removeEntry, stepNumber, toggleOption, typedNumber, valueText } from './controls.ts'
import { changeFailureText } from './failures.ts'
import {
  growthRunText, reportCoverageText, reportDateText, reportNextRunText, reportRunStatusText, reportRunText,
} from './texts.ts'

// A dot or space counts as a thousands separator only before groups of three digits: "1.000" is
// 1000, while "1.5" and "1.0000" lose their fraction and give 1. "10 20" is no such grouping and
// sends nothing. Neither does "10", which the field already holds, nor twenty nines, which is more
// than a number can hold exactly.
test.each([
  ['1 000', 1000], ['1\u00a0000', 1000], ['1.000', 1000], ['12 345 678 kr', 12_345_678], ['250 kr', 250], ['-5', -5],
  ['1.5', 1], ['1.0000', 1], ['10 20', undefined], ['abc', undefined], ['', undefined], ['10', undefined], ['9'.repeat(20), undefined],
])('"%s" in a number field that holds 10 sends %s', (typed, sent) => {
  expect(typedNumber({ value: 10 }, typed)).toBe(sent)
})

// Without a step of its own the control moves by an amount that grows with the value: 3 goes to 4,
// 20 to 25, 250 to 260, and 1000 down to 900. Stepping down ends at 0, so 3 with step 10 gives 0,
// and 0 itself sends nothing. A negative step is ignored. Typed text counts before the stored
// value if it is a number, and a stored value that isn't one counts as 0.
test.each([
  [{ value: 250 }, null, 1, 260], [{ value: 20 }, null, 1, 25], [{ value: 3 }, null, 1, 4], [{ value: 1000 }, null, -1, 900],
  [{ value: 0 }, null, -1, undefined], [{ value: 3, step: 10 }, null, -1, 0], [{ value: 3, step: -1 }, null, -1, 2],
  [{ value: 3 }, '7', 1, 8], [{ value: 3 }, 'sju', 1, 4], [{ value: 'mange' }, null, 1, 1],
] as const)('%o with %s in the field steps by %i to %s', (control, typed, direction, sent) => {
  expect(stepNumber({ step: undefined, ...control }, typed, direction)).toBe(sent)
})

test('lists take what is new, and only numbers where those are wanted', () => {
  const tags = { kind: 'tags', value: ['AI', '🥐'] }
  const numbers = { kind: 'numbers', value: [10_024, 7] }
  // Words are trimmed before they are compared, and doubles and blanks send nothing.
  expect([' test ', 'AI', '🥐', '  '].map(word => addEntry(tags, word))).toEqual([['AI', '🥐', 'test'], undefined, undefined, undefined])
  expect(['10 025', '1.000', '7', 'sju'].map(word => addEntry(numbers, word)))
    .toEqual([[10_024, 7, 10_025], [10_024, 7, 1000], undefined, [10_024, 7]])
  // Removal goes by position, so one of two equal words stays.
  expect(removeEntry({ kind: 'tags', value: ['to', 'to'] }, 1)).toEqual(['to'])
  expect(addEntry({ kind: 'tags', value: 'ikke en liste' }, 'ord')).toEqual(['ord'])
})

test('options are compared as texts, and a value of the wrong kind chooses nothing', () => {
  const [one, two] = [{ value: 1, label: 'Én' }, { value: 2, label: 'To' }] as const
  expect(isChecked({ kind: 'multi', value: ['1'] }, one)).toBe(true)
  // The stored "1" matches the option's 1 and is taken out; adding the other keeps the option's
  // own type, hence the mixed list.
  expect([one, two].map(option => toggleOption({ kind: 'multi', value: ['1'] }, option))).toEqual([[], ['1', 2]])
  expect(isChecked({ kind: 'choice', value: 1 }, one)).toBe(false)
  expect([null, true, ['a', 1], { fra: 7 }, 'x'].map(value => valueText({ value } as ServerControlSpec)))
    .toEqual(['—', 'På', 'a, 1', '{"fra":7}', 'x'])
})

test('the lists of the manifest name channels with and without their company', () => {
  // Ids stand here both bare and with the company in front, while the lookups below always ask
  // with it, so both spellings have to match.
  const manifest = {
    company: 'solbakken',
    menu: { tabs: [], drawer: [] } as never,
    templates: [],
    notice_channels: [{ conversation_id: 'a', source_label: 'Drift' }, { conversation_id: 'b' }],
    growth_channels: [{ conversation_id: 'solbakken:b' }],
    report_channels: [{ conversation_id: 'c', label: 'Turer i dag', enabled: true }],
    agents: [],
    vocabulary: {},
    features: {},
  }
  const answers = (id: string) =>
    [noticeChannelLabel, growthChannelFor, reportChannelFor].map(lookUp => lookUp(manifest, `solbakken:${id}`))
  // An unlabelled notice channel (b) and an unlisted one (d) both give an empty label. A growth
  // channel listed by id alone gets a default label and counts as off.
  expect(['a', 'b', 'c', 'd'].map(answers)).toEqual([
    ['Drift', undefined, undefined],
    ['', { label: 'Kundevekst', enabled: false }, undefined],
    ['', undefined, { label: 'Turer i dag', enabled: true }],
    ['', undefined, undefined],
  ])
})

test('a brief tells when it ran, when it runs, and what it covers', () => {
  // The time carries no zone and so is read as local, which keeps 07:00 the same wherever the test
  // runs.
  const run = { last_run_at: '2027-03-05T07:00:00', last_run_status: 'failed', last_error: 'Tom for tid' }
  expect(reportRunStatusText(run)).toBe('Siste kjøring 05.03. 07:00: feilet — Tom for tid')
  // A status without a translation is shown as it came, and an empty error takes its dash along.
  expect(reportRunStatusText({ ...run, last_run_status: 'ny', last_error: '' })).toBe('Siste kjøring 05.03. 07:00: ny')
  expect(reportRunStatusText({ ...run, last_run_at: '' })).toBe('Ikke kjørt ennå.')
  expect(reportNextRunText({ enabled: true, next_run_at: '' })).toBe('Ingen kjøring planlagt.')
  // Being paused goes before a planned time.
  expect(reportNextRunText({ enabled: false, next_run_at: run.last_run_at })).toBe('På pause.')
  expect(['', 'i morgen tidlig'].map(reportDateText)).toEqual(['—', 'i morgen tidlig'])
  expect(reportCoverageText({ compared_with: '2027-03-04T00:00', complete: false, own_time_unknown: 2, ai_status: 'fallback' }))
    .toBe('Dekning: sammenlignet med 04.03.; ufullstendig grunnlag; 2 saker uten ventetidsmåling; faktarapport — AI-vurderingen ble ikke godkjent.')
  // Parts with nothing to tell are left out, and with none left the heading goes too.
  expect(reportCoverageText({ compared_with: '', complete: true, own_time_unknown: 0, ai_status: '' })).toBe('')
  expect(reportRunText({ status: 'skipped', error: 'ingen kilder' })).toBe('Kjøringen hoppet over: ingen kilder.')
  expect(growthRunText({ last_run_on: '4. mars', sent: 3, summarised: 0, failed: 1 })).toBe('Siste kjøring 4. mars: 3 sendt, 1 feilet.')
})

test('failures are told in Norwegian, in the words of the server where it has some', () => {
  expect(changeFailureText(new ZeltoHttpError(429, 'rate_limited'), 'kjøringer')).toBe('For mange kjøringer på ett minutt — vent litt.')
  // The message of a failed request stays hidden; only an error text in the response body, as
  // below, is shown as it is.
  expect(changeFailureText(new ZeltoHttpError(0, 'fetch failed'), 'kjøringer')).toBe('Det gikk ikke. Prøv igjen.')
  const told = { error: 'Verdien passer ikke.' }
  expect(changeFailureText(new ZeltoHttpError(400, told.error, told), 'kjøringer')).toBe('Verdien passer ikke.')
})
