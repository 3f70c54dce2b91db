// @vitest-environment happy-dom
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { Headers, Request, Response } from 'undici'
import { afterEach, expect, test, vi } from 'vitest'
import { createWire, directWith, INGRID, JONAS } from '../../chat-core/chat/testing/client.ts'
import { eventually, withWorkspace } from '../../chat-core/chat/testing/office.ts'
import { createDriveStore } from '../../chat-core/drive/driveStore.ts'
import { createDriveSortStore } from '../../chat-core/drive/sorting.ts'
import { createNoticeStore } from '../../chat-core/notices/notices.ts'
import { createMessageSearch } from '../../chat-core/search/messageSearch.ts'
import { noSecureEngine } from '../../chat-core/secure/engine.ts'
import { createShellStore } from '../../chat-core/shell/shell.ts'
import { StoresProvider, type Stores } from '../stores.tsx'
import { GlobalSearchResults } from './GlobalSearchResults.tsx'

const office = withWorkspace()
// The globals replaced in the test would otherwise stay replaced for whatever runs after it.
afterEach(() => vi.unstubAllGlobals())

// Runs two rounds on the same stores. In the first the search is closed while the request is held
// back, so the open conversation has to stay; in the second nothing interferes, so the new one
// opens and the search closes.
test('a colleague who was found opens while the search does, and not over what the person writes after it', async () => {
  // Those of the page's stand-in send no cookies.
  for (const [name, real] of Object.entries({ Headers, Request, Response })) vi.stubGlobal(name, real)
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  await chat.getState().loadDirectory()
  // Opened beforehand so that the active conversation has a known value, which a late opening
  // would replace.
  const ref = directWith(chat, JONAS)
  await chat.getState().openConversation(ref)
  const shell = createShellStore(chat)
  // Only the stores set up here exist; the cast hides that the others are undefined.
  const stores = {
    chat,
    drive: createDriveStore(chat, { driveSort: createDriveSortStore(), notices: createNoticeStore() }),
    messageSearch: createMessageSearch(chat, { secure: noSecureEngine }),
    shell,
  } as Partial<Stores> as Stores
  const page = document.createElement('div')
  const root = createRoot(page)
  const results = <StoresProvider stores={stores}><GlobalSearchResults field={{ current: null }} /></StoresProvider>
  // The flush draws the found colleague before the lookup. People come first in the results, so
  // the first button is the person's row.
  const choose = async () => {
    flushSync(() => shell.getState().setQuery('Silje'))
    page.querySelector('button')!.click()
  }
  flushSync(() => root.render(results))

  const goOn = await wire.hold('/team-chat/conversations', choose)
  flushSync(() => shell.getState().closeSearch())
  await goOn()
  const withSilje = () => directWith(chat, 'silje.moen@solbakken.example')
  await eventually(withSilje)
  // That something doesn't happen can't be awaited, so a late opening gets 100 ms to show itself
  // before the check.
  await new Promise(done => setTimeout(done, 100))
  expect(chat.getState().activeId).toBe(ref)

  await choose()
  await eventually(() => expect([chat.getState().activeId, shell.getState().searchOpen]).toEqual([withSilje(), false]))
  root.unmount()
})
