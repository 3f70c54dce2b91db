// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { afterEach, expect, test, vi } from 'vitest'
import { createStore } from 'zustand/vanilla'
import type { Conversation } from '../../chat-core/api/types.ts'
import { StoresProvider, type Stores } from '../stores.tsx'
import { useOpenRow } from './openRow.ts'

// Takes the `act` flag off the global object again, also when an expectation failed.
afterEach(() => vi.unstubAllGlobals())

test('the open conversation is known while no list has it', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
  // Builds a new row at each call, so the hook meets a changed object as it would after a fresh
  // listing.
  const titled = (title: string): Conversation[] => [{ conversation_id: 'solbakken:1', title }]
  const chat = createStore(() => ({ conversations: titled('Jul') }))
  const Title = () => useOpenRow('solbakken:1')?.title
  const place = document.createElement('div')
  const root = createRoot(place)
  await act(() => root.render(<StoresProvider stores={{ chat } as unknown as Stores}><Title /></StoresProvider>))
  const shown = [place.textContent]
  // The empty list in the middle is the moment without a row: the hook falls back on the last one,
  // so `Julebord` is expected twice. `Påske` then shows that a new listing takes over again.
  for (const conversations of [titled('Julebord'), [], titled('Påske')]) {
    await act(() => chat.setState({ conversations }))
    shown.push(place.textContent)
  }
  expect(shown).toEqual(['Jul', 'Julebord', 'Julebord', 'Påske'])
  await act(() => root.unmount())
})
