import { useEffect, useState } from 'react'
import type { SlackMessage, SlackStatus } from '../../chat-core/api/slack.ts'
import { createChatStore } from '../../chat-core/chat/chatStore.ts'
import { createNoticeStore } from '../../chat-core/notices/notices.ts'
import { createShellStore } from '../../chat-core/shell/shell.ts'
import { createSlackStore } from '../../chat-core/slack/slackStore.ts'
import { HostProvider } from '../host.tsx'
import { NoticeToast, PillButton } from '../kit/index.ts'
import { SlackScreen } from '../slack/SlackScreen.tsx'
import { StoresProvider, type Stores } from '../stores.tsx'

/**
 * The status for states without an entry in the table below, so `empty`, `refused` and a plain
 * `?slack` count as connected.
 */
const connected: SlackStatus = { configured: true, connected: true, accounts: [{ team_id: 'T1', team_name: 'Solbakken', connected: true }] }

const statuses: Readonly<Record<string, SlackStatus>> = {
  unconfigured: { configured: false, connected: false },
  unconnected: { configured: true, connected: false, accounts: [] },
}
/**
 * One conversation of each of four kinds, with and without a topic, and one topic long enough to
 * test the cut.
 */
const conversations = [
  { id: 'D1', kind: 'im', title: 'Åse Østby' },
  { id: 'G1', kind: 'mpim', title: 'Åse, Daniel, Ingrid' },
  { id: 'P1', kind: 'private', title: 'sommerfest', topic: 'Hysj! Det er en overraskelse' },
  { id: 'C1', kind: 'public', title: 'butikken', topic: 'Alt om butikken, kassa, hyllene og det som ellers hører til der inne' },
]
/**
 * Each message tries another case: mixed markup with a labelled link and an address followed by a
 * full stop, an own message without an author, a file without text or author, and an empty text
 * without a time.
 */
const messages: SlackMessage[] = [
  { id: '1', author: 'Åse Østby', text: '<b>Ikke</b> *rør* <https://x.example|vaflene>. Se https://stage.zelto.localhost/filer.', sent_at: '2027-01-05T08:15:00Z', edited: true, reply_count: 3 },
  { id: '2', is_me: true, text: 'Den er grei!', sent_at: '2027-01-05T08:16:00Z' },
  { id: '3', author: null, files: [{ name: 'bong-fredag.jpg' }], sent_at: '2027-01-05T08:17:00Z' },
  { id: '4', author: 'Daniel Tesfay', text: '' },
]

/** `live` leaves the answers to whoever takes the requests of the page. */
function createStores(state: string): Stores {
  const refusal = { error: 'Slack ber oss vente.', code: 'rate_limited', retry_after: 60 }
  // The order matters: the status is answered before the refusal, so in the `refused` state the
  // screen still sees a connected account and meets the 429 only when it asks for content. Paths
  // are matched by their ending, and any path not named here gets an object with a `url`.
  const answer = (path: string) => {
    if (path.endsWith('/status')) return Response.json(statuses[state] ?? connected)
    if (state === 'refused') return Response.json({ ...refusal, error: 'rate_limited' }, { status: 429 })
    if (path.endsWith('/messages')) return Response.json({ messages })
    if (path.endsWith('/conversations')) return Response.json({ conversations: state === 'empty' ? [] : conversations })
    return Response.json({ url: 'javascript:alert(1)' })
  }
  const notices = createNoticeStore()
  // Spreading `false` adds nothing, so in the `live` state the store is created without a `fetch`
  // option. Otherwise the path alone goes to `answer`, without the query, which would break the
  // matching by ending. `new URL` needs an absolute address and throws on a relative one.
  const chat = createChatStore({ notices, ...(state !== 'live' && { fetch: async url => answer(new URL(url).pathname) }) })
  // Built in order of need: notices first, then the chat store that takes them, then the shell and
  // Slack stores that take the chat. Only these four exist; the cast below hides that from the
  // compiler, so a component shown here that reads another store finds undefined.
  const stores: Partial<Stores> = { chat, notices, shell: createShellStore(chat), slack: createSlackStore(chat, { notices }) }
  return stores as Stores
}

/** The section for Slack. The address names its state: `unconfigured`, `unconnected`, `empty`, `refused` or `live`. */
export function Slack() {
  // Null when the parameter is absent, made into an empty string, which leads to the connected
  // state just like `?slack` without a value.
  const [state] = useState(() => new URLSearchParams(location.search).get('slack') ?? '')
  const [stores] = useState(() => createStores(state))
  // Only `live` needs a session from here. Under StrictMode React runs the effect twice in
  // development, so the session is then adopted twice.
  useEffect(() => {
    if (state !== 'live') return
    const session = { baseUrl: 'https://stage.zelto.localhost', cookie: '', me: 'ingrid.aune@solbakken.example', company: '', createdAt: '' }
    void stores.chat.getState().adoptSession(session)
  }, [state, stores])
  return (
    <HostProvider host={{ openLink: async url => void window.open(url) }}>
      <StoresProvider stores={stores}>
        <main style={{ display: 'flex', flexDirection: 'column', height: '100vh' }}>
          {state === 'live' && <PillButton label="Se etter nytt" onPress={() => void stores.slack.getState().tick()} />}
          <SlackScreen />
          <NoticeToast notices={stores.notices} />
        </main>
      </StoresProvider>
    </HostProvider>
  )
}
