// @vitest-environment happy-dom
import { act, StrictMode, useRef } from 'react'
import { createRoot } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createStore } from 'zustand/vanilla'
import { composerPrefsOf } from '../../chat-core/profile/preferences.ts'
import { useFocusInside } from '../kit/index.ts'
import { StoresProvider, type Stores } from '../stores.tsx'
import { ComposerInput } from './ComposerInput.tsx'

beforeEach(() => vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true))
afterEach(() => vi.unstubAllGlobals())

function Dialog() {
  const content = useRef<HTMLDivElement>(null)
  useFocusInside(content)
  return <div ref={content} />
}

test('a text from elsewhere moves neither the caret nor what is read, and a dialog above it leads back to the field', async () => {
  const stores = {
    attachments: createStore(() => ({ items: [] })),
    preferences: createStore(() => ({ composer: composerPrefsOf(null) })),
  } as unknown as Stores
  const page = document.body.appendChild(document.createElement('div'))
  const root = createRoot(page)
  const show = (value: string, dialog = false) => act(async () => root.render(
    // The gallery takes every field off once and puts it back.
    <StrictMode>
      <StoresProvider stores={stores}>
        <ComposerInput value={value} onSend={() => {}} />
        {dialog && <Dialog />}
      </StoresProvider>
    </StrictMode>,
  ))
  const field = () => page.querySelector('textarea')!
  await show('Hei fra telefonen')
  field().focus()
  field().setSelectionRange(3, 3)
  field().scrollTop = 40
  await show('Hei fra telefonen', true)
  expect(document.activeElement).not.toBe(field())
  await show('Hei fra telefonen igjen', true)
  await show('Hei fra telefonen igjen og igjen', true)
  expect([field().selectionStart, field().scrollTop]).toEqual([3, 40])
  await show('Hei fra telefonen igjen og igjen')
  expect(document.activeElement).toBe(field())
  await act(async () => root.unmount())
  page.remove()
})
