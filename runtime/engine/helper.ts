import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { DevToolsSession } from './devtools.ts'

export type EngineWindow = {
  id: number
  left: number
  top: number
  width: number
  height: number
  state: 'normal' | 'minimized' | 'maximized' | 'fullscreen'
}

/** What the engine tells only its extensions: page zoom, and when the person moves a window or leaves it. */
export interface EngineHelper {
  setZoomFactor(targetId: string, factor: number): Promise<void>
}

export type HelperEvents = {
  windowChanged(window: EngineWindow): void
  /** The window that now has the focus; null when another program has it. */
  focusChanged(windowId: number | null): void
  zoomChanged(targetId: string, factor: number): void
}

/**
 * Loads an extension without any code of its own into the engine and works through its empty worker.
 * `folder` is where its two files are kept.
 */
export function loadHelper(browser: DevToolsSession, folder: string, events: HelperEvents): EngineHelper {
  let found = (_worker: DevToolsSession) => {}
  let worker = new Promise<DevToolsSession>(resolve => (found = resolve))

  browser.on('Target.attachedToTarget', async ({ sessionId, targetInfo }) => {
    if (targetInfo.type !== 'service_worker' || !targetInfo.url.startsWith('chrome-extension://')) return
    const session = browser.session(sessionId)
    session.on('Runtime.bindingCalled', ({ payload }: { payload: string }) => {
      const [name, ...args] = JSON.parse(payload) as [keyof HelperEvents, ...never[]]
      ;(events[name] as (...args: never[]) => void)(...args)
    })
    try {
      await session.send('Runtime.addBinding', { name: 'report' })
      await session.send('Runtime.enable')
      await session.send('Runtime.runIfWaitingForDebugger')
      await session.send('Runtime.evaluate', { expression: `(${watchWindows})()` })
      found(session)
    } catch {
      // The worker has ended already, and the engine starts another when one is needed.
    }
    // The engine may restart the worker; calls then wait for the next one.
    void session.ended.then(() => (worker = new Promise(resolve => (found = resolve))))
  })

  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'worker.js'), '')
  writeFileSync(
    join(folder, 'manifest.json'),
    JSON.stringify({
      manifest_version: 3,
      name: 'Desktop runtime',
      version: '1',
      background: { service_worker: 'worker.js' },
      permissions: ['debugger'],
    }),
  )
  browser.send('Extensions.loadUnpacked', { path: folder }).catch(error => {
    console.error(`Zoom and the window's place are not remembered in this run: ${error.message}`)
  })

  return {
    async setZoomFactor(targetId, factor) {
      const expression = `(${setZoom})(${JSON.stringify(targetId)}, ${factor})`
      await (await worker).send('Runtime.evaluate', { expression, awaitPromise: true })
    },
  }
}

// The rest runs in the worker, from its text.

type ExtensionEvent<Args extends unknown[]> = { addListener(listener: (...args: Args) => void): void }
declare const report: (payload: string) => void
declare const chrome: {
  windows: { onBoundsChanged: ExtensionEvent<[EngineWindow]>; onFocusChanged: ExtensionEvent<[number]> }
  tabs: {
    onZoomChange: ExtensionEvent<[{ tabId: number; newZoomFactor: number }]>
    setZoom(tabId: number, factor: number): Promise<void>
  }
  debugger: { getTargets(): Promise<{ id: string; tabId?: number }[]> }
}

function watchWindows() {
  const tell = (...message: unknown[]) => report(JSON.stringify(message))
  chrome.windows.onBoundsChanged.addListener(window => tell('windowChanged', window))
  chrome.windows.onFocusChanged.addListener(id => tell('focusChanged', id < 0 ? null : id))
  chrome.tabs.onZoomChange.addListener(async ({ tabId, newZoomFactor }) => {
    const target = (await chrome.debugger.getTargets()).find(each => each.tabId === tabId)
    if (target) tell('zoomChanged', target.id, newZoomFactor)
  })
}

async function setZoom(targetId: string, factor: number) {
  const target = (await chrome.debugger.getTargets()).find(each => each.id === targetId)
  if (target?.tabId !== undefined) await chrome.tabs.setZoom(target.tabId, factor)
}
