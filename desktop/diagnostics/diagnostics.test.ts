import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { buildLabel, describeBuild, readBuildStamp } from './buildStamp.ts'
import { createLogger, createRendererConsoleFilter, diagnosticsSummary } from './diagnostics.ts'
import { answerUpdates, watchUpdater } from './updates.ts'

let dir: string
beforeEach(() => void (dir = mkdtempSync(join(tmpdir(), 'zelto-log-'))))
afterEach(() => rmSync(dir, { recursive: true, force: true }))

const noon = () => Date.UTC(2027, 0, 1, 12)

test('a line holds time, level and one redacted line of text', () => {
  const echoed: string[] = []
  const logger = createLogger({ dir, now: noon, echo: line => echoed.push(line) })
  expect(logger.log('info', 'a\r\nb kari@fjord.no')).toBe('2027-01-01T12:00:00.000Z info    a ⏎ b [e-post]\n')
  logger.log('download', 'c')
  expect(echoed[1]).toBe('2027-01-01T12:00:00.000Z download c')
  expect(logger.tail(1)).toEqual([echoed[1]])
})

test('the log rotates by bytes and keeps three generations', () => {
  // Each line is 33 characters before its text, and its letters take two bytes each.
  const logger = createLogger({ dir, now: noon, maxBytes: 2 * (33 + 1 + 2 * 20) })
  for (const letter of ['æ', 'ø', 'å', 'é', 'ü', 'ö', 'ä', 'ñ']) logger.log('info', letter.repeat(20))
  expect(readdirSync(dir).toSorted()).toEqual(['zelto-chat.1.log', 'zelto-chat.2.log', 'zelto-chat.log'])
  expect(logger.tail().map(line => line.at(-1))).toEqual(['ä', 'ñ'])
  expect(readFileSync(join(dir, 'zelto-chat.2.log'), 'utf8')).toContain('å')
})

test('a log that cannot be written leaves the app alone', () => {
  writeFileSync(join(dir, 'taken'), '')
  const logger = createLogger({ dir: join(dir, 'taken') })
  expect(logger.log('info', 'x')).toContain('x')
  expect(logger.tail()).toEqual([])
})

test('a repeated console line is written at its first and tenth time, and anew after a quiet minute', () => {
  let time = 0
  const filter = createRendererConsoleFilter({ now: () => time })
  const written = Array.from({ length: 11 }, () => {
    time += 59_000
    return filter('warning', 'x')
  })
  expect(written.filter(Boolean)).toEqual(['x', 'x — gjentatt 10 ganger'])
  expect(filter('error', 'x')).toBe('x')
  time += 60_000
  expect(filter('warning', 'x')).toBe('x')
  expect(filter('warning', 'a was preloaded using link preload but not used b')).toBeNull()
})

test('the summary names the install and not the person', () => {
  const summary = diagnosticsSummary(
    {
      version: '1.2.3',
      packaged: false,
      runtime: ['R 1', 'E 2', 'S 3'],
      platform: 'linux',
      release: '6.1',
      arch: 'x64',
      logPath: join('/home/kari', 'logs', 'zelto-chat.log'),
      home: join('/home/kari'),
    },
    [`x at ${join('/home/kari', 'main.js')}`, 'y kari@fjord.no'],
  )
  expect(summary).toBe(`Zelto Chat 1.2.3 (utviklingsbygg)
Bygg: ukjent
R 1 · E 2 · S 3
linux 6.1 x64
Miljø: ingen
Kontoer: 0
Oppdateringskanal: ukjent · sist sjekket: aldri
Logg: ${join('~', 'logs', 'zelto-chat.log')}
--- siste 2 logglinjer ---
x at ${join('~', 'main.js')}
y [e-post]`)
})

test('the build stamp is read with care', () => {
  const stamp = (value: unknown) => {
    writeFileSync(join(dir, 'build-info.json'), JSON.stringify(value))
    return readBuildStamp(dir)
  }
  expect(describeBuild(stamp({ sha: '0123456789', builtAt: 'now', dirty: 'true' }))).toBe('0123456 · now')
  expect(buildLabel(stamp({ sha: '0123456789', builtAt: 'now', dirty: true, shortSha: 'abc' }))).toBe('abc-dirty')
  expect(buildLabel(stamp({ sha: 1 }))).toBe('ukjent')
  expect(readBuildStamp(join(dir, 'none'))).toBeNull()
})

test('what the update engine finds reaches the page', async () => {
  const listeners = new Map<string, (value?: unknown) => void>()
  const state = watchUpdater(
    {
      getFeedURL: () => 'https://u.example/updates/preview/mac',
      on: (event, listener) => listeners.set(event, listener),
    },
    noon,
  )
  const controller = {
    checkQuietly: async () => {
      listeners.get('checking-for-update')?.()
      listeners.get('error')?.(new Error('token=1 failed'))
    },
  }
  expect(await answerUpdates([true], { controller, state, packaged: true })).toEqual({
    packaged: true,
    channel: 'preview',
    lastCheck: '2027-01-01T12:00:00.000Z',
    lastResult: 'feil: token=[redacted] failed',
  })
  listeners.get('update-available')?.({})
  expect(state.lastResult).toBe('ny versjon')
  expect(await answerUpdates([true], { controller: null, state: {}, packaged: false })).toEqual({ packaged: false })
})
