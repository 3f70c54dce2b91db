/*
 * Covers what happens when the system asks the app to end while a question to the person is open.
 * `appWithFiles` refuses the first quit, asks, and quits again on a yes; each test then answers or
 * stays silent, and moves the clock past the deadline.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { App } from './app.ts'

// `setImmediate` stays real, so `ask` can lift the deadline without the clock being moved.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }))
afterEach(() => void vi.useRealTimers())

/** An app in which files are still on their way: before it ends, it asks whether it may. */
function appWithFiles() {
  const exit = vi.fn()
  const app = new App({
    argv: [], version: '1.0.0', isPackaged: false, boot: async () => {}, shutDown: async () => {}, exit, unreadChanged() {},
  })
  let mayGo = false
  let answer = (_mayGo: boolean) => {}
  app.on('before-quit', event => {
    if (mayGo) return
    event.preventDefault()
    void app.ask(new Promise<boolean>(resolve => (answer = resolve))).then(goes => {
      mayGo = goes
      if (goes) app.quit()
    })
  })
  return { app, exit, answer: (goes: boolean) => answer(goes) }
}

test('the system ends an app whose question nobody answers', async () => {
  const { app, exit } = appWithFiles()
  app.end()
  // The deadline is 5000 ms: at 4900 the app still runs, at 5100 it has exited with 1.
  await vi.advanceTimersByTimeAsync(4900)
  expect(exit).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(200)
  expect(exit.mock.calls).toEqual([[1]])
})

test('whoever waits for the files keeps the app, and is asked again the next time', async () => {
  const { app, exit, answer } = appWithFiles()
  // A deadline left over from the first round would make the second `end` exit at once.
  for (const _time of [1, 2]) {
    app.end()
    answer(false)
    await vi.waitFor(() => expect(app.isAskedToEnd).toBe(false))
    await vi.advanceTimersByTimeAsync(60_000)
    expect(exit).not.toHaveBeenCalled()
  }
  app.end()
  answer(true)
  await vi.waitFor(() => expect(exit.mock.calls).toEqual([[0]]))
})
