/*
 * Runs the meetings tab against a small made-up server. Real stores are built on a chat store
 * whose `fetch` finds its answer in `answers` by the last part of the path and accepts each POST
 * as a new room. The sample times are counted from now, so there is always something running and
 * something ahead. Joining goes to the host, which here only writes what it was given below the
 * screen.
 */
import { useState } from 'react'
import type { AgendaEvent } from '../../chat-core/api/meetingCalendar.ts'
import { createChatStore } from '../../chat-core/chat/chatStore.ts'
import { createMeetingDayStore } from '../../chat-core/meetings/meetingDayStore.ts'
import { createMeetingsStore } from '../../chat-core/meetings/meetingsStore.ts'
import { createNoticeStore } from '../../chat-core/notices/notices.ts'
import { createShellStore } from '../../chat-core/shell/shell.ts'
import { HostProvider } from '../host.tsx'
import { Text } from '../kit/index.ts'
import { MeetingsScreen } from '../meetings/MeetingsScreen.tsx'
import { StoresProvider, type Stores } from '../stores.tsx'

const minutes = (count: number) => new Date(Date.now() + count * 60_000).toISOString()
/**
 * The id is also the title, so it must be unique within a day. `about` comes last and can replace
 * either.
 */
const event = (event_id: string, start: number, end: number, about: Partial<AgendaEvent>): AgendaEvent =>
  ({ event_id, summary: event_id, start: minutes(start), end: minutes(end), ...about })

/**
 * Filed under the calendar ids that `status` lists; the second calendar has an empty day.
 * `starts_in_min` repeats the start by hand, so change the two together.
 */
const days: Record<string, AgendaEvent[]> = {
  bakstua: [
    event('Opplæring lærlinger', 0, 0, { all_day: true }),
    event('Skiftmøte', -30, 30, { live: true, join: { kind: 'nuvra', code: 'skift001' } }),
    event('Prat om priser', 5, 20, { starts_in_min: 5, pending: true, join: { kind: 'nuvra', code: 'priser01' } }),
    event('Leverandørmøte om mel, emballasje og alt det andre som vi får levert i uka', 90, 150, {
      starts_in_min: 90, join: { kind: 'meet', url: 'https://meet.example/mel' },
    }),
  ],
  kontoret: [],
}

/**
 * Hours count from now: -0.3 is 18 minutes ago and 26 is tomorrow. `Ruter neste uke` gets the code
 * `ruter01`, so the first five letters of the titles must differ.
 */
const meeting = (title: string, status: string, hours: number) => {
  const time = minutes(hours * 60)
  return {
    room_key: title, join_code: `${title.slice(0, 5).toLowerCase()}01`, title, status, created_at: minutes(-6000),
    ...(status === 'scheduled' ? { scheduled_start: time } : { opened_at: time }),
  }
}

/** What the server answers here, by the end of the path. */
const answers: Record<string, (query: URLSearchParams) => unknown> = {
  rooms: () => ({
    rooms: [
      meeting('Morgenmøte produksjon', 'open', -0.3), meeting('Sommermenyen', 'ended', -50),
      meeting('Ruter neste uke', 'scheduled', 26),
    ],
  }),
  status: () => ({
    connected: !new URLSearchParams(location.search).has('unconnected'),
    connect_url: 'https://firma.example',
    rooms: [
      { calendar_id: 'bakstua', display_name: 'Bakstua' }, { calendar_id: 'kontoret', display_name: 'Kontoret', dark: true },
    ],
  }),
  // A calendar that is missing or unknown has no events and is not an error.
  agenda: query => ({ events: days[query.get('calendar') ?? ''] ?? [] }),
}

function createStores() {
  let made = 0
  const chat = createChatStore({
    async fetch(url, { body, method }) {
      const { pathname, searchParams } = new URL(url)
      if (method === 'POST') {
        // Sends back what was posted, with code and status laid over it: the first room gets
        // `nytt1`, the next `nytt2`.
        return Response.json({ room: { ...JSON.parse(String(body)), join_code: `nytt${++made}`, status: 'open' } })
      }
      const answer = answers[pathname.split('/').at(-1)!]
      // A path without an entry gives an empty object with status 404.
      return Response.json(answer?.(searchParams) ?? {}, { status: answer ? 200 : 404 })
    },
  })
  // Set before the other stores are built on `chat`, so they find a company from the start.
  chat.setState({ company: 'solbakken', companies: [{ slug: 'solbakken', name: 'Solbakken Bakeri' }] })
  const stores: Partial<Stores> = {
    chat,
    meetingDay: createMeetingDayStore(chat),
    meetings: createMeetingsStore(chat),
    notices: createNoticeStore(),
    shell: createShellStore(chat),
  }
  return stores as Stores
}

/** The tab with all meetings, as a host shows it that can take people into them. */
export function MeetingsTab() {
  const [stores] = useState(createStores)
  // Empty until a meeting is joined, which keeps the status line away.
  const [joined, setJoined] = useState('')
  return (
    <HostProvider host={{ openLink: async () => {}, joinMeeting: setJoined }}>
      <StoresProvider stores={stores}>
        <main style={{ display: 'flex', flexDirection: 'column', height: '100vh' }}>
          <MeetingsScreen />
          {joined && <Text role="status">Blir med i {joined}</Text>}
        </main>
      </StoresProvider>
    </HostProvider>
  )
}
