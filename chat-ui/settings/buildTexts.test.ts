import { expect, test } from 'vitest'
import { buildDetailsText, shortDateTime, updateStatusText, versionLine } from './buildTexts.ts'

const stamped = {
  version: '1.2.3', packaged: true, sha: 'abcdef0123', shortSha: 'abcdef0', dirty: true, branch: 'main', builtAt: 'i går',
}
const bare = { version: '1.2.3', packaged: false, sha: null, shortSha: null, dirty: null, branch: null, builtAt: null }

test('a build tells what it was made from, or that nobody knows', () => {
  expect([versionLine(stamped), versionLine(bare)]).toEqual([
    'Versjon 1.2.3 · bygg abcdef0-dirty',
    'Versjon 1.2.3 · bygg ukjent · utviklingsbygg',
  ])
  expect(buildDetailsText(stamped)).toBe(
    'Zelto Chat 1.2.3\nCommit: abcdef0123 (med ulagrede endringer)\nGren: main\nBygget: i går',
  )
  expect(buildDetailsText(bare)).toBe('Zelto Chat 1.2.3 (utviklingsbygg)\nCommit: ukjent\nBygget: ukjent')
})

const at = '2026-03-04T12:00:00Z'

test.each([
  [{ packaged: false, channel: 'latest' }, /^Oppdateringer gjelder den installerte appen/],
  [{ packaged: true }, /^Automatiske oppdateringer er ikke tilgjengelige/],
  [{ packaged: true, channel: 'latest' }, /^Ikke sjekket ennå$/],
  [{ packaged: true, channel: 'latest', lastCheck: at, lastResult: 'nyeste versjon' },
    new RegExp(`^Nyeste versjon · sjekket ${shortDateTime(at)}$`)],
])('of updates %j it says %s', (info, text) => expect(updateStatusText(info)).toMatch(text))
