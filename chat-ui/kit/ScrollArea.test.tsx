// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import { ScrollArea } from './ScrollArea.tsx'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

test('another list begins at its top, and the same one stays where it is', async () => {
  const root = createRoot(document.body)
  const area = { current: null as HTMLDivElement | null }
  // Draws into the same root each time, so the area is updated and not mounted anew; otherwise its
  // scroll position would prove nothing.
  const draw = (shows: string, rows: string) =>
    act(() => root.render(<ScrollArea ref={area} shows={shows}>{rows}</ScrollArea>))
  await draw('Alle', 'Ola')
  // Stands for a person's scrolling: "Alle" again keeps the 300, "Uleste" sets it to 0.
  area.current!.scrollTop = 300
  await draw('Alle', 'Ola, Kari')
  expect(area.current!.scrollTop).toBe(300)
  await draw('Uleste', 'Kari')
  expect(area.current!.scrollTop).toBe(0)
})
