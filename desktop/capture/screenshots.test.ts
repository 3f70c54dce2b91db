import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createFakePlatform } from '../testing/fakePlatform.ts'
import { createScreenshots, screenshotName } from './screenshots.ts'

let profile: string
beforeEach(() => (profile = mkdtempSync(join(tmpdir(), 'zelto-capture-'))))
afterEach(() => rmSync(profile, { recursive: true, force: true }))

const WRITE = 'for file; do :; done; printf png > "$file"'
const ENDLESS = 'exec sleep 20'

/** With a capture tool that does what `script` says. Its last argument is the picture's file. */
function set(script: string, os: NodeJS.Platform = 'darwin') {
  const fake = createFakePlatform({ os })
  const tool = join(profile, 'tool')
  writeFileSync(tool, `#!/bin/sh\necho x >> ${join(profile, 'runs')}\n${script}\n`, { mode: 0o700 })
  const window = new fake.platform.Window({})
  const log: string[] = []
  const screenshots = createScreenshots({
    platform: fake.platform,
    window: () => window,
    reveal: () => fake.did.push('reveal'),
    profile,
    copies: () => true,
    log: (level, text) => `${log.push(`${level} ${text}`)}`,
    tool,
    // Every other tool gets the time that it needs on a busy machine.
    timeoutMs: () => (script === ENDLESS ? 700 : 30_000),
  })
  return { ...fake, ...screenshots, log }
}

const pictures = () => (existsSync(join(profile, 'screenshots')) ? readdirSync(join(profile, 'screenshots')) : [])

test('a picture comes back as bytes, with our window out of the way', async () => {
  const { capture, did, log, system } = set(WRITE)
  const [first, second] = await Promise.all([capture('selection'), capture('selection')])
  expect(first).toMatchObject({ ok: true, type: 'image/png', bytes: Buffer.from('png'), copied: true })
  expect(second).toEqual({ ok: false, reason: 'cancelled' })
  expect(did).toEqual(['hide', 'show', 'reveal'])
  expect([system.clipboard, pictures(), log]).toEqual(['image/png', [], []])

  await capture('timed')
  expect(did.slice(3)).toEqual(['reveal'])
})

test('a window in full screen leaves that before it is hidden', async () => {
  const { capture, did, windows } = set(WRITE)
  windows[0]!.fullScreen = true
  windows[0]!.once('hide', () => expect(windows[0]!.fullScreen).toBe(false))
  expect(await capture('selection')).toMatchObject({ ok: true })
  expect(did).toEqual(['full screen false', 'hide', 'show', 'reveal'])
})

test.each([
  ['no picture', ':', 'cancelled', []],
  ['a picture and an error', `${WRITE}; exit 1`, 'failed', ['error screenshot: screen exited 1']],
  ['no end', ENDLESS, 'cancelled', []],
])('a tool that gives %s', async (_what, script, reason, lines) => {
  const { capture, did, log } = set(script)
  expect(await capture('screen')).toEqual({ ok: false, reason })
  expect([did, pictures(), log]).toEqual([['hide', 'show'], [], lines])
})

test('without the right to see the screen nothing moves', async () => {
  const { capture, did, platform, system } = set(WRITE)
  system.screenPermission = 'denied'
  // The system asks somebody who was never asked once the screens are listed.
  const listed = vi.spyOn(platform.desktopCapturer, 'getSources').mockRejectedValue(new Error('refused'))
  expect(await capture('selection')).toEqual({ ok: false, reason: 'permission' })
  expect(listed).toHaveBeenCalledOnce()
  expect(did).toEqual([])
  expect(await set(WRITE, 'linux').capture('selection')).toEqual({ ok: false, reason: 'unsupported' })
})

test('a picture for the clipboard counts when another one lies there, and takes no focus', async () => {
  const { capture, did, platform } = set(':')
  const png = Buffer.alloc(30)
  const item = () => ({ types: ['image/png'], getType: async () => new Blob([png]) })
  platform.clipboard.read = async () => [item()]
  expect(await capture('clipboard')).toEqual({ ok: false, reason: 'cancelled' })
  platform.clipboard.read = async () => {
    png[19]! += 1
    return [item()]
  }
  expect(await capture('clipboard')).toEqual({ ok: true, mode: 'clipboard', copied: true })
  expect(did).toEqual(['hide', 'show behind', 'hide', 'show behind'])
})

test('no crosshair and no picture outlives the app', async () => {
  const { capture, stop } = set(`${WRITE}; ${ENDLESS}`)
  const result = capture('selection')
  await vi.waitFor(() => expect(pictures()).toHaveLength(1))
  stop()
  expect(pictures()).toEqual([])
  expect(await result).toEqual({ ok: false, reason: 'cancelled' })

  mkdirSync(join(profile, 'screenshots'), { recursive: true })
  for (const name of ['a.png', 'b.png']) writeFileSync(join(profile, 'screenshots', name), '')
  const next = set(WRITE)
  next.sweep()
  expect([pictures(), next.log]).toEqual([[], ['warn screenshot: swept 2 leftover capture(s) from a previous run']])
})

test('pictures are named as the system names its own', () => {
  expect(screenshotName(new Date(2026, 2, 4, 9, 5, 3))).toBe('Skjermbilde 2026-03-04 kl. 09.05.03.png')
})
