// @vitest-environment happy-dom
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { Headers, Request, Response } from 'undici'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createNuvraSettingsStore } from '../../chat-core/assistant/nuvraSettings.ts'
import { createWire, directWith, INGRID, JONAS } from '../../chat-core/chat/testing/client.ts'
import { eventually, withWorkspace } from '../../chat-core/chat/testing/office.ts'
import { createThreadOverlayStore } from '../../chat-core/shell/threadOverlays.ts'
import { StoresProvider, type Stores } from '../stores.tsx'
import { ReplySuggestions } from './ReplySuggestions.tsx'

const office = withWorkspace()
let root: Root
beforeEach(() => {
  // Those of the page's stand-in send no cookies.
  for (const [name, real] of Object.entries({ Headers, Request, Response })) vi.stubGlobal(name, real)
  // However long an answer takes, the pause doesn't pass meanwhile.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
})
afterEach(() => {
  root.unmount()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** Longer than the pause after which the assistant is asked. */
const pause = () => vi.advanceTimersByTimeAsync(1500)

test('the assistant is asked once for what was said last, and not at all when it may not be', async () => {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const ref = directWith(chat, JONAS)
  await chat.getState().openConversation(ref)
  const nuvraSettings = createNuvraSettingsStore(chat)
  const stores = { chat, nuvraSettings, threadOverlays: createThreadOverlayStore(chat) } as Partial<Stores> as Stores
  const page = document.createElement('div')
  const view = <StoresProvider stores={stores}><ReplySuggestions conversation={ref} input={{ current: null }} /></StoresProvider>
  root = createRoot(page)
  flushSync(() => root.render(view))
  const asked = () => wire.count('/suggest')
  const offers = () => page.querySelectorAll('[aria-label^="Send: "]').length
  async function hear(...texts: string[]) {
    office.write(JONAS, ref, ...texts)
    await chat.getState().refreshThread()
    // Shorter than that pause.
    await vi.advanceTimersByTimeAsync(500)
  }
  const { setNuvraRead, setNuvraSuggest } = nuvraSettings.getState()

  await pause()
  expect([asked(), offers()]).toEqual([0, 0])
  await setNuvraRead(ref, true)
  await hear('Hei')
  await hear('Du')
  await hear('Kommer du?')
  await pause()
  await eventually(() => expect([asked(), offers()]).toEqual([1, 3]))

  // They would go out as the answer to whatever is being answered.
  const [earlier, last] = chat.getState().thread!.messages.slice(-2)
  for (const [message, offered] of [[earlier!, 0], [last!, 3], [earlier!, 0], [null, 3]] as const) {
    flushSync(() => chat.getState().setReplyTo(message))
    expect(offers()).toBe(offered)
  }

  // The server has an answer to another message than the one that is shown last.
  office.workspace.faults.add({ path: '/suggest', status: 200, body: { for_seq: 1, suggestions: ['Ja'] } })
  await hear('Hallo?')
  await pause()
  await eventually(() => expect([asked(), nuvraSettings.getState().loading]).toEqual([2, {}]))
  await pause()
  expect([asked(), offers(), page.textContent]).toEqual([2, 0, ''])
  office.workspace.faults.clear()

  await setNuvraSuggest(ref, 'manual')
  await hear('Er du der?')
  await pause()
  expect(asked()).toBe(2)
  page.querySelector<HTMLElement>('[aria-label="Be Nuvra foreslå svar"]')!.click()
  await vi.waitFor(() => expect(offers()).toBe(3))
  await setNuvraRead(ref, false)
  await vi.waitFor(() => expect(page.textContent).toBe(''))
})
