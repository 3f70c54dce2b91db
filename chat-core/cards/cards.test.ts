/*
 * Checks what the cards let through and what they drop, from whole cards down to single buttons,
 * links, reports and shared posts. Small builders make raw input, most tests send it through the
 * same public functions as real messages, and tables list the input beside the expected answer.
 * One test feeds in random trees to show that nothing throws. Limits are tried on both sides where
 * that matters, such as the length of a typed card or of an id in a link.
 */
import { expect, test } from 'vitest'
import { ENVIRONMENTS, STAGE_ALIAS } from '../../common/settings.ts'
import { cardTemplate } from '../../chat-ui/composer/fences.ts'
import { splitCodeFences } from '../text/markup.ts'
import { isAllowedPostPath, sanitizeCardAction } from './actions.ts'
import { sanitizeCard, type CardBlock } from './card.ts'
import { parseAuthoredCard, parseSocialPost, presentationOfFencedBody } from './fences.ts'
import { parseApprovalLink, parseOrderOrTaskLink, parsePaymentLink } from './links.ts'

/**
 * The session is on stage, so addresses of production count as foreign in the tests below.
 */
const BASE = ENVIRONMENTS.stage
const many = <Item>(count: number, item: (index: number) => Item) => Array.from({ length: count }, (_, index) => item(index))
/**
 * Does not sort: it joins the types in the order in which the blocks stand, so that order and
 * number can be compared as one text.
 */
const sorted = (blocks: CardBlock[] | undefined) => blocks?.map(({ type }) => type).join(' ')
/**
 * Sends one raw block through a whole card. A refused block leaves the card empty, so null stands
 * for both.
 */
const block = (raw: unknown, mode?: 'authored') => sanitizeCard({ blocks: [raw] }, BASE, mode)?.blocks[0] ?? null
const note = { type: 'note', text: 'Hei' }
const chart = (form: string, ...values: unknown[]) => ({ type: 'chart', form, points: values.map(value => ({ value })) })
const post = (path: string) => ({ kind: 'post', title: 'Godkjenn', path })
const actions = { type: 'actions', items: [post('/api/credit-control/exemptions')] }

test('a card keeps what can be drawn, within its limits', () => {
  // The second chart goes although it is valid, since a card has room for one.
  expect(sorted(sanitizeCard({ blocks: [note, chart('bars', 1, 2), chart('line', 1, 2)] }, BASE)?.blocks)).toBe('note chart')
  expect(sanitizeCard({ blocks: many(30, () => note) }, BASE)?.blocks).toHaveLength(24)
  expect(sanitizeCard({ blocks: [note] }, '')).toBeNull()
  // None of the three entries is a block, and the fallback does not save the card.
  expect(sanitizeCard({ fallback: 'Hei', blocks: [{ type: 'image' }, null, [note]] }, BASE)).toBeNull()
  expect(block({ type: 'bullets', collapse: 2, items: ['a', 'b'] })).not.toHaveProperty('collapse')
  expect(sanitizeCard({ blocks: [actions] }, BASE)?.blocks).toHaveLength(1)
  // Its only block held buttons, so nothing is left of the typed card.
  expect(sanitizeCard({ blocks: [actions] }, BASE, 'authored')).toBeNull()
})

