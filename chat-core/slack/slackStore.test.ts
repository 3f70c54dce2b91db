import { expect, test } from 'vitest'
import { postInSlack } from '../../workspace-server/areas/slack/slack.ts'
import { createWire, INGRID, JONAS } from '../chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { createSlackStore } from './slackStore.ts'

const office = withWorkspace()

async function openSlack(email = INGRID) {
  const wire = createWire(office.workspace, email)
  const chat = await office.signIn(email, { fetch: wire.fetch })
  const time = { now: Date.now() }
  const notices = createNoticeStore()
  const slack = createSlackStore(chat, { notices, now: () => time.now })
  await slack.getState().refreshStatus()
  await slack.getState().refreshList()
  return { chat, notices, slack, time, wire, ...slack.getState() }
}

test('a tick asks for the status alone until something is new, and what it loads comes quietly', async () => {
  const { open, tick, slack, wire } = await openSlack()
  await open('C1')
  const [before, first] = [slack.getState(), slack.getState().messages[1]]
  wire.calls.length = 0
  for (let count = 0; count < 3; count += 1) await tick()
  expect(wire.calls).toEqual(Array(3).fill('GET /api/slack/status'))
  expect(slack.getState()).toBe(before)

  const seen: number[] = []
  const stop = slack.subscribe(({ messages, messagesLoading }) => seen.push(messagesLoading ? -1 : messages.length))
  postInSlack(office.workspace.core, 'C1', 'Åse Østby', 'Ny!')
  await tick()
  expect(slack.getState().messages.at(-1)!.text).toBe('Ny!')
  expect(slack.getState().messages[0]).toBe(first)
  office.workspace.faults.add({ path: '/messages', status: 429, body: { error: 'rate_limited', code: 'rate_limited', retry_after: 60 } })
  postInSlack(office.workspace.core, 'C1', 'Åse Østby', 'Enda en')
  await tick()
  stop()
  // Nothing was blank in between.
  expect(new Set(seen)).toEqual(new Set([200]))
  expect(slack.getState()).toMatchObject({
    messagesError: 'Slack ber oss vente litt. Prøv igjen om et øyeblikk.', listError: null,
  })
})

test('without a counter the open conversation is loaded every minute and a half', async () => {
  const { open, tick, time, wire } = await openSlack()
  office.workspace.faults.add({ path: '/slack/status', status: 200, body: { configured: true, connected: true } })
  await tick()
  await open('D1')
  wire.calls.length = 0
  await tick()
  time.now += 60_000
  await tick()
  expect(wire.count('/messages')).toBe(1)
  time.now += 30_000
  await tick()
  expect(wire.count('/messages')).toBe(2)
})

test('what was opened last is what shows, and a way back drops the rest', async () => {
  const { close, open, slack } = await openSlack()
  office.workspace.faults.add({ path: '/C1/messages', delay: 100, times: 2 })
  const late = open('C1')
  await open('D2')
  await late
  expect(slack.getState()).toMatchObject({ openId: 'D2', messages: [{ files: [{ name: 'tilbud-mel.pdf' }, {}] }] })
  const dropped = open('C1')
  close()
  await dropped
  expect(slack.getState()).toMatchObject({ openId: null, messages: [], messagesLoading: false })
})

test('somebody connects in a browser, and takes the access back', async () => {
  const { authorizationUrl, disconnect, notices, refreshList, refreshStatus, slack } = await openSlack(JONAS)
  expect(slack.getState()).toMatchObject({ status: { connected: false }, listError: 'Ingen Slack-konto er koblet til.' })
  const url = (await authorizationUrl())!
  const visit = (method: string) => office.workspace.fetch(new Request(url, { method }))
  expect(await (await visit('GET')).text()).toContain('Tillat')
  await visit('POST')
  expect((await visit('POST')).status).toBe(404)
  await refreshStatus()
  await refreshList()
  expect(slack.getState()).toMatchObject({ status: { connected: true }, listError: null })
  expect(slack.getState().conversations).toHaveLength(7)

  office.workspace.faults.add({ path: '/slack/disconnect', status: 500, times: 1 })
  await disconnect()
  expect(slack.getState().conversations).toHaveLength(7)
  expect(notices.getState().notices).toMatchObject([{ text: 'Slack: Kontoen er fortsatt koblet til. Prøv igjen.' }])
  await disconnect()
  expect(slack.getState()).toMatchObject({ status: { connected: false }, conversations: [] })
  expect(notices.getState().notices).toEqual([])
})

test('another account\'s list outlives an earlier one\'s way out', async () => {
  const { chat, disconnect, slack, refreshList } = await openSlack()
  office.workspace.faults.add({ path: '/slack/disconnect', delay: 80 })
  const leaving = disconnect()
  await chat.getState().adoptSession({ ...chat.getState().session!, me: JONAS })
  await eventually(() => expect(slack.getState().conversations).toEqual([]))
  slack.setState({ conversations: [{ id: 'X' }] })
  await leaving
  expect(slack.getState().conversations).toEqual([{ id: 'X' }])
  await refreshList()
})
