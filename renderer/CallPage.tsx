import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { createCallsStore } from '../chat-core/meetings/callsStore.ts'
import { createMeetingsStore } from '../chat-core/meetings/meetingsStore.ts'
import { isOutgoingRinging } from '../chat-core/meetings/rings.ts'
import { createRoomAccount } from '../chat-core/meetings/roomAccount.ts'
import { HostProvider, type Host } from '../chat-ui/host.tsx'
import { MeetRoom } from '../chat-ui/meetings/MeetRoom.tsx'
import { MeetingStoresProvider } from '../chat-ui/meetings/stores.tsx'
import type { RoomHandoff } from '../common/records.ts'

const desktop = window.zelto

const host: Host = {
  openLink: async url => void window.open(url, '_blank', 'noopener,noreferrer'),
  copyText: text => navigator.clipboard.writeText(text),
  dismissScreenPicker: () => void desktop?.dismissScreenPicker(),
}

/** Shows the meeting that the desktop process hands over, and the next one after it. */
export function CallPage() {
  const [stores] = useState(createStores)
  const meeting = useStore(stores.meetings, state => state.active)
  const [status, setStatus] = useState('Kobler til møtet…')

  useEffect(() => {
    if (!desktop) return
    const take = (handoff: RoomHandoff | null) => {
      if (handoff?.call) adopt(stores, handoff)
      setStatus(handoff?.call ? '' : 'Møtet ble ikke sendt over til dette vinduet. Lukk det og prøv igjen fra samtalen.')
    }
    const stop = desktop.onRoomCall(take)
    desktop.roomHandoff().then(take, () => setStatus('Møtet kunne ikke hentes. Lukk vinduet og prøv igjen.'))
    return stop
  }, [stores])

  if (!meeting) return <p className="status" role="status">{status}</p>
  return (
    <HostProvider host={host}>
      <MeetingStoresProvider stores={stores}>
        <MeetRoom key={meeting.join.token} meeting={meeting} onLeave={() => void leave(stores)} />
      </MeetingStoresProvider>
    </HostProvider>
  )
}

type RoomStores = ReturnType<typeof createStores>

function createStores() {
  const account = createRoomAccount()
  // The chat window tells of missed calls, since it has the conversations.
  const calls = createCallsStore(account, { writeAs: async () => undefined })
  return { account, calls, meetings: createMeetingsStore(account) }
}

function adopt({ account, calls, meetings }: RoomStores, handoff: RoomHandoff): void {
  const { join, room, video, audio, videoDeviceId, audioDeviceId, goesOn } = handoff.call
  // The same seat comes again whenever somebody wants to see the window.
  if (meetings.getState().active?.join.token === join.token) return
  account.getState().adopt(handoff)
  document.title = room.title ? `${room.title} · Møte` : 'Møte · Zelto Chat'
  meetings.getState().adopt(join, { video, audio, videoDeviceId, audioDeviceId, goesOn })
  const isMyCall = room.context_kind === 'chat_conversation' && join.role === 'host'
  if (isMyCall) calls.getState().follow({ code: handoff.call.code, company: join.company, title: room.title }, video)
}

const LONGEST_GOODBYE_MS = 1000

async function leave({ calls, meetings }: RoomStores): Promise<void> {
  const { error, now, outgoing } = calls.getState()
  meetings.getState().leave()
  // The window takes its requests along when it closes.
  if (isOutgoingRinging(outgoing, now())) {
    await Promise.race([calls.getState().hangUp(), new Promise(done => setTimeout(done, LONGEST_GOODBYE_MS))])
  }
  // Another call may have been answered meanwhile, and this window shows it.
  if (!meetings.getState().active) await desktop?.roomLeave(error ?? undefined)
}
