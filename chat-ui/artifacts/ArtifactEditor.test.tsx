// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { Headers, Request, Response } from 'undici'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createArtifactsStore } from '../../chat-core/artifacts/artifactsStore.ts'
import { artifactTemplate } from '../../chat-core/artifacts/document/templates.ts'
import { createArtifactWritingStore } from '../../chat-core/artifacts/writingStore.ts'
import { INGRID, JONAS, sessionOf } from '../../chat-core/chat/testing/client.ts'
import { withWorkspace } from '../../chat-core/chat/testing/office.ts'
import { createChatCache } from '../../chat-core/storage/chatCache.ts'
import { StoresProvider, type Stores } from '../stores.tsx'
import { ArtifactEditor } from './ArtifactEditor.tsx'

/**
 * One simulated office serves the file, and the accounts below sign in to it.
 */
const office = withWorkspace()
beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
  // Those of the page's stand-in send no cookies.
  for (const [name, real] of Object.entries({ Headers, Request, Response })) vi.stubGlobal(name, real)
})
afterEach(() => vi.unstubAllGlobals())

test('each account finds its own half-written page in the fields', async () => {
  const chat = await office.signIn(INGRID)
  const ingrid = chat.getState().session!
  const cache = createChatCache(null)
  const artifacts = createArtifactsStore(chat, { cache })
  const artifactWriting = createArtifactWritingStore(chat, { artifacts, cache })
  // Leaves a page begun and titled but not saved, for whichever account is signed in at the moment
  // of the call.
  function begin(title: string) {
    artifactWriting.getState().begin(artifactTemplate('markdown'), { folder: null })
    artifactWriting.getState().write({ title })
  }
  begin('Fra Ingrid')
  // The account changes within the same chat store, so the writing store has to keep the two pages
  // apart.
  await chat.getState().adoptSession(sessionOf(JONAS))
  begin('Fra Jonas')

  const page = document.createElement('div')
  const root = createRoot(page)
  // Looks the field up on each call. The editor mounts anew when the account changes, and an input
  // kept from before would still show the old title.
  const title = () => page.querySelector<HTMLInputElement>('[aria-label="Artifact-tittel"]')!.value
  const stores = { artifactWriting, chat } as Partial<Stores> as Stores
  await act(async () => root.render(<StoresProvider stores={stores}><ArtifactEditor /></StoresProvider>))
  expect(title()).toBe('Fra Jonas')
  // Nothing is rendered by hand here: the change of account alone must swap the fields. They take
  // their text from `defaultValue`, which React doesn't apply again to an input that is already
  // mounted.
  await act(() => chat.getState().adoptSession(ingrid))
  expect(title()).toBe('Fra Ingrid')
  await act(async () => root.unmount())
})
