import type { DesktopBridge } from '../../common/bridge.ts'
import type { CallsStore } from './callsStore.ts'
import type { MeetingFlows } from './flows.ts'
import type { ActiveMeeting, MeetingsStore } from './meetingsStore.ts'

type Desktop = Pick<DesktopBridge, 'openRoom' | 'closeRoom' | 'onRoomClosed'>
type Ground = { calls: CallsStore; meetings: MeetingsStore; meetingFlows: MeetingFlows }

/** Hands the meeting that somebody has joined to a window of its own. Where none opens, the chat window shows it. */
export function createMeetingWindow({ calls, meetings, meetingFlows }: Ground) {
  let desktop: Desktop | null = null
  /** Windows that we have asked to close: what they say about it is no news. */
  let closing = 0
  /** The window went away before we heard that it had opened. */
  let closedEarly = false

  const isStill = (meeting: ActiveMeeting) => meetings.getState().active?.join.token === meeting.join.token

  /** Its host rings people from there too. They hear the tone here, and whoever leaves from here leaves nobody ringing. */
  function followRings(meeting: ActiveMeeting): void {
    const { code, company, role, room: { title }, video = true } = meeting
    if (role === 'host') calls.getState().follow({ code, company, title }, video, () => isStill(meeting))
  }

  async function open(meeting: ActiveMeeting): Promise<void> {
    closedEarly = false
    meetings.setState({ place: 'opening' })
    const isOpen = await desktop!.openRoom(seatOf(meeting)).catch(() => false)
    if (!isStill(meeting)) return
    if (!isOpen && closedEarly) return meetingFlows.leave()
    meetings.setState({ place: isOpen ? 'window' : 'here' })
    if (isOpen) followRings(meeting)
  }

  async function close(): Promise<void> {
    closing += 1
    await desktop!.closeRoom().catch(() => undefined)
    closing -= 1
  }

  function onClosed(reason: string | null): void {
    const { active, place } = meetings.getState()
    if (closing > 0 || !active || place === 'here') return
    if (reason) calls.setState({ error: reason })
    // It may have been the window of the meeting before. Whether this one has opened, its own answer tells.
    if (place === 'opening') closedEarly = true
    else meetingFlows.leave()
  }

  return {
    /** Uses the windows of this desktop until the answered function is called. */
    follow(given: Desktop): () => void {
      desktop = given
      const stops = [
        given.onRoomClosed(reason => onClosed(typeof reason === 'string' ? reason : null)),
        meetings.subscribe(({ active }, before) => {
          if (active?.join.token === before.active?.join.token) return
          if (active) return void open(active)
          meetings.setState({ place: 'here' })
          void close()
        }),
      ]
      return () => stops.forEach(stop => stop())
    },
    /** Brings the window of the meeting to the front. */
    show(): void {
      const { active } = meetings.getState()
      if (active) desktop?.openRoom(seatOf(active)).catch(() => undefined)
    },
  }
}

function seatOf({ code, company, join, room, role, video, audio, videoDeviceId, audioDeviceId, goesOn }: ActiveMeeting): object {
  return { code, company, join, room, role, video, audio, videoDeviceId, audioDeviceId, goesOn }
}
