// @vitest-environment happy-dom
import { act, type ReactNode } from 'react'
import { createRoot } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { keyLevelContext, useKeys } from './keys.ts'

beforeEach(() => vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true))
afterEach(() => vi.unstubAllGlobals())

test('keys go to the newest and innermost layer, and never past a modal one', async () => {
  const heard: string[] = []
  const Layer = ({ name, passes, modal, children }: {
    name: string
    passes?: boolean
    modal?: boolean
    children?: ReactNode
  }) => {
    const hear = () => {
      heard.push(name)
      return !passes
    }
    useKeys(modal ? { Escape: hear } : { Escape: hear, Enter: hear }, { modal })
    return children
  }
  const root = createRoot(document.createElement('div'))
  const press = (key: string, init: KeyboardEventInit = {}) => {
    heard.length = 0
    const event = new KeyboardEvent('keydown', { key, cancelable: true, ...init })
    window.dispatchEvent(event)
    return [...heard, event.defaultPrevented]
  }
  const thread = <Layer key="thread" name="thread"><Layer name="mentions" passes /></Layer>

  await act(() => root.render([thread]))
  expect(press('Escape')).toEqual(['mentions', 'thread', true])
  expect(press('Enter', { isComposing: true })).toEqual([false])

  await act(() => root.render([<Layer key="dialog" name="dialog" modal />, thread]))
  expect(press('Escape')).toEqual(['dialog', true])
  expect(press('Enter')).toEqual([false])

  await act(() => root.render([thread]))
  expect(press('Enter')).toEqual(['mentions', 'thread', true])

  const settings = <keyLevelContext.Provider key="settings" value={1}><Layer name="settings" modal /></keyLevelContext.Provider>
  await act(() => root.render([settings]))
  await act(() => root.render([thread, settings]))
  expect(press('Escape')).toEqual(['settings', true])
  await act(() => root.unmount())
})
