// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import { Headers, Request, Response } from 'undici'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getDriveFile } from '../../chat-core/api/drive.ts'
import { createArtifactsStore } from '../../chat-core/artifacts/artifactsStore.ts'
import { createCastStore } from '../../chat-core/artifacts/casting.ts'
import { createArtifactWritingStore } from '../../chat-core/artifacts/writingStore.ts'
import { INGRID } from '../../chat-core/chat/testing/client.ts'
import { withWorkspace } from '../../chat-core/chat/testing/office.ts'
import { createChatCache } from '../../chat-core/storage/chatCache.ts'
import { createTransport } from '../../workspace-server/testing/transport.ts'
import { HostProvider, type Host } from '../host.tsx'
import { StoresProvider, type Stores } from '../stores.tsx'
import { ArtifactViewer } from './ArtifactViewer.tsx'

const office = withWorkspace()
let root: Root
beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
  // Those of the page's stand-in send no cookies.
  for (const [name, real] of Object.entries({ Headers, Request, Response })) vi.stubGlobal(name, real)
})
afterEach(async () => {
  await act(async () => root.unmount())
  vi.unstubAllGlobals()
})

test('what others have saved shows when somebody comes back to a page or puts it on a screen, and not while it stands there', async () => {
  const chat = await office.signIn(INGRID)
  const cache = createChatCache(null)
  const artifacts = createArtifactsStore(chat, { cache })
  await artifacts.getState().refresh()
  const artifactWriting = createArtifactWritingStore(chat, { artifacts, cache })
  const artifactCast = createCastStore(chat)
  /** As somebody else who saves a new version. */
  const saveTheirs = async (text: string) => {
    const { revision } = await getDriveFile(chat.getState().client, 'artifact-plan')
    const part = (name: string, value: string) => `--x\r\nContent-Disposition: form-data; name="${name}"${value}\r\n`
    await createTransport(office.workspace, INGRID)('/api/drive/files/artifact-plan/versions', {
      method: 'POST',
      headers: { 'content-type': 'multipart/form-data; boundary=x' },
      body: `${part('file', `; filename="a.html"\r\nContent-Type: text/html\r\n\r\n<p>${text}`)}${part('revision', `\r\n\r\n${revision}`)}--x--\r\n`,
    })
  }
  const page = document.createElement('div')
  document.body.append(page)
  const stores = { artifactCast, artifactWriting, artifacts, chat } as Partial<Stores> as Stores
  /** What is handed over to be shown. Nothing draws it here. */
  const shown: string[] = []
  const stagePage = (html: string) => (shown.push(html), new Promise(() => {}))
  const host = { stagePage } as Partial<Host> as Host
  const press = async (name: string) => {
    const find = () => [...document.querySelectorAll('button')].find(button => button.textContent?.includes(name))
    await act(() => expect.poll(find).toBeTruthy())
    await act(async () => find()!.click())
  }

  await artifacts.getState().open('artifact-plan')
  await saveTheirs('Etter pausen')
  root = createRoot(page)
  await act(async () => root.render(
    <HostProvider host={host}><StoresProvider stores={stores}><ArtifactViewer /></StoresProvider></HostProvider>,
  ))
  await act(() => expect.poll(() => shown.length).toBe(1))
  expect(shown[0]).toContain('Etter pausen')

  await saveTheirs('Til skjermen')
  await press('Vis på TV')
  await press('Pauserommet')
  await act(() => expect.poll(() => artifactCast.getState().session?.deviceName).toBe('Pauserommet'))
  expect(shown.at(-1)).toContain('Til skjermen')

  await saveTheirs('Under visningen')
  await press('Vises på Pauserommet')
  await press('Stopp presentasjonen')
  expect(shown.join()).not.toContain('Under visningen')
})
