// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import { createChatStore } from '../../chat-core/chat/chatStore.ts'
import { createNoticeStore } from '../../chat-core/notices/notices.ts'
import { StoresProvider, type Stores } from '../stores.tsx'
import { SettingsChoiceRow, SettingsToggleRow } from './rows.tsx'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

test('a switch that could not be saved shows what holds and why, until the next change', async () => {
  const answers = [new Error('Profilen er full.'), new Error(''), null]
  const page = document.createElement('div')
  let waiting = Promise.resolve()
  const onChange = async () => {
    await waiting
    const failure = answers.shift()
    if (failure) throw failure
  }
  const notices = createNoticeStore()
  const stores = { chat: createChatStore({ notices }), notices } as Partial<Stores> as Stores
  const root = createRoot(page)
  const show = (to: Root) => act(async () => to.render(
    <StoresProvider stores={stores}><SettingsToggleRow label="Rettskriving" value onChange={onChange} /></StoresProvider>,
  ))
  await show(root)
  const toggle = page.querySelector('input')!
  for (const text of ['Profilen er full.', 'Kunne ikke lagre. Prøv igjen.', '']) {
    await act(async () => toggle.click())
    expect([toggle.checked, page.querySelector('[role=status]')?.textContent]).toEqual([true, text])
  }
  expect(notices.getState().notices).toEqual([])

  // The settings are closed before the answer.
  answers.push(new Error('Profilen er full.'))
  let answer = () => {}
  waiting = new Promise(done => (answer = done))
  await act(async () => toggle.click())
  await act(async () => root.unmount())
  answer()
  await expect.poll(() => notices.getState().notices).toMatchObject([{ text: 'Rettskriving: Profilen er full.' }])

  // What is saved at the next try has no failure left to tell of.
  answers.push(null)
  await show(createRoot(page))
  await act(async () => page.querySelector('input')!.click())
  expect(notices.getState().notices).toEqual([])
})

test('what holds can be chosen anew where that makes a difference', async () => {
  const chosen: number[] = []
  const page = document.createElement('div')
  const notices = createNoticeStore()
  const stores = { chat: createChatStore({ notices }), notices } as Partial<Stores> as Stores
  const choices = [{ value: 0, label: 'Av' }, { value: 1, label: '1 time' }]
  const root = createRoot(page)
  for (const value of [0, 1]) {
    await act(async () => root.render(
      <StoresProvider stores={stores}>
        <SettingsChoiceRow
          key={value}
          label="Pause"
          {...{ choices, value }}
          canRenew={choice => choice > 0}
          onChange={choice => chosen.push(choice)}
        />
      </StoresProvider>,
    ))
    await act(async () => page.querySelectorAll('input')[value]!.click())
  }
  await act(async () => page.querySelectorAll('input')[0]!.click())
  expect(chosen).toEqual([1, 0])
})
