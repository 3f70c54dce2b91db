/*
 * Checks that a start waits for an engine that really runs on the profile and otherwise clears the
 * mark. Each test has its own temporary profile, and a mark is a symbolic link whose target merely
 * spells host and process number.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { lstatSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { previousEngineEnded } from './preconditions.ts'

let profile: string
const mark = () => join(profile, 'SingletonLock')

beforeEach(() => (profile = mkdtempSync(join(tmpdir(), 'engine-profile-'))))
afterEach(() => rmSync(profile, { recursive: true, force: true }))

test.each([
  ['another program has its number by now', `${hostname()}-${process.pid}`],
  ['nobody has its number', `${hostname()}-999999999`],
  ['it came along from another machine', `elsewhere-${process.pid}`],
])('a mark that an engine left behind stops nobody when %s', async (_why, left) => {
  symlinkSync(left, mark())
  await previousEngineEnded(profile)
  // The link points at nothing, so `existsSync` would report false even if it were still there.
  expect(lstatSync(mark(), { throwIfNoEntry: false })).toBeUndefined()
})

test('an engine that still runs on the profile is waited for, whatever way led there', async () => {
  const way = `${profile}-link`
  symlinkSync(profile, way)
  const began = performance.now()
  // After `--` Node leaves the option to the script, yet it still shows in the process's command
  // line.
  const engine = spawn(process.execPath, ['-e', 'setTimeout(() => {}, 500)', '--', `--user-data-dir=${way}`])
  const ended = once(engine, 'exit')
  await once(engine, 'spawn')
  symlinkSync(`${hostname()}-${engine.pid}`, mark())
  await previousEngineEnded(profile)
  expect(performance.now() - began).toBeGreaterThan(500)
  await ended
  rmSync(way)
})
