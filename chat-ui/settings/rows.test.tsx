// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import { SettingsToggleRow } from './rows.tsx'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

test('a switch that could not be saved shows what holds and why, until the next change', async () => {
  const answers = [new Error('Profilen er full.'), new Error(''), null]
  const page = document.createElement('div')
  const onChange = async () => {
    const failure = answers.shift()
    if (failure) throw failure
  }
  await act(async () => createRoot(page).render(<SettingsToggleRow label="Rettskriving" value onChange={onChange} />))
  const toggle = page.querySelector('input')!
  for (const text of ['Profilen er full.', 'Kunne ikke lagre. Prøv igjen.', '']) {
    await act(async () => toggle.click())
    expect([toggle.checked, page.querySelector('[role=status]')?.textContent]).toEqual([true, text])
  }
})
