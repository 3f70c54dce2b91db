/*
 * Runs `createUpdates` against an event emitter that plays the update engine and answers from a
 * prepared list. The menu's entry and `answerUpdates` are then asked together, to show that they
 * share one check and one state.
 */
import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import type { Updater } from '../platform.ts'
import { createFakePlatform } from '../testing/fakePlatform.ts'
import { answerUpdates, createUpdates } from './updates.ts'

const FEED = 'https://feed.example/updates/stable/mac'

/** An installed app whose feed answers each check with one of these events. */
function install(answers: string[], feed = FEED) {
  const fake = createFakePlatform({ isPackaged: true })
  const checks = { count: 0 }
  const engine = new EventEmitter()
  const updater = Object.assign(engine, {
    setFeedURL() {},
    getFeedURL: () => FEED,
    checkForUpdates() {
      checks.count += 1
      engine.emit('checking-for-update')
      const answer = answers.shift()!
      // Answers after the call has returned, as a real check would. An emitter throws on an
      // `error` that nobody listens to; the listener of `watchUpdater` stays on for that.
      queueMicrotask(() => engine.emit(answer, answer === 'error' ? new Error('ingen kontakt') : undefined))
    },
  })
  const platform = { ...fake.platform, updater: updater as unknown as Updater }
  const updates = createUpdates({ platform, feed, log: () => '' })
  return { updates, checks, did: fake.did, about: () => answerUpdates([true], { ...updates, packaged: true }) }
}

test('the menu and the settings tell the same of a check', async () => {
  const { updates, about, checks, did } = install(['update-available', 'update-not-available', 'error'])
  for (const told of ['Ny versjon', 'Nyeste versjon', 'Feil: ingen kontakt']) {
    // Asked for in both places at once, it is one check.
    updates.menuItem.click!()
    const { channel, lastResult } = await about()
    // The state begins in lower case and the dialog capitalises it: `feil: ingen kontakt` is told
    // as `Feil: ingen kontakt`.
    expect([channel, lastResult]).toEqual(['stable', told[0]!.toLowerCase() + told.slice(1)])
    await vi.waitFor(() => expect(did.at(-1)).toBe(`say ${told}`))
  }
  // Three rounds with two requests each make three checks, not six.
  expect(checks.count).toBe(3)
})

test('without a feed the entry is there and cannot be pressed', async () => {
  const { updates, about } = install([], '')
  expect(updates.menuItem).toMatchObject({ enabled: false })
  // With no controller the `true` starts nothing, and the empty state adds no fields.
  expect(await about()).toEqual({ packaged: true })
})
