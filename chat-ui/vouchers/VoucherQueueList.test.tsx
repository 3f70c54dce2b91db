// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createStore } from 'zustand/vanilla'
import type { VoucherState } from '../../chat-core/vouchers/voucherStore.ts'
import { StoresProvider, type Stores } from '../stores.tsx'
import { VoucherQueueList } from './VoucherQueueList.tsx'

let root: Root
beforeEach(() => vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true))
afterEach(async () => {
  await act(() => root.unmount())
  vi.unstubAllGlobals()
})

test('Tab leads to the voucher that followed the one which was posted, and else to the open one', async () => {
  const queue = (...posted: string[]) => ({
    items: ['1', '2', '3', '4'].map(doc => ({
      doc, supplier: { name: `Nr. ${doc}` }, status: posted.includes(doc) ? 'bokfort' : 'til-godkjenning',
    })),
  })
  const vouchers = createStore(() => ({ company: 'solbakken', queue: queue(), status: null, openDoc: '2' } as Partial<VoucherState>))
  const page = document.body.appendChild(document.createElement('div'))
  root = createRoot(page)
  await act(() => root.render(
    <StoresProvider stores={{ vouchers } as Partial<Stores> as Stores}><VoucherQueueList /></StoresProvider>,
  ))
  const after = async (change: Partial<VoucherState>) => {
    await act(() => vouchers.setState(change))
    return page.querySelector('[data-voucher][tabindex="0"]')?.getAttribute('aria-label')?.slice(0, 5)
  }
  expect(await after({})).toBe('Nr. 2')
  expect(await after({ queue: queue('2') })).toBe('Nr. 3')
  // A colleague takes that one.
  expect(await after({ queue: queue('2', '3') })).toBe('Nr. 4')
  expect(await after({ status: 'til-godkjenning' })).toBe('Nr. 4')
  expect(await after({ queue: queue('2', '3', '4') })).toBe('Nr. 1')
  expect(await after({ openDoc: '3', status: null })).toBe('Nr. 3')
})
