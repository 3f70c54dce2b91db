/*
 * Plays the desktop by hand: the test decides when a window has opened and when it tells that it
 * closed, while the stores and the flows are real. Joining a meeting makes `createMeetingWindow`
 * ask for a window, and `place` goes from `opening` to `window` or `here`. The order of the two
 * signals is what most of these tests turn on, as a window may close before its opening is
 * answered.
 */
import { expect, test } from 'vitest'
import { directWith, INGRID, JONAS } from '../chat/testing/client.ts'
import { fastClock } from '../chat/testing/clock.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createCallsStore } from './callsStore.ts'
import { createMeetingFlows } from './flows.ts'
import { createMeetingsStore, isMeetingShown } from './meetingsStore.ts'
import { createMeetingWindow } from './meetingWindow.ts'
import { isOutgoingRinging } from './rings.ts'

const office = withWorkspace()

/** Somebody in a meeting, and a desktop whose window the test opens and closes. */
async function meet() {
  const chat = await office.signIn(INGRID)
  // The end of a ring is a time set by the server, so `now` stays the real clock while the waits
  // are shortened.
  const clock = { ...fastClock(20), now: Date.now }
  const calls = createCallsStore(chat, { writeAs: async () => undefined, clock })
  const meetings = createMeetingsStore(chat)
  const meetingFlows = createMeetingFlows(chat, { calls, meetings })
  const asked: string[] = []
  let opened = (_isOpen: boolean) => {}
  let closed = (_reason: string | null) => {}
  createMeetingWindow({ calls, meetings, meetingFlows }).follow({
    openRoom(seat) {
      asked.push((seat as { code: string }).code)
      // Left pending until the test calls `opened`, which answers the latest request for a window.
      return new Promise(resolve => (opened = resolve))
    },
    async closeRoom() {
      asked.push('close')
      // The desktop tells of it before it answers.
      closed(null)
      return true
    },
    onRoomClosed(handler) {
      closed = handler
      return () => {}
    },
  })
  const call = () => meetingFlows.startMeeting(directWith(chat, JONAS), 'video')
  await call()
  return {
    calls, meetings, meetingFlows, asked, call,
    // Wrapped, because `opened` gets a new value with each window that is asked for. Handed out
    // directly, it would go on answering the first one.
    opened: (isOpen: boolean) => opened(isOpen),
    closed: (reason: string | null) => closed(reason),
  }
}

test('the chats are free again once the meeting has its window, until it says why it ended', async () => {
  const { calls, closed, meetings, opened } = await meet()
  expect([meetings.getState().place, isMeetingShown(meetings.getState())]).toEqual(['opening', true])
  opened(true)
  await eventually(() => expect(isMeetingShown(meetings.getState())).toBe(false))
  closed('Forbindelsen til møtet falt.')
  expect([calls.getState().error, meetings.getState().active]).toEqual(['Forbindelsen til møtet falt.', null])
})

test('without a window the chat window shows the meeting, unless the person closed it at once', async () => {
  const refused = await meet()
  refused.opened(false)
  await eventually(() => expect(refused.meetings.getState().place).toBe('here'))
  expect(refused.meetings.getState().active).not.toBeNull()

  const closedAtOnce = await meet()
  closedAtOnce.closed(null)
  // The closing was told first and is remembered in `closedEarly`, so the refusal now means that
  // the person is done. Without it the meeting would move into the chat window.
  closedAtOnce.opened(false)
  await eventually(() => expect(closedAtOnce.meetings.getState().active).toBeNull())
})

test('whoever leaves and rings again stays in the second call', async () => {
  const { asked, call, meetingFlows, meetings, opened } = await meet()
  opened(true)
  await eventually(() => expect(meetings.getState().place).toBe('window'))
  // Read before leaving, which sets `active` to null.
  const { code } = meetings.getState().active!
  meetingFlows.leave()
  await call()
  const next = meetings.getState().active!.code
  opened(true)
  await eventually(() => expect(meetings.getState().place).toBe('window'))
  // The old window is closed before the new one is asked for. What it says about its closing is
  // ignored, or it would end the second call.
  expect(asked).toEqual([code, 'close', next])
})

test('who is rung from the meeting\'s own window is heard of here too, and left ringing by nobody', async () => {
  const { calls, meetingFlows, opened } = await meet()
  opened(true)
  const { db } = office.workspace.core
  // Changes the ring behind the back of this app, as the other window does when it rings somebody.
  const ring = (state: string) => db.run('UPDATE meeting_rings SET state = ?', state)
  const isRinging = () => isOutgoingRinging(calls.getState().outgoing, calls.getState().now())
  ring('declined')
  await eventually(() => expect(isRinging()).toBe(false))
  // Long enough for some questions about a call that doesn't ring.
  await new Promise(done => setTimeout(done, 300))
  ring('ringing')
  // The app has to go on asking while nobody rings, or it would miss that the meeting's window
  // rings again.
  await eventually(() => expect(isRinging()).toBe(true))
  meetingFlows.leave()
  await eventually(() => expect(db.all('SELECT state FROM meeting_rings')).toEqual([{ state: 'cancelled' }]))
})