const item = (label: string) => ({ label, value: '1' })
// Each row holds a name, a raw block and what is expected, where null means refused. Only the
// fields named in the expectation are compared, but lists have to match in length as well.
test.each<[string, unknown, unknown]>([
  ['five facts are no row', { type: 'facts', layout: 'row', items: many(5, String).map(item) }, { layout: 'grid' }],
  ['numbers are no texts', { type: 'facts', items: [{ label: 'Brød', value: 12 }] }, null],
  ['collapse is whole', { type: 'bullets', collapse: 2.7, items: many(5, index => `${index}`) }, { collapse: 2 }],
  ['zeros alone', chart('bars', 0, 0), null],
  ['one bar', chart('bars', 1), null],
  ['one share', chart('split', 1), { points: [{ value: 1 }] }],
  ['six shares', chart('split', 1, 2, 3, 4, 5, 6), { points: many(4, index => ({ value: index + 1 })) }],
  ['odd points', chart('line', 1, '2', -3, Number.NaN, null, 4), { points: [{ value: 1 }, { value: 4 }] }],
  [
    'rows fit their columns',
    { type: 'table', columns: [{ label: 'A' }, { label: 'B', align: 'end' }], rows: [['1'], ['1', '2', '3'], ['', {}], 'x'] },
    { rows: [[{ text: '1' }, { text: '' }], [{ text: '1' }, { text: '2' }]] },
  ],
  ['cut, then trimmed', { type: 'heading', title: `${' '.repeat(199)}Hei` }, { title: 'H' }],
  ['code keeps its blanks', { type: 'code', code: '  a\n' }, { code: '  a\n' }],
])('%s', (_, raw, expected) => {
  if (expected === null) expect(block(raw)).toBeNull()
  else expect(block(raw)).toMatchObject(expected as object)
})

// The id of a customer may be negative and has at most twelve digits. An id of dots alone is
// refused, while "..a" is an ordinary one.
test.each([
  ['/api/team-chat/operator/proposals/a.b_c:1-2/decide', true],
  ['/api/credit-control/customers/-123456789012/block', true],
  ['/api/credit-control/customers/1234567890123/block', false],
  ['/api/credit-control/exemptions', true],
  ['/api/credit-control/exemptions?x=1', false],
  ['/api/credit-control/exemptions#x', false],
  // The address would be shortened on its way, and another call made than the one that was allowed.
  ['/api/credit-control/cases/../decide', false],
  ['/api/credit-control/cases/./decide', false],
  ['/api/credit-control/cases/..a/decide', true],
  ['/api/me', false],
])('a card may call %s: %s', (path, allowed) => {
  expect(isAllowedPostPath(path)).toBe(allowed)
  // The second check shows that a button obeys the path list and is not merely described by it.
  expect(sanitizeCardAction(post(path), BASE) !== null).toBe(allowed)
})

test('a button asks and answers as its card says', () => {
  // The question has no title and should borrow that of the button. Of nine reasons the blank one
  // is skipped and the next six are kept, numbers 0 to 5. The conflict title is blank, so that
  // part has to vanish.
  const raw = {
    ...post('/api/credit-control/exemptions'),
    confirm: { reasonField: 'reason', reasons: ['', ...many(8, index => `Grunn ${index}`)] },
    onConflict: { title: ' ', body: {} },
  }
  expect(sanitizeCardAction(raw, BASE)).toMatchObject({
    confirm: { title: 'Godkjenn', reasonField: 'reason', reasons: many(6, index => `Grunn ${index}`) },
  })
  expect(sanitizeCardAction(raw, BASE)).not.toHaveProperty('onConflict')
  const link = (url: string) => sanitizeCardAction({ kind: 'link', title: 'Åpne', url }, BASE)
  const hosts = [`${BASE}/x`, `${STAGE_ALIAS}/x`, 'https://github.com/a/b']
  expect(hosts.map(url => link(url) !== null)).toEqual([true, true, true])
  const strange = [`${ENVIRONMENTS.prod}/x`, 'http://github.com/', `https://kari@${BASE.slice(8)}/`, 'javascript:alert(1)']
  expect(strange.map(link)).toEqual([null, null, null, null])
})

