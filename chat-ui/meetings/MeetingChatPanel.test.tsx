// @vitest-environment happy-dom
import { act, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import { MeetingChatPanel } from './MeetingChatPanel.tsx'

// React expects this flag wherever act is used, and warns without it.
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

test('a line that could not be sent comes back, before what was written since', async () => {
  // Both are replaced while the test runs: answer settles the send that is pending, and write
  // changes the text from outside the panel, as if somebody typed meanwhile.
  let answer = (_isSent: boolean) => {}
  let write = (_text: string) => {}
  const onSend = vi.fn(() => new Promise<boolean>(resolve => (answer = resolve)))
  function Chat() {
    const [text, setText] = useState('Hører dere meg?')
    write = setText
    return <MeetingChatPanel {...{ text, setText, onSend }} lines={[]} onReact={() => {}} onClose={() => {}} />
  }
  const page = document.body.appendChild(document.createElement('div'))
  const root = createRoot(page)
  await act(async () => root.render(<Chat />))
  const field = page.querySelector('textarea')!
  await act(async () => page.querySelector<HTMLElement>('[aria-label=Send]')!.click())
  // The promise is still open here, so the field is emptied at once and not after the answer.
  expect([onSend.mock.calls, field.value]).toEqual([[['Hører dere meg?']], ''])
  await act(async () => write('Hallo'))
  // False means not sent, which puts the line above 'Hallo' with a line break between.
  await act(async () => answer(false))
  expect(field.value).toBe('Hører dere meg?\nHallo')
  await act(async () => root.unmount())
})
