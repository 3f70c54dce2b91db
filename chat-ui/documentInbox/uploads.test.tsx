// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createStore } from 'zustand/vanilla'
import { StoresProvider, type Stores } from '../stores.tsx'
import { usePickAndUpload } from './uploads.tsx'

beforeEach(() => void vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true))
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const Picker = () => <button onClick={usePickAndUpload()} />

test.each([
  ['the same account', 1, 1],
  ['another account', 2, 0],
])('files that are chosen when %s is open', async (_, adoption, uploads) => {
  const upload = vi.fn(async () => undefined)
  const chat = createStore(() => ({ adoption: 1 }))
  const documentInbox = createStore(() => ({ company: 'solbakken', upload }))
  const inputs: HTMLInputElement[] = []
  const page = document.createElement('div')
  const root = createRoot(page)
  const stores = { chat, documentInbox } as unknown as Stores
  await act(async () => root.render(<StoresProvider stores={stores}><Picker /></StoresProvider>))
  vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementation(function (this: HTMLInputElement) {
    inputs.push(this)
  })
  await act(async () => page.querySelector('button')!.click())
  chat.setState({ adoption })
  Object.defineProperty(inputs[0]!, 'files', { value: [new File(['%PDF-'], 'faktura.pdf')] })
  await act(async () => void inputs[0]!.dispatchEvent(new Event('change')))
  expect(upload).toHaveBeenCalledTimes(uploads)
  await act(async () => root.unmount())
})