test('whatever comes, nothing throws and no typed card has a button', () => {
  const names = [
    'type', 'blocks', 'items', 'points', 'rows', 'columns', 'value', 'label', 'title', 'text', 'kind', 'path', 'url', 'tone',
    'presentation', 'slides', 'version', '__proto__', 'constructor',
  ]
  // The order matters: the loop below draws block types from places 8 to 12, "actions" to "table".
  // A leaf added before them shifts that range.
  const leaves = [
    null, 0, 1, -1, Infinity, true, '', 'x', 'actions', 'heading', 'chart', 'facts', 'table', 'post', 'link', 'constructor',
    '__proto__', 'https://[', BASE, '/api/credit-control/exemptions', '\ud800',
  ]
  // A fixed seed gives the same trees in each run, so a failure can be repeated. The first step
  // makes 7 * 48271 = 337897, and 337897 % 5 is 2, so the first type drawn is "chart". The
  // products stay below 2^53 and are exact.
  let seed = 7
  const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below
  const tree = (depth: number): unknown => {
    // Below depth 5 there are only leaves, so that each tree comes to an end.
    const kind = depth > 5 ? 0 : random(3)
    if (kind === 0) return leaves[random(leaves.length)]
    if (kind === 1) return many(random(4), () => tree(depth + 1))
    // `Object.fromEntries` makes "__proto__" an ordinary key of its own, as `JSON.parse` would. If
    // a name is drawn twice, the later value stays.
    return Object.fromEntries(many(random(5), () => [names[random(names.length)]!, tree(depth + 1)]))
  }
  for (let round = 0; round < 20_000; round += 1) {
    // A tree may be no object at all; spreading null or a number adds nothing. If it has a `type`,
    // that replaces the one drawn before.
    const raw = { blocks: many(3, () => ({ type: leaves[8 + random(5)], items: tree(1), ...(tree(1) as object) })) }
    // No expectation is needed here: the call only has to return.
    sanitizeCard(raw, BASE)
    expect(sorted(sanitizeCard(raw, BASE, 'authored')?.blocks) ?? '').not.toContain('actions')
  }
  const huge = { blocks: many(10_000, () => ({ type: 'text', text: 'a'.repeat(1_000_000) })) }
  // 24 blocks of 2000 characters make 48,000, and the rest of the JSON fits well within the
  // margin.
  expect(JSON.stringify(sanitizeCard(huge, BASE)).length).toBeLessThan(60_000)
})

test('a report drops its broken parts', () => {
  const metric = item('Svinn')
  // The empty metric is dropped before counting, and of the four good ones three are kept. Of the
  // notes only the text that is not blank remains. The slide has no label, so its title is
  // expected in that place.
  const slide = { title: 'Uka', metrics: [{}, ...many(4, () => metric)], notes: [1, ' ', 'Husk'] }
  // Only the first may stay: the second address names a port, and the third has no title.
  const media = [
    { title: 'Film', url: 'https://youtu.be/x' }, { title: 'Port', url: 'https://youtu.be:8443/x' }, { url: 'https://youtu.be/x' },
  ]
  const report = (version: unknown) => ({ presentation: { version, title: 'Uke 3', slides: [slide, { title: 'Film', media }] } })
  const [first, second] = sanitizeCard(report(1), BASE)!.presentation!.slides
  expect(first).toMatchObject({ label: 'Uka', metrics: [metric, metric, metric], notes: ['Husk'] })
  expect(second!.media).toEqual([{ title: 'Film', url: 'https://youtu.be/x', caption: '' }])
  // The version has to be the number 1; as a text it is refused, and without blocks no card is
  // left.
  expect(sanitizeCard(report('1'), BASE)).toBeNull()
  // The capitals are on purpose: the word after the fence is recognised in either case.
  const fence = `\`\`\`KORT\n${JSON.stringify(report(1))}\n\`\`\``
  expect(presentationOfFencedBody(splitCodeFences(fence), BASE)?.title).toBe('Uke 3')
  // The same report with a line of text before it is no longer a message that is a report alone.
  expect(presentationOfFencedBody(splitCodeFences(`Se her:\n${fence}`), BASE)).toBeNull()
})

