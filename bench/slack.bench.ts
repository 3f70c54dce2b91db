/** What reading Slack costs while nothing new comes. */
import { createWire, signIn } from '../chat-core/chat/testing/client.ts'
import { createNoticeStore } from '../chat-core/notices/notices.ts'
import { createSlackStore } from '../chat-core/slack/slackStore.ts'
import { createWorkspace } from '../workspace-server/workspace.ts'
import type { Measurement } from './measurement.ts'

const TICKS = 10

export default async function measureSlack(): Promise<Measurement[]> {
  const workspace = createWorkspace()
  const { email } = workspace.people[0]!
  const wire = createWire(workspace, email)
  // The client gets the fetch of the wire, so its calls end up in wire.calls.
  const chat = await signIn(workspace, email, { fetch: wire.fetch })
  try {
    const slack = createSlackStore(chat, { notices: createNoticeStore() })
    const { open, refreshList, refreshStatus, tick } = slack.getState()
    // Status, list and one conversation are read before the count begins, so that the ticks meet
    // nothing new.
    await refreshStatus()
    await refreshList()
    await open('C1')
    // Emptied in place, for the wire goes on writing into the same array.
    wire.calls.length = 0
    let changes = 0
    // Whoever draws is told of nothing else.
    slack.subscribe(() => (changes += 1))
    for (let count = 0; count < TICKS; count += 1) await tick()
    // Other calls of the client do not count. The aim is met by ten calls, as many as there are
    // ticks, all for the status.
    const asked = wire.calls.filter(call => call.includes('/slack/'))
    return [
      {
        what: `changes that could draw anything, and calls, in ${TICKS} looks at Slack without news`,
        value: `${changes}, and ${asked.length}`,
        aim: `0, and ${TICKS} for the status`,
        reached: changes === 0 && asked.length === TICKS && asked.every(call => call.endsWith('/status')),
      },
    ]
  } finally {
    chat.getState().close()
    workspace.close()
  }
}
