// @vitest-environment happy-dom
import { act, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import { rememberEmoji } from './emoji.ts'
import { EmojiGrid } from './EmojiGrid.tsx'

// React expects this flag where act is used, and warns without it.
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

/**
 * Draws the grid again after each pick, as a real text field would.
 */
function Field() {
  const [text, setText] = useState('')
  const pick = (emoji: string) => setText(text + emoji)
  return <><output>{text}</output><EmojiGrid categories={[]} withRecent action="Sett inn" onPick={pick} /></>
}

test('several presses at the same place pick the same emoji', async () => {
  // Newest first, this gives 👍 🎉 😀, so the third button is 😀. After one press the remembered order
  // is 😀 👍 🎉, yet the grid must keep the order it opened with.
  for (const emoji of ['😀', '🎉', '👍']) rememberEmoji(emoji)
  await act(() => createRoot(document.body).render(<Field />))
  // Each press gets its own act, because pick appends to the text of the last render.
  for (let press = 0; press < 3; press += 1) await act(() => document.querySelectorAll('button')[2]!.click())
  expect(document.querySelector('output')!.textContent).toBe('😀😀😀')
})