test('a card can be written by hand', () => {
  // The template that the composer offers has to pass the same reading as a card typed by hand,
  // with no block lost.
  const [part] = splitCodeFences(cardTemplate)
  const code = part?.kind === 'code' ? part.code : ''
  expect(sorted(parseAuthoredCard(code, BASE)?.blocks)).toBe('heading facts bullets note')
  // The empty text of `rest` is swapped for as many letters as asked, so each one adds exactly one
  // character to the JSON. That lets the next lines hit the limit of 20,000 to the character:
  // `room` fills it, and one more is refused.
  const padded = (length: number) => JSON.stringify({ blocks: [note], rest: '' }).replace('""', `"${'x'.repeat(length)}"`)
  const room = 20_000 - padded(0).length
  expect(parseAuthoredCard(padded(room), BASE)).not.toBeNull()
  expect(parseAuthoredCard(padded(room + 1), BASE)).toBeNull()
  expect(parseAuthoredCard('{"blocks": [', BASE)).toBeNull()
})

test('a shared post shows only what its platform has', () => {
  const picture = 'https://scontent.cdninstagram.com/kake.jpg'
  // The handle loses both at signs, and 12.7 followers become 12. The first picture is on a
  // foreign host and goes; the video has no address of its own and shows its poster. A negative
  // count and a missing one both become null.
  const raw = {
    version: 1,
    platform: 'instagram',
    author: { name: 'Solbakken', handle: '@@solbakken', followers: 12.7 },
    media: [{ url: 'https://example.com/x.jpg' }, { poster: picture, kind: 'video' }],
    permalink: 'https://www.instagram.com/p/1/',
    stats: { likes: 3, shares: -1 },
  }
  // Each case changes one top-level field of a post that is otherwise good, so a refusal can only
  // come from that change.
  const read = (change: object) => parseSocialPost(JSON.stringify({ socialPost: { ...raw, ...change } }))
  expect(read({})).toMatchObject({
    author: { handle: 'solbakken', followers: 12, avatarUrl: '' },
    media: [{ kind: 'video', url: picture, poster: picture }],
    stats: { likes: 3, comments: null, shares: null },
  })
  // The last host ends in the name of the right one, which a plain comparison of endings would let
  // through.
  const refused: object[] = [
    { version: 2 }, { platform: 'myspace' }, { author: {} }, { media: [] }, { permalink: 'https://facebook.com/p/1' },
    { permalink: 'https://notinstagram.com/p/1' },
  ]
  expect(refused.map(read)).toEqual(refused.map(() => null))
})

/**
 * The longest id that is accepted; the second row of the table adds one letter and fails.
 */
const id = 'x'.repeat(120)
// An empty expectation means that no parser takes the address. "%2e%2e" is ".." once decoded, and
// "zelto-ordrer2" merely begins like a known path.
test.each([
  [`${BASE}/kundeservice?approval=${id}&client=solbakken`, 'approval'],
  [`${BASE}/kundeservice?approval=${id}x`, ''],
  [`${BASE}/kundeservice?approval=..`, ''],
  [`${BASE}/kundeservice/?approval=1`, ''],
  [`${STAGE_ALIAS}/s/zelto-pay?payment=p-1`, 'payment'],
  [`${BASE}/s/zelto-pay?payment=%2e%2e`, ''],
  [`${ENVIRONMENTS.prod}/s/zelto-pay?payment=p-1`, ''],
  [`${BASE.replace('//', '//kari@')}/s/zelto-pay?payment=p-1`, ''],
  [`${BASE.replace('https', 'http')}/s/zelto-pay?payment=p-1`, ''],
  [`${BASE}/zelto-ordrer/10482`, 'order'],
  [`${BASE}/zelto-ordrer?doc=..&client=solbakken`, ''],
  [`${BASE}/zelto-ordrer2`, ''],
  [`${BASE}/tasks?doc=8`, 'task'],
  [`${BASE}/tasks`, ''],
])('%s leads to: %s', (address, expected) => {
  // All three parsers see each address, so a link that two of them claimed would show up as two
  // words and fail.
  const found = [
    parseApprovalLink(address, BASE) && 'approval',
    parsePaymentLink(address, BASE) && 'payment',
    parseOrderOrTaskLink(address, BASE)?.kind,
  ]
  expect(found.filter(Boolean).join()).toBe(expected)
})
