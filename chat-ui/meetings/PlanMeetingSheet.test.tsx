// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import { createChatStore } from '../../chat-core/chat/chatStore.ts'
import { createMeetingDayStore } from '../../chat-core/meetings/meetingDayStore.ts'
import { createNoticeStore } from '../../chat-core/notices/notices.ts'
import { StoresProvider, type Stores } from '../stores.tsx'
import { PlanMeetingSheet } from './PlanMeetingSheet.tsx'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

test.each([
  ['closes once the meeting is booked', false, 1, []],
  [
    'leaves alone what another account has opened since, and says that nobody was told', true, 0,
    ['Møtet er booket, men samtalen har ikke fått beskjed. Si fra til deltakerne selv.'],
  ],
])('%s', async (_what, isOtherAccount, closed, told) => {
  const chat = createChatStore()
  const meetingDay = createMeetingDayStore(chat)
  const notices = createNoticeStore()
  chat.setState({ sendTo: async () => {} })
  meetingDay.setState({
    refresh: async () => {},
    async book() {
      if (isOtherAccount) chat.setState(({ adoption }) => ({ adoption: adoption + 1 }))
      return {}
    },
  })
  const onClose = vi.fn()
  const page = document.body.appendChild(document.createElement('div'))
  const root = createRoot(page)
  await act(async () =>
    root.render(
      <StoresProvider stores={{ chat, meetingDay, notices } as Partial<Stores> as Stores}>
        <PlanMeetingSheet conversation="solbakken:1" onClose={onClose} />
      </StoresProvider>,
    ))
  await act(async () => document.querySelector<HTMLElement>('[aria-label="Book møtet"]')!.click())
  expect(onClose).toHaveBeenCalledTimes(closed)
  expect(notices.getState().notices.map(({ text }) => text)).toEqual(told)
  await act(async () => root.unmount())
})
