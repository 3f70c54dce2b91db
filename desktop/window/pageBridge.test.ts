import { expect, test } from 'vitest'
import type { BridgeEvent, WebContents } from '../platform.ts'
import { createFakeSessions, type FakeSession } from '../testing/fakeSessions.ts'
import { createPageBridge } from './pageBridge.ts'

const contents = (url: string) => ({ mainFrame: { url }, getURL: () => url }) as WebContents
const DEV = 'http://localhost:5173'

/** Which channels, one for the chat page and one for the room too, answer a frame that shows `url`. */
async function reach(window: 'chat' | 'room' | 'other', url: string, frame: 'main' | 'sub' | 'gone' = 'main') {
  const sender = contents(url)
  const senderFrame = { main: sender.mainFrame, sub: { url }, gone: null }[frame]
  const handlers: ((event: BridgeEvent) => unknown)[] = []
  const bridge = createPageBridge({
    ipcMain: { handle: (_channel, handler) => void handlers.push(handler) },
    chat: { owns: asked => window === 'chat' && asked === sender },
    room: { owns: asked => window === 'room' && asked === sender },
    devServer: DEV,
  })
  bridge.handle('zelto:session:load', () => null)
  bridge.handle('zelto:room:handoff', () => null, true)
  return handlers.map(handler => {
    try {
      return handler({ sender, senderFrame }) === null
    } catch (error) {
      expect(String(error)).toContain('Untrusted desktop request')
      return false
    }
  })
}

test.each([
  ['chat', 'zelto://app/index.html?x', 'main', [true, true]],
  ['chat', `${DEV}/anything`, 'main', [true, true]],
  ['chat', 'zelto://app/index.html', 'sub', [false, false]],
  ['chat', 'zelto://app/index.html', 'gone', [false, false]],
  ['chat', 'zelto://app/call.html', 'main', [false, false]],
  ['chat', 'https://example.com/index.html', 'main', [false, false]],
  ['room', 'zelto://app/call.html?room=1', 'main', [false, true]],
  ['room', `${DEV}/call.html`, 'main', [false, true]],
  ['room', 'zelto://app/index.html', 'main', [false, false]],
  ['other', 'zelto://app/index.html', 'main', [false, false]],
] as const)('the %s window at %s, %s frame, may call %j', async (window, url, frame, may) => {
  expect(await reach(window, url, frame)).toEqual(may)
})

test('the page may ask for the screen, and a frame within it may not', () => {
  const page = contents('zelto://app/index.html')
  const bridge = createPageBridge({
    ipcMain: { handle() {} },
    chat: { owns: asked => asked === page },
    room: { owns: () => false },
    devServer: null,
  })
  const { defaultSession } = createFakeSessions(() => new Response()).sessions
  bridge.guardPermissions(defaultSession)
  const may = (asking: WebContents, permission: string, isMainFrame: boolean) => {
    let allowed = false
    ;(defaultSession as FakeSession).permit!(asking, permission, answer => (allowed = answer), { isMainFrame })
    return allowed
  }
  expect([may(page, 'display-capture', true), may(page, 'display-capture', false)]).toEqual([true, false])
  expect([may(page, 'usb', true), may(contents('zelto://app/index.html'), 'media', true)]).toEqual([false, false])
})
