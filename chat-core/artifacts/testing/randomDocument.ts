import { moduleLabels, productRegistry } from '../../../common/products.ts'
import {
  activityEvents, archiveReasons, changeKinds, changeStates, documentationMarks, formats, kinds, liveDataBindings,
  relationKinds, resourceLinkKinds, sectionTypes, syncModes, tabFormats, taskStatuses,
} from '../document/types.ts'

/** A document as a writer could send it, with anything that the rules allow. The same seed gives the same document. */
export function randomDocument(seed: number): Record<string, unknown> {
  let state = seed + 1
  const random = (below: number) => {
    state = Math.imul(state ^ (state >>> 15), 0x2c1b3c6d) + 0x9e3779b9
    return ((state ^ (state >>> 13)) >>> 0) % below
  }
  const one = <T>(values: readonly T[]) => values[random(values.length)]!
  const maybe = <T>(make: () => T) => one([make, make, () => undefined, () => null])()
  const some = <T>(most: number, make: (index: number) => T) =>
    Array.from({ length: random(most + 1) }, (_, index) => make(index))
  const text = (most = 8) => `${some(most, () => one(PIECES)).join('')}x${one(['', ' ', '\n'])}`
  const short = () => text(1)
  const id = (index: number) => `${one(['a', 'B', '7'])}${index}${one(['', '_x', '-y'])}`
  const time = () => one([
    '2026-05-04', '2026-05-04T10:00', '2026-05-04 10:00:30,5 +02', '2025-12-31T23:59:59.999-1130', '9999-12-31T01:00Z', '',
  ])
  const agent = () => one([() => id(1), () => ({ id: id(2), name: maybe(short), kind: maybe(short), session: maybe(short) })])()
  const sections = some(5, index => ({
    id: ` ${id(index)}`,
    type: maybe(() => one(sectionTypes)),
    title: text(),
    summary: maybe(text),
    text: text(),
    content: maybe(text),
    reviewed_at: maybe(time),
  }))
  const format = one(formats)
  const status = one(['draft', 'archived', undefined])
  const linkLabel = one([short(), '', undefined])
  return {
    title: text(),
    format,
    kind: maybe(() => one(kinds)),
    summary: maybe(text),
    content: text(30),
    tasks: [{ id: 'one', title: text() }, ...some(4, index => ({
      id: id(index),
      title: text(),
      status: maybe(() => one(taskStatuses)),
      detail: maybe(text),
      updated_at: maybe(time),
      assignment: maybe(() => ({ agent: agent(), claimed_at: one(['2026-05-04T10:00Z', '']), note: maybe(text) })),
    }))],
    task_key: maybe(() => ' ZEL-1 '),
    epic: maybe(short),
    owner: maybe(short),
    status,
    archive: status === 'archived' ? { reason: one(archiveReasons), note: maybe(text), at: maybe(time) } : undefined,
    tags: some(12, () => one(['Åpen', ' ÅPEN ', 'İstanbul', 'ΟΔΟΣ', 'hms'])),
    resource_links: some(3, () => ({
      kind: maybe(() => one(resourceLinkKinds)),
      url: `https://example.no/${'a'.repeat(random(400))}?b=1&c`,
      label: linkLabel,
    })),
    script_hosts: maybe(() => ['cdn.example.no', 'HTTPS://Æøå.example.no:8443/']),
    data: maybe(() => some(4, () => one(liveDataBindings))),
    product: one([...Object.values(productRegistry), ...Object.values(moduleLabels), ...Object.keys(moduleLabels)]),
    area: maybe(() => id(1)),
    sections,
    decisions: some(3, index => ({
      id: id(index),
      decision: text(),
      rejected_options: some(2, () => one([text(), { option: text(), why: maybe(text) }])),
      evidence: some(2, () => text()),
      decided_at: maybe(time),
      section_id: sections[0] && maybe(() => sections[0]!.id),
    })),
    relations: some(3, index => ({ kind: maybe(() => one(relationKinds)), target: id(index), label: maybe(short) })),
    review_due: maybe(time),
    open_questions: some(3, () => text()),
    changes: some(4, index => ({
      id: `zelto/web#${index}`,
      kind: maybe(() => one(changeKinds)),
      state: maybe(() => one(changeStates)),
      doc: maybe(() => one(documentationMarks)),
      title: maybe(text),
      sha: maybe(() => 'ABCDEF0123'),
      commits: some(2, () => ({ sha: 'abcdef0', message: text() })),
      at: maybe(time),
    })),
    doc_sync: maybe(() => one([one(syncModes), { sections: ['s'], updated_at: time() }])),
    activity: some(70, () => ({
      at: maybe(time), event: maybe(() => one(activityEvents)), agent: maybe(agent), step: maybe(() => id(1)), note: maybe(text),
    })),
    body_tab: maybe(short),
    tabs: some(3, index => ({
      id: id(index),
      title: short(),
      format: maybe(() => one(tabFormats)),
      summary: maybe(text),
      content: text(20),
      updated_at: maybe(time),
      updated_by: maybe(() => id(3)),
    })),
    language: one(['C++ ', 'ts', undefined]),
    columns: ['navn', { key: '__proto__' }, { key: ' sum ', label: maybe(short), align: 'right', numeric: true }],
    rows: some(5, () => ({ navn: text(), sum: one([1, 2.5, true, null]), ['__proto__']: 'x', annet: {} })),
  }
}

/** What has gone wrong somewhere before: ends of elements, half characters, private and invisible ones. */
const PIECES = [
  'Vi åpner i mai', ' ', '\n', '</script><b>&', '<!--', '🙂', '\ud83d', '\udc00', '\ue000', '\ue0010\ue001', '\u2028', '\u0000', '\r',
  '`kode`', '**fet**', '| a |\n|---|', '[a](https://example.no/`b`)', '- punkt', '"', "'", '$&', '\\u003c',
]
