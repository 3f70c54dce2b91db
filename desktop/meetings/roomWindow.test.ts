/*
 * Checks how a meeting's raw handover is turned into a seat, and how the window showing it opens,
 * is reused, ends and fails. The window tests run against a fake platform, whose list of windows
 * and log of deeds stand in for a real desktop. Events are emitted by hand, so a test decides when
 * a window goes or a page crashes. What the room reports at its end is gathered in order, which
 * shows both the words and how often they were said.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join as path } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { ENVIRONMENTS } from '../../common/settings.ts'
import { createFakePlatform } from '../testing/fakePlatform.ts'
import { roomSeat } from './roomSeat.ts'
import { createRoomWindow } from './roomWindow.ts'

const { stage } = ENVIRONMENTS
const account = { baseUrl: stage, me: 'kari@fjord.no', company: 'fjord', createdAt: '', cookie: '', apiOrigin: '' }
const join = { token: 'token', livekit_url: 'wss://media.example', role: 'owner', room: { title: 'Planer' } }
const seat = { code: 'abcd', company: 'fjord', join }

test('a seat is rebuilt from what can be believed', () => {
  expect(roomSeat({ ...seat, video: false, room: { status: 'odd', created_by: 7 }, cookie: 'x' })).toEqual({
    code: 'abcd',
    company: 'fjord',
    role: 'participant',
    join: { token: 'token', livekit_url: 'wss://media.example/', role: 'participant', company: 'fjord', room: expect.anything() },
    room: expect.objectContaining({ title: 'Planer', join_code: 'abcd', status: 'open', guest_policy: 'lobby', created_by: null }),
    video: false,
    audio: true,
  })
})

// Apart from null, each row spoils one field of a valid seat; 4097 characters are one more than a
// token may have.
test.each([
  null,
  { ...seat, code: 'ab' },
  { ...seat, company: 'a b' },
  { ...seat, join: { ...join, token: '' } },
  { ...seat, join: { ...join, token: 'x'.repeat(4097) } },
  { ...seat, join: { ...join, livekit_url: 'https://media.example' } },
])('no seat: %j', raw => expect(roomSeat(raw)).toBeNull())

let profile: string
// The room window keeps its place in a file in this folder, so each test starts without a
// remembered one.
beforeEach(() => void (profile = mkdtempSync(path(tmpdir(), 'zelto-room-'))))
afterEach(() => rmSync(profile, { recursive: true, force: true }))

/**
 * A test that changes the platform midway passes its own fake. Links and log lines join the
 * platform's own deeds in one list.
 */
function start(fake = createFakePlatform()) {
  const closed: (string | null)[] = []
  const room = createRoomWindow({
    platform: fake.platform,
    preload: '',
    icon: '',
    profile,
    devServer: null,
    account: () => account,
    onClosed: reason => void closed.push(reason),
    openExternal: url => void fake.did.push(`outside ${url}`),
    log: (level, message) => {
      fake.did.push(`${level} ${message}`)
      return ''
    },
  })
  return { ...fake, closed, room }
}

test('one window for one meeting after the other, and one word at its end', async () => {
  const { closed, did, room, windows } = start()
  expect(await room.open({ ...seat, code: '?' })).toBe(false)
  expect(await room.open(seat)).toBe(true)
  expect(await room.open({ ...seat, code: 'efgh' })).toBe(true)
  expect(windows).toHaveLength(1)
  // Opening a new window sends no call; only its reuse does, so the first one found must be for
  // the second meeting.
  expect(did.find(what => what.startsWith('send zelto:room:call'))).toContain('efgh')
  expect(room.handoff()).toMatchObject({ account: { me: account.me, apiOrigin: 'zelto://app/env/stage' }, call: { code: 'efgh' } })

  // The end is told at once; when the window goes later, the next meeting has begun.
  const [first] = windows
  // Keeps the window from going when the room closes it, so that its end can be emitted later.
  first!.close = () => {}
  room.close('x'.repeat(500))
  expect(closed).toEqual(['x'.repeat(300)])
  expect(room.handoff()).toBeNull()
  expect(await room.open(seat)).toBe(true)
  // The late event belongs to a window that was let go, so it neither reports a second end nor
  // touches the new meeting.
  first!.emit('closed')
  expect([closed.length, room.owns(windows[1]!.webContents as never)]).toEqual([1, true])

  // Closed without the room being asked, as by its own button: there is no reason to pass on,
  // hence null.
  windows[1]!.close()
  expect(closed).toEqual([expect.any(String), null])
})

test('a page that crashes or never comes leaves nobody in a meeting that they can\'t see', async () => {
  const fake = createFakePlatform()
  const { closed, did, room, windows } = start(fake)
  await room.open(seat)
  // The room forgets the window before closing it, so the crash is told once and no null follows.
  windows[0]!.webContents.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 0 })
  expect(closed).toEqual(['Forbindelsen til møtet falt.'])
  expect(did).toContain('error room window gone: crashed')

  fake.platform.Window.prototype.loadURL = () => Promise.reject(new Error('no page'))
  expect([await room.open(seat), room.window()]).toEqual([false, null])
  // The chat window shows the meeting now, so nothing has ended.
  expect(closed).toHaveLength(1)
})

test('links of the meeting open outside, and the page stays', async () => {
  const { did, room, windows } = start()
  await room.open(seat)
  const move = (url: string) => {
    let stayed = false
    // Only what the handler needs of an event; a prevented move means that the page stayed.
    windows[0]!.webContents.emit('will-navigate', { url, preventDefault: () => void (stayed = true) })
    return stayed
  }
  expect([move('zelto://app/call.html'), move('https://example.com/')]).toEqual([false, true])
  expect(did.filter(what => what.startsWith('outside'))).toEqual(['outside https://example.com/'])
})
