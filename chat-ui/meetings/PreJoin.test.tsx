// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import { PreJoin } from './PreJoin.tsx'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

test('the camera runs only while its switch is on', async () => {
  let running = 0
  const getUserMedia = async () => {
    running++
    const stream = new MediaStream()
    return Object.assign(stream, { getTracks: () => [{ stop: () => running-- }] })
  }
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia, enumerateDevices: async () => [] } })
  const page = document.body.appendChild(document.createElement('div'))
  const root = createRoot(page)
  await act(async () =>
    root.render(<PreJoin title="Møte" name="Bo" busy={false} error={null} onJoin={() => {}} onCancel={() => {}} />))
  const press = (label: string) =>
    act(async () => [...page.querySelectorAll('button')].find(button => button.textContent.endsWith(label))!.click())
  expect(running).toBe(1)
  await press('Kamera på')
  expect(running).toBe(0)
  await press('Kamera av')
  expect(running).toBe(1)
  await act(async () => root.unmount())
  expect(running).toBe(0)
})
